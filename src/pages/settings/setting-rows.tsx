import {
  Autocomplete,
  type AutocompleteProps,
  Select,
  type SelectProps,
  Switch,
  TextInput,
  type TextInputProps,
} from '@mantine/core'
import { type ReactNode, useId, useLayoutEffect, useRef } from 'react'
import { PhosphorText } from '../ui/phosphor-text.tsx'
import classes from './settings.module.css'

interface SettingsSectionProps {
  title: string
  description?: ReactNode
  action?: ReactNode
  children?: ReactNode
}

export function SettingsSection({ title, description, action, children }: SettingsSectionProps) {
  const id = useId()
  return (
    <section aria-labelledby={id} className={classes.section}>
      <div className={classes.sectionHead}>
        <PhosphorText variant="heading" component="h3" id={id}>
          {title}
        </PhosphorText>
        {action}
      </div>
      {description && (
        <PhosphorText variant="small" component="div">
          {description}
        </PhosphorText>
      )}
      {children}
    </section>
  )
}

interface SettingRowProps {
  label: string
  description?: ReactNode
  /** Gets the id of the row's label, to take it as its accessible name. */
  control?: (labelId: string) => ReactNode
  children?: ReactNode
}

export function SettingRow({ label, description, control, children }: SettingRowProps) {
  const labelId = useId()
  const noteId = useId()
  const place = useRef<HTMLDivElement>(null)
  // Most of the library's fields take no description that stands elsewhere.
  useLayoutEffect(() => {
    for (const field of place.current?.querySelectorAll('input, button') ?? []) {
      const isNamed = field.getAttribute('aria-labelledby') === labelId
      const described = [!isNamed && labelId, description && noteId].filter(Boolean).join(' ')
      if (described) field.setAttribute('aria-describedby', described)
      else field.removeAttribute('aria-describedby')
    }
  })
  return (
    <div className={classes.row}>
      <div className={classes.rowLine}>
        <div className={classes.rowText}>
          <PhosphorText variant="body" component="div" id={labelId} style={{ color: 'var(--vy-text-primary)' }}>
            {label}
          </PhosphorText>
          {description && (
            <PhosphorText variant="small" component="div" id={noteId}>
              {description}
            </PhosphorText>
          )}
        </div>
        {control && (
          <div ref={place} className={classes.control}>
            {control(labelId)}
          </div>
        )}
      </div>
      {children}
    </div>
  )
}

interface RowSwitchProps {
  labelId: string
  checked: boolean
  disabled?: boolean
  onChange: (checked: boolean) => void
}

export function RowSwitch({ labelId, checked, disabled, onChange }: RowSwitchProps) {
  return (
    <Switch
      withThumbIndicator={false}
      aria-labelledby={labelId}
      checked={checked}
      disabled={disabled}
      onChange={(event) => onChange(event.currentTarget.checked)}
    />
  )
}

/** A row whose only control is a switch. */
export function SwitchRow(props: Omit<RowSwitchProps, 'labelId'> & { label: string; description?: string }) {
  const { label, description, ...control } = props
  return (
    <SettingRow
      label={label}
      description={description}
      control={(labelId) => <RowSwitch labelId={labelId} {...control} />}
    />
  )
}

interface RowSelectProps extends Omit<SelectProps, 'onChange' | 'data'> {
  labelId: string
  data: readonly { value: string; label: string }[]
  onChange: (value: string) => void
}

/** Shows no chosen entry for a value that the list does not hold. */
export function RowSelect({ labelId, data, onChange, ...others }: RowSelectProps) {
  return (
    <Select
      {...others}
      className={classes.select}
      aria-labelledby={labelId}
      data={[...data]}
      allowDeselect={false}
      withCheckIcon={false}
      maxDropdownHeight={300}
      comboboxProps={{ width: 'max-content', position: 'bottom-end' }}
      onChange={(value) => value !== null && onChange(value)}
    />
  )
}

interface RowTextProps extends Omit<TextInputProps, 'onChange'> {
  labelId: string
  onChange: (value: string) => void
}

/** A text field for an address, a key or an id: nothing that a spell checker should read. */
export function RowText({ labelId, onChange, ...others }: RowTextProps) {
  return (
    <TextInput
      {...others}
      className={classes.field}
      aria-labelledby={labelId}
      spellCheck={false}
      autoComplete="off"
      onChange={(event) => onChange(event.currentTarget.value)}
    />
  )
}

/** A text field that offers values and takes any other. */
export function RowSuggestions({ labelId, ...others }: AutocompleteProps & { labelId: string }) {
  return (
    <Autocomplete
      {...others}
      // All of them: the field usually holds one already.
      filter={({ options }) => options}
      className={classes.field}
      aria-labelledby={labelId}
      spellCheck={false}
      autoComplete="off"
      maxDropdownHeight={300}
    />
  )
}
