/*
 * Ties a Radix checkbox to a visible label and reports each change to its owner, who holds the
 * state.
 */
import { Check, Minus } from 'lucide-react'
import { Checkbox as Radix } from 'radix-ui'
import { type ReactNode, useId } from 'react'
import styles from './Checkbox.module.css'

export interface CheckboxProps {
  readonly label: ReactNode
  /** "indeterminate" stands for a group of which a part is chosen. */
  readonly checked: boolean | 'indeterminate'
  /**
   * Gets a plain boolean even where `checked` was "indeterminate": any answer of Radix other than
   * true counts as false.
   */
  readonly onCheckedChange: (checked: boolean) => void
  readonly disabled?: boolean
}

export function Checkbox({ label, checked, onCheckedChange, disabled }: CheckboxProps) {
  // Made anew for each instance, so that a click on a label reaches its own box when several stand
  // on one page.
  const id = useId()
  return (
    <span className={styles.checkbox}>
      <Radix.Root
        id={id}
        checked={checked}
        disabled={disabled}
        onCheckedChange={(next) => onCheckedChange(next === true)}
        className={styles.box}
      >
        <Radix.Indicator className={styles.mark}>
          {checked === 'indeterminate' ? <Minus size={12} strokeWidth={3} /> : <Check size={12} strokeWidth={3} />}
        </Radix.Indicator>
      </Radix.Root>
      <label htmlFor={id}>{label}</label>
    </span>
  )
}
