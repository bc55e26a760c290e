/*
 * Turns a single move function into the two menu entries for going up and down, each disabled
 * where there is no place to go.
 */
import { ArrowDown, ArrowUp } from 'lucide-react'
import { keyLabel, SESSION_KEYS } from '../../common/viewKeys'
import { translate } from '../../texts'
import type { MenuEntry } from '../../ui/Menu'

/** Takes an item one place up or down; nothing where there is no such place. */
export type Move = (by: -1 | 1) => (() => void) | undefined

export function moveEntries(move: Move): readonly MenuEntry[] {
  // Asking moves nothing yet: each call only answers the step to run later, or undefined at the
  // end of the list.
  const [up, down] = [move(-1), move(1)]
  return [
    {
      label: translate('arrangement.moveUp'),
      icon: <ArrowUp size={14} />,
      shortcut: keyLabel(SESSION_KEYS.moveUp),
      disabled: !up,
      onSelect: () => up?.(),
    },
    {
      label: translate('arrangement.moveDown'),
      icon: <ArrowDown size={14} />,
      shortcut: keyLabel(SESSION_KEYS.moveDown),
      disabled: !down,
      onSelect: () => down?.(),
    },
  ]
}
