import { type AccessibilityBus, openAccessibilityBus } from './accessibility-bus.ts'
import { caretRectangle, positionsIn, rectangleOf } from './caret-rectangle.ts'
import { FieldEditing } from './field-editing.ts'
import { nameOf } from './field-label.ts'
import { hasSelection, selectedText } from './field-selection.ts'
import { readText } from './field-text.ts'
import { type Focus, FocusTracker, has, STATE } from './focus-tracker.ts'
import { NO_READER, type Reading } from './reading.ts'

const DOCUMENTS = /^(terminal|document)/

interface Desktop {
  bus: AccessibilityBus
  tracker: FocusTracker
  editing: FieldEditing
}

let opening: Promise<Desktop | null> | null = null

/** Browsers look only at their start whether somebody listens: whoever is to be read has to start after this. */
export async function listenToLinuxDesktop(): Promise<Desktop | null> {
  if (opening && !(await opening)?.bus.isOpen) opening = null
  opening ??= openDesktop()
  return opening
}

/** Over the desktop's accessibility bus. */
export async function readLinuxField(): Promise<Reading> {
  const desktop = await listenToLinuxDesktop()
  if (!desktop) return NO_READER
  const focus = await desktop.tracker.find()
  // A program that tells nothing about itself is no failure of the reader.
  return focus ? describe(desktop.bus, focus) : { available: true, isEditable: false }
}

/** One step of a replacement before the caret; false when it can't be taken here. Fails where a program hangs. */
export async function editLinuxField({ step, from = '', to = '' }: Record<string, string>): Promise<unknown> {
  const editing = (await listenToLinuxDesktop())?.editing
  if (step === 'replace') return (await editing?.replace(from, to)) ?? 'refused'
  if (step === 'note selection') return (await editing?.noteSelection()) ?? false
  if (step === 'restore selection') return (await editing?.restoreSelection()) ?? false
  if (step === 'select') return (await editing?.select(from)) ?? false
  if (step === 'await') return (await editing?.awaits(to)) ?? false
  if (step === 'look') return (await editing?.shows(to)) ?? false
  await editing?.unselect()
  return true
}

async function openDesktop(): Promise<Desktop | null> {
  const bus = await openAccessibilityBus()
  if (!bus) return null
  const tracker = new FocusTracker(bus)
  await tracker.start()
  return { bus, tracker, editing: new FieldEditing(bus, tracker) }
}

async function describe(bus: AccessibilityBus, focus: Focus): Promise<Reading> {
  const { element, states, role, window } = focus
  const isPassword = role === 'password text'
  const positions = await positionsIn(bus, window)
  const [name, title, attributes, processId, elementRect, field, isSelected] = await Promise.all([
    nameOf(bus, focus),
    bus.property(window, 'Accessible.Name'),
    bus.call(element, 'Accessible.GetAttributes').catch(() => []),
    bus.processOf(element),
    rectangleOf(bus, element, positions),
    isPassword ? null : readText(bus, element).catch(() => null),
    hasSelection(bus, element, role).catch(() => false),
  ])
  const {
    class: className,
    id,
    'html-input-name': inputName,
    'text-input-type': inputType = '',
  } = (attributes[0] ?? {}) as Record<string, string>
  const control = {
    available: true,
    isPassword,
    isEditable: has(states, STATE.editable) || role === 'terminal',
    isComposing: false,
    controlType: role,
    controlName: name,
    // The kind stays out where a page may change it: to show a password.
    controlId: [id, inputName, /^(?:email|tel|url)$/.test(inputType) && inputType].filter(Boolean).join(' '),
    className,
    elementRect,
    arePlacesEnlarged: positions.areEnlarged === true,
    windowTitle: title,
    processId,
  }
  if (!field) return control
  return {
    ...control,
    hasSelection: isSelected,
    selectedText: isSelected && field.place && (await selectedText(bus, field.place).catch(() => '')),
    textSource: DOCUMENTS.test(role) ? 'text' : 'value',
    text: field.text,
    caretOffset: field.caret,
    caretRect: field.place && (await caretRectangle(bus, field.place, positions).catch(() => null)),
  }
}
