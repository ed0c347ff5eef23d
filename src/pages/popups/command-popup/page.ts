/*
 * Fills the picker with the commands and a row for none, and sends back the choice or the
 * dismissal.
 */
import type { PickerCommand } from '../../../shared/popups/payloads.ts'
import { hear, send } from '../page.ts'
import { digitOf, fadeIn, fadeOut, type PickerRow, pressKey, showRows } from '../picker.ts'

hear('command:showItems', ({ commands, activeId, _i18n: texts = {} }) => {
  // May hold several ids: "a, b," becomes "a" and "b". Null gives an empty list, which marks the
  // row without a command as in use.
  const activeIds = (activeId ?? '')
    .split(',')
    .map((id) => id.trim())
    .filter(Boolean)
  // Commands count from 1, because 0 belongs to the row without a command.
  const rowOf = ({ id, name, description }: PickerCommand, index: number): PickerRow => ({
    digit: digitOf(index + 1),
    text: name ?? '',
    detail: description,
    isInUse: activeIds.includes(id),
    choose: () => send('command:selected', { id, name: name ?? '' }),
  })
  const withoutCommand: PickerRow = {
    digit: '0',
    text: texts.commandNone ?? '',
    isQuiet: true,
    isInUse: activeIds.length === 0,
    choose: () => send('command:selected', { id: '', name: '' }),
  }
  showRows(
    [withoutCommand, ...commands.map(rowOf)],
    {
      title: texts.commandTitle,
      choose: texts.hintApply,
      ...(commands.length === 0 && { empty: texts.commandEmpty ?? '' }),
    },
    texts,
  )
})
hear('command:show', fadeIn)
hear('command:hide', fadeOut)
hear('command:keyEvent', ({ key }) => pressKey(key, () => send('command:dismissed', {})))
