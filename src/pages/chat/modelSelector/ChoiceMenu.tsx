/*
 * Renders a button with the current setting and a Radix menu of alternatives: a radio group for
 * the choices and, if asked for, one checkbox item below it. It keeps no choice of its own: the
 * caller passes the value in force, gets the picked one through a callback and has to pass it back
 * in. The caller can also take over what happens to the focus when the menu closes.
 */
import { Check, ChevronDown } from 'lucide-react'
import { DropdownMenu } from 'radix-ui'
import type { ReactNode } from 'react'
import { classNames } from '../../ui/classNames'
import popup from '../../ui/popup.module.css'
import controls from './controls.module.css'

/**
 * The value identifies a choice: it is the React key and what the menu reports, so it must be
 * unique within one menu. The label also serves for finding an item by typing.
 */
interface Choice {
  readonly value: string
  readonly label: string
  readonly hint?: string | undefined
}

/**
 * Choices and option don't depend on each other. With an option but no choices, the menu shows the
 * switch alone, without a separator.
 */
export interface ChoiceMenuProps {
  /** What the button is for, for those who can't see where it stands. */
  readonly label: string
  /** What the button says. */
  readonly text: string
  readonly icon?: ReactNode
  /**
   * Changes only the look of the button; the menu stays the same.
   */
  readonly isWarning?: boolean
  readonly heading?: string
  /**
   * If it matches none of the choices, no item carries the check.
   */
  readonly value: string | undefined
  readonly choices: readonly Choice[]
  /**
   * Gets only the value of the picked item; a caller that needs more has to look it up.
   */
  readonly onChoose: (value: string) => void
  /** A switch below the choices. */
  readonly option?: Omit<Choice, 'value'> & { readonly checked: boolean; readonly onChange: (checked: boolean) => void }
  readonly align?: 'start' | 'end'
  /**
   * Whoever passes this must place the focus, since the button no longer gets it back.
   */
  readonly onClosed?: () => void
}

/** A quiet button that says what is in force, with a menu of what else could be. */
export function ChoiceMenu(props: ChoiceMenuProps) {
  const { label, text, icon, isWarning, heading, value, choices, onChoose, option, align = 'end', onClosed } = props
  return (
    <DropdownMenu.Root>
      <DropdownMenu.Trigger
        type="button"
        aria-label={`${label}: ${text}`}
        className={classNames(controls.trigger, controls.fixed, isWarning && controls.warning)}
      >
        {icon}
        <span data-control-text className={controls.name}>
          {text}
        </span>
        <ChevronDown size={13} />
      </DropdownMenu.Trigger>
      <DropdownMenu.Portal>
        <DropdownMenu.Content
          side="top"
          align={align}
          sideOffset={6}
          collisionPadding={8}
          loop
          className={classNames(popup.popup, controls.choices)}
          onCloseAutoFocus={(event) => {
            if (!onClosed) return
            // Radix would return the focus to the button after this handler, and so undo what
            // onClosed does with it.
            event.preventDefault()
            onClosed()
          }}
        >
          {heading && <DropdownMenu.Label className={popup.heading}>{heading}</DropdownMenu.Label>}
          <DropdownMenu.RadioGroup value={value ?? ''} onValueChange={onChoose}>
            {choices.map((choice) => (
              <DropdownMenu.RadioItem
                key={choice.value}
                value={choice.value}
                textValue={choice.label}
                className={classNames(popup.item, controls.choice)}
              >
                <ChoiceWords {...choice} />
              </DropdownMenu.RadioItem>
            ))}
          </DropdownMenu.RadioGroup>
          {option && (
            <>
              {choices.length > 0 && <DropdownMenu.Separator className={popup.separator} />}
              <DropdownMenu.CheckboxItem
                checked={option.checked}
                onCheckedChange={option.onChange}
                textValue={option.label}
                className={classNames(popup.item, controls.choice)}
              >
                <ChoiceWords {...option} />
              </DropdownMenu.CheckboxItem>
            </>
          )}
        </DropdownMenu.Content>
      </DropdownMenu.Portal>
    </DropdownMenu.Root>
  )
}

/**
 * The indicator shows only within a checked item, so the same words serve radio and checkbox
 * items, but they must stand inside one of them.
 */
function ChoiceWords({ label, hint }: Pick<Choice, 'label' | 'hint'>) {
  return (
    <>
      <span className={controls.words}>
        <div>{label}</div>
        {hint && <div className={controls.hint}>{hint}</div>}
      </span>
      <span className={controls.check}>
        <DropdownMenu.ItemIndicator>
          <Check size={14} />
        </DropdownMenu.ItemIndicator>
      </span>
    </>
  )
}
