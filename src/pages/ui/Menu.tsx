import { Check, ChevronRight } from 'lucide-react'
import { ContextMenu as RadixContext, DropdownMenu as RadixDropdown } from 'radix-ui'
import { type ReactElement, type ReactNode, useRef } from 'react'
import { classNames } from './classNames'
import styles from './popup.module.css'

interface MenuAction {
  readonly kind?: 'action'
  readonly label: string
  /** A second line: what it is good for. */
  readonly hint?: string
  readonly icon?: ReactNode
  readonly shortcut?: string
  /** Given, the entry is one that is either on or off. */
  readonly checked?: boolean
  readonly danger?: boolean
  readonly disabled?: boolean
  readonly onSelect: () => void
}

export type MenuEntry =
  | MenuAction
  | { readonly kind: 'separator' }
  | { readonly kind: 'heading'; readonly label: string }
  | {
      readonly kind: 'submenu'
      readonly label: string
      readonly icon?: ReactNode
      /** What is chosen in it. */
      readonly value?: string
      readonly disabled?: boolean
      readonly entries: readonly MenuEntry[]
    }

/** A function is asked while the menu is open, so that what it stands around is drawn without that work. */
type GivenEntries = readonly MenuEntry[] | (() => readonly MenuEntry[])

interface MenuProps {
  readonly entries: GivenEntries
  /** One element that takes a ref. */
  readonly children: ReactElement
}

/** A menu that opens below its button. */
export function Menu({
  entries,
  children,
  align = 'start',
  side = 'bottom',
  maxHeight,
  onOpenChange,
}: MenuProps & {
  readonly align?: 'start' | 'end'
  readonly side?: 'bottom' | 'top' | 'right'
  /** A longer one scrolls. */
  readonly maxHeight?: number
  readonly onOpenChange?: (isOpen: boolean) => void
}) {
  const { choose, onCloseAutoFocus } = useChoice()
  return (
    <RadixDropdown.Root {...(onOpenChange && { onOpenChange })}>
      <RadixDropdown.Trigger asChild>{children}</RadixDropdown.Trigger>
      <RadixDropdown.Portal>
        <RadixDropdown.Content
          align={align}
          side={side}
          sideOffset={4}
          collisionPadding={8}
          loop
          className={styles.popup}
          style={
            maxHeight === undefined
              ? undefined
              : { maxHeight: `min(${maxHeight}px, var(--radix-popper-available-height))` }
          }
          onCloseAutoFocus={onCloseAutoFocus}
        >
          <Entries parts={RadixDropdown} entries={entries} choose={choose} />
        </RadixDropdown.Content>
      </RadixDropdown.Portal>
    </RadixDropdown.Root>
  )
}

/** A menu that opens where its content is clicked with the other button, or with the menu key. */
export function ContextMenu({ entries, children }: MenuProps) {
  const { choose, onCloseAutoFocus } = useChoice()
  return (
    <RadixContext.Root>
      <RadixContext.Trigger asChild>{children}</RadixContext.Trigger>
      <RadixContext.Portal>
        <RadixContext.Content collisionPadding={8} loop className={styles.popup} onCloseAutoFocus={onCloseAutoFocus}>
          <Entries parts={RadixContext} entries={entries} choose={choose} />
        </RadixContext.Content>
      </RadixContext.Portal>
    </RadixContext.Root>
  )
}

/** A menu that is open as long as it is there, at a place of the box around it. */
export function PlacedMenu({
  entries,
  place,
  onClose,
}: Pick<MenuProps, 'entries'> & {
  readonly place: { readonly x: number; readonly y: number; readonly width?: number; readonly height?: number }
  readonly onClose: () => void
}) {
  const { choose, onCloseAutoFocus } = useChoice()
  const { x, y, width = 0, height = 0 } = place
  return (
    <RadixDropdown.Root defaultOpen onOpenChange={(isOpen) => !isOpen && onClose()}>
      <RadixDropdown.Trigger asChild>
        <span aria-hidden style={{ position: 'absolute', left: x, top: y, width, height, pointerEvents: 'none' }} />
      </RadixDropdown.Trigger>
      <RadixDropdown.Portal>
        <RadixDropdown.Content
          // What is chosen already is where the user begins.
          ref={(content) => {
            requestAnimationFrame(() => content?.querySelector<HTMLElement>('[aria-checked="true"]')?.focus())
          }}
          align="start"
          collisionPadding={8}
          loop
          className={styles.popup}
          style={{ minWidth: width }}
          onCloseAutoFocus={(event) => {
            event.preventDefault()
            onCloseAutoFocus()
          }}
        >
          <Entries parts={RadixDropdown} entries={entries} choose={choose} />
        </RadixDropdown.Content>
      </RadixDropdown.Portal>
    </RadixDropdown.Root>
  )
}

