/*
 * Draws a dropdown for one value out of a list, on top of Radix Select. The caller owns the value:
 * choosing an item calls `onValueChange`, and the trigger shows the new label once the value comes
 * back as a prop. The list is rendered in a portal and borrows the look of its popup and items
 * from the stylesheet that menus use.
 */
import { Check, ChevronDown } from 'lucide-react'
import { Select as Radix } from 'radix-ui'
import { classNames } from './classNames'
import type { FieldAttributes } from './Field'
import popup from './popup.module.css'
import styles from './Select.module.css'

/**
 * Also the option type of `SegmentedControl`, so a change here reaches both controls.
 */
export interface SelectOption<Value extends string> {
  readonly value: Value
  readonly label: string
  readonly disabled?: boolean
}

export interface SelectProps<Value extends string> extends Partial<FieldAttributes> {
  /**
   * Undefined means that nothing is chosen yet, and the placeholder stands in.
   */
  readonly value: Value | undefined
  readonly options: readonly SelectOption<Value>[]
  readonly onValueChange: (value: Value) => void
  readonly placeholder?: string
  readonly disabled?: boolean
  readonly 'aria-label'?: string
  readonly 'aria-labelledby'?: string
  readonly className?: string
}

export function Select<Value extends string>({
  value,
  options,
  onValueChange,
  placeholder,
  disabled,
  className,
  ...attributes
}: SelectProps<Value>) {
  // Undefined is turned into a string because Radix would take an undefined value as uncontrolled
  // and keep a choice of its own. The cast holds as the items carry no values but those of
  // `options`.
  return (
    <Radix.Root value={value ?? ''} onValueChange={(next) => onValueChange(next as Value)} disabled={disabled}>
      <Radix.Trigger {...attributes} className={classNames(styles.trigger, className)}>
        <span className={styles.value}>
          <Radix.Value placeholder={placeholder} />
        </span>
        <Radix.Icon className={styles.arrow}>
          <ChevronDown size={14} />
        </Radix.Icon>
      </Radix.Trigger>
      <Radix.Portal>
        <Radix.Content
          position="popper"
          align="end"
          sideOffset={4}
          collisionPadding={8}
          className={classNames(popup.popup, styles.list)}
        >
          <Radix.Viewport>
            {options.map((option) => (
              <Radix.Item key={option.value} value={option.value} disabled={option.disabled} className={popup.item}>
                <Radix.ItemText>{option.label}</Radix.ItemText>
                <Radix.ItemIndicator className={popup.trailing}>
                  <Check size={14} />
                </Radix.ItemIndicator>
              </Radix.Item>
            ))}
          </Radix.Viewport>
        </Radix.Content>
      </Radix.Portal>
    </Radix.Root>
  )
}
