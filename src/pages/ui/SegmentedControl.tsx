/*
 * Draws a horizontal Radix radio group with one segment for each option. It is controlled: `value`
 * and the labelling attributes pass through `attributes` to the root, and a choice only reports
 * back through `onValueChange`.
 */
import { RadioGroup } from 'radix-ui'
import styles from './SegmentedControl.module.css'
import type { SelectOption } from './Select'

export interface SegmentedControlProps<Value extends string> {
  readonly value: Value
  /**
   * Each value is the React key and the radio value at once, so values must differ within one
   * list.
   */
  readonly options: readonly SelectOption<Value>[]
  readonly onValueChange: (value: Value) => void
  readonly 'aria-label'?: string
  readonly 'aria-labelledby'?: string
}

/** A choice of a few short words that are all in sight. */
export function SegmentedControl<Value extends string>({
  options,
  onValueChange,
  ...attributes
}: SegmentedControlProps<Value>) {
  return (
    <RadioGroup.Root
      {...attributes}
      orientation="horizontal"
      onValueChange={(value) => onValueChange(value as Value)}
      className={styles.group}
    >
      {options.map(({ value, label, disabled }) => (
        <RadioGroup.Item key={value} value={value} disabled={disabled} className={styles.segment}>
          {label}
        </RadioGroup.Item>
      ))}
    </RadioGroup.Root>
  )
}
