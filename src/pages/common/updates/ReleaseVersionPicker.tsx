/*
 * Offers the given versions in a menu behind a small button, with the current one checked, and
 * reports the choice to the caller, which keeps it and passes it back as the current version.
 */
import { ChevronDown } from 'lucide-react'
import { Button } from '../../ui/Button'
import { Menu } from '../../ui/Menu'

/**
 * Keeps a long list of versions from growing the menu without limit.
 */
const MOST_HEIGHT = 400

interface ReleaseVersionPickerProps {
  readonly versions: readonly string[]
  readonly currentVersion: string
  readonly onSelect: (version: string) => void
  readonly triggerLabel: string
  readonly triggerAriaLabel: string
  readonly onOpenChange?: (isOpen: boolean) => void
}

/** Leads to the notes of other versions. */
export function ReleaseVersionPicker(props: ReleaseVersionPickerProps) {
  const { versions, currentVersion, onSelect, triggerLabel, triggerAriaLabel, onOpenChange } = props
  return (
    <Menu
      maxHeight={MOST_HEIGHT}
      {...(onOpenChange && { onOpenChange })}
      entries={versions.map((version) => ({
        label: `v${version}`,
        checked: version === currentVersion,
        onSelect: () => onSelect(version),
      }))}
    >
      <Button size="small" aria-label={triggerAriaLabel}>
        {triggerLabel}
        <ChevronDown size={13} />
      </Button>
    </Menu>
  )
}
