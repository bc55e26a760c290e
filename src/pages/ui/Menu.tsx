import { Check, ChevronRight } from 'lucide-react'
import { ContextMenu as RadixContext, DropdownMenu as RadixDropdown } from 'radix-ui'
import type { ReactElement, ReactNode } from 'react'
import { classNames } from './classNames'
import styles from './popup.module.css'

export interface MenuAction {
  readonly kind?: 'action'
  readonly label: string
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
      readonly disabled?: boolean
      readonly entries: readonly MenuEntry[]
    }

interface MenuProps {
  readonly entries: readonly MenuEntry[]
  /** One element that takes a ref. */
  readonly children: ReactElement
}

/** A menu that opens below its button. */
export function Menu({
  entries,
  children,
  align = 'start',
  side = 'bottom',
}: MenuProps & { readonly align?: 'start' | 'end'; readonly side?: 'bottom' | 'top' | 'right' }) {
  return (
    <RadixDropdown.Root>
      <RadixDropdown.Trigger asChild>{children}</RadixDropdown.Trigger>
      <RadixDropdown.Portal>
        <RadixDropdown.Content
          align={align}
          side={side}
          sideOffset={4}
          collisionPadding={8}
          loop
          className={styles.popup}
        >
          <Entries parts={RadixDropdown} entries={entries} />
        </RadixDropdown.Content>
      </RadixDropdown.Portal>
    </RadixDropdown.Root>
  )
}

/** A menu that opens where its content is clicked with the other button, or with the menu key. */
export function ContextMenu({ entries, children }: MenuProps) {
  return (
    <RadixContext.Root>
      <RadixContext.Trigger asChild>{children}</RadixContext.Trigger>
      <RadixContext.Portal>
        <RadixContext.Content collisionPadding={8} loop className={styles.popup}>
          <Entries parts={RadixContext} entries={entries} />
        </RadixContext.Content>
      </RadixContext.Portal>
    </RadixContext.Root>
  )
}

type MenuParts = Pick<
  typeof RadixDropdown,
  'CheckboxItem' | 'Item' | 'Label' | 'Portal' | 'Separator' | 'Sub' | 'SubContent' | 'SubTrigger'
>

function Entries({ parts, entries }: { readonly parts: MenuParts; readonly entries: readonly MenuEntry[] }) {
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
    if (entry.kind === 'submenu') return <Submenu key={key} parts={parts} submenu={entry} hasIcons={hasIcons} />
    return <Action key={key} parts={parts} action={entry} hasIcons={hasIcons} />
  })
}

interface PartProps {
  readonly parts: MenuParts
  /** Entries without an icon leave room for one when others have it. */
  readonly hasIcons: boolean
}

function Action({ parts, hasIcons, action }: PartProps & { readonly action: MenuAction }) {
  const { label, icon, shortcut, checked, danger, disabled, onSelect } = action
  const attributes = { disabled, onSelect, className: classNames(styles.item, danger && styles.danger) }
  const content = (
    <>
      {hasIcons && <span className={styles.icon}>{icon}</span>}
      {label}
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
  hasIcons,
  submenu,
}: PartProps & { readonly submenu: Extract<MenuEntry, { kind: 'submenu' }> }) {
  return (
    <parts.Sub>
      <parts.SubTrigger disabled={submenu.disabled} className={styles.item}>
        {hasIcons && <span className={styles.icon}>{submenu.icon}</span>}
        {submenu.label}
        <span className={styles.trailing}>
          <ChevronRight size={14} />
        </span>
      </parts.SubTrigger>
      <parts.Portal>
        <parts.SubContent sideOffset={2} collisionPadding={8} loop className={styles.popup}>
          <Entries parts={parts} entries={submenu.entries} />
        </parts.SubContent>
      </parts.Portal>
    </parts.Sub>
  )
}