/** What was chosen happens once the menu has given the focus back, so that a dialog can return it to the same place. */
function useChoice() {
  const chosen = useRef<() => void>(undefined)
  return {
    choose: (act: () => void) => {
      chosen.current = act
    },
    onCloseAutoFocus: () => {
      if (chosen.current) queueMicrotask(chosen.current)
      chosen.current = undefined
    },
  }
}

type MenuParts = Pick<
  typeof RadixDropdown,
  'CheckboxItem' | 'Item' | 'Label' | 'Portal' | 'Separator' | 'Sub' | 'SubContent' | 'SubTrigger'
>

interface EntriesProps {
  readonly parts: MenuParts
  readonly entries: GivenEntries
  readonly choose: (act: () => void) => void
}

function Entries({ parts, entries: given, choose }: EntriesProps) {
  const entries = typeof given === 'function' ? given() : given
  const hasIcons = entries.some((entry) => 'icon' in entry && entry.icon)
  return entries.map((entry, index) => {
    // Entries have no identity of their own, and a menu is built anew each time it opens.
    const key = `${index}`
    if (entry.kind === 'separator') return <parts.Separator key={key} className={styles.separator} />
    if (entry.kind === 'heading') {
      return (
        <parts.Label key={key} className={styles.heading}>
          {entry.label}
        </parts.Label>
      )
    }
    const part = { parts, choose, hasIcons }
    if (entry.kind === 'submenu') return <Submenu key={key} {...part} submenu={entry} />
    return <Action key={key} {...part} action={entry} />
  })
}

interface PartProps extends Omit<EntriesProps, 'entries'> {
  /** Entries without an icon leave room for one when others have it. */
  readonly hasIcons: boolean
}

function Action({ parts, choose, hasIcons, action }: PartProps & { readonly action: MenuAction }) {
  const { label, hint, icon, shortcut, checked, danger, disabled, onSelect } = action
  const attributes = {
    disabled,
    onSelect: () => choose(onSelect),
    className: classNames(styles.item, danger && styles.danger),
  }
  const content = (
    <>
      {hasIcons && <span className={styles.icon}>{icon}</span>}
      {hint ? (
        <span className={styles.explained}>
          {label}
          <small>{hint}</small>
        </span>
      ) : (
        label
      )}
      {shortcut && <span className={styles.trailing}>{shortcut}</span>}
      {checked && (
        <span className={styles.trailing}>
          <Check size={14} />
        </span>
      )}
    </>
  )
  if (checked === undefined) return <parts.Item {...attributes}>{content}</parts.Item>
  return (
    <parts.CheckboxItem checked={checked} {...attributes}>
      {content}
    </parts.CheckboxItem>
  )
}

function Submenu({
  parts,
  choose,
  hasIcons,
  submenu,
}: PartProps & { readonly submenu: Extract<MenuEntry, { kind: 'submenu' }> }) {
  return (
    <parts.Sub>
      <parts.SubTrigger disabled={submenu.disabled} className={styles.item}>
        {hasIcons && <span className={styles.icon}>{submenu.icon}</span>}
        {submenu.label}
        <span className={styles.trailing}>
          {submenu.value && <span className={styles.value}>{submenu.value}</span>}
          <ChevronRight size={14} />
        </span>
      </parts.SubTrigger>
      <parts.Portal>
        <parts.SubContent sideOffset={2} collisionPadding={8} loop className={styles.popup}>
          <Entries parts={parts} entries={submenu.entries} choose={choose} />
        </parts.SubContent>
      </parts.Portal>
    </parts.Sub>
  )
}
