/*
 * Builds the menu for one session and the menu for all marked ones. Which entries appear is
 * settled when a menu is built, from the row, from what is offered for its id and from the
 * arrangement. Renaming, pinning, moving, opening beside and archiving come in as callbacks of the
 * caller, while the other entries act directly on the row or its id. Both menus get their tags
 * through one shared check, because a tag menu serves a single computer.
 */
import { managedWorktreePlace } from '@marnu/maker-shared/managedWorktrees'
import type { SessionRow } from '@marnu/maker-shared/sessionRecords'
import {
  AppWindow,
  Archive,
  Columns2,
  FileDown,
  FolderInput,
  MonitorUp,
  PencilLine,
  Pin,
  PinOff,
  Sparkles,
  Trash2,
} from 'lucide-react'
import { canMove, moveQuestion } from '../../common/moves/moves'
import { pullRequestEntries } from '../../common/pullRequests'
import { sessionFiles } from '../../common/sessionFiles/sessionFiles'
import { sharingEntries } from '../../common/sharedTasks/sharingEntries'
import { keyLabel, SESSION_KEYS } from '../../common/viewKeys'
import { isGuestIn, isOffered, sessionPlaces } from '../../host'
import { translate } from '../../texts'
import type { MenuEntry } from '../../ui/Menu'
import { arrangement } from './arrangement'
import { type Move, moveEntries } from './moveEntries'
import { renewTitle } from './renewTitle'
import { openInNewWindow } from './sessionWindow'
import { tagMenu } from './tagMenu'
import { handOverSession } from './useSessionActions'

interface SessionMenuActions {
  /**
   * Disables opening beside, while a new window can still be opened.
   */
  readonly isOpen: boolean
  readonly rename: () => void
  readonly pin: () => void
  /**
   * Used only for a pinned row; for others the entries that move it are left out.
   */
  readonly move: Move
  readonly openBeside: () => void
  readonly archive: () => void
}

/** What can be done with one session. */
export function sessionMenu(row: SessionRow, actions: SessionMenuActions): readonly MenuEntry[] {
  // Built before the check for guests, because guests and owners both get these two entries.
  const beside = [
    {
      label: translate('sessionList.openBeside'),
      icon: <Columns2 size={14} />,
      shortcut: keyLabel(SESSION_KEYS.openBeside),
      disabled: actions.isOpen,
      onSelect: actions.openBeside,
    },
    {
      label: translate('sessionList.openInNewWindow'),
      icon: <AppWindow size={14} />,
      onSelect: () => openInNewWindow(row.id),
    },
  ]
  // All else is for its owner.
  if (isGuestIn(row.id)) return [...beside, ...sharingEntries(row)]
  // Entries that don't apply to this session vanish by spreading an empty list. Those that only
  // lack something now, such as a first message, stay in view but disabled.
  return [
    {
      label: translate('sessionList.rename'),
      icon: <PencilLine size={14} />,
      shortcut: keyLabel(SESSION_KEYS.rename),
      onSelect: actions.rename,
    },
    ...(isOffered(row.id, ({ maker }) => maker.renewTitle)
      ? [
          {
            label: translate('sessionList.renewTitle.menu'),
            icon: <Sparkles size={14} />,
            disabled: !row.messageCount,
            // Needs no catch here, as renewTitle shows its failures itself.
            onSelect: () => void renewTitle(row.id),
          },
        ]
      : []),
    {
      label: translate(row.pinnedAt ? 'sessionList.unpin' : 'sessionList.pin'),
      icon: row.pinnedAt ? <PinOff size={14} /> : <Pin size={14} />,
      shortcut: keyLabel(SESSION_KEYS.pin),
      onSelect: actions.pin,
    },
    ...(row.pinnedAt ? moveEntries(actions.move) : []),
    ...tagMenus([row]),
    ...beside,
    ...(managedWorktreePlace(row.workingDir) && isOffered(row.id, ({ worktrees }) => worktrees.handOver)
      ? [
          {
            label: translate('sessionList.handOver.menu'),
            icon: <FolderInput size={14} />,
            onSelect: () => void handOverSession(row),
          },
        ]
      : []),
    ...pullRequestEntries(row.id, translate),
    // The file is made where the conversation lies.
    ...(sessionPlaces.deviceOf(row.id)
      ? []
      : [
          {
            label: translate('sessionFiles.menu'),
            icon: <FileDown size={14} />,
            disabled: !row.messageCount,
            onSelect: () => sessionFiles.save(row),
          },
        ]),
    ...sharingEntries(row),
    ...(canMove(row.id)
      ? [
          {
            label: translate('devices.move.menu'),
            icon: <MonitorUp size={14} />,
            onSelect: () => moveQuestion.ask(row),
          },
        ]
      : []),
    {
      label: translate('sessionList.archive'),
      icon: <Archive size={14} />,
      shortcut: keyLabel(SESSION_KEYS.remove),
      onSelect: actions.archive,
    },
  ]
}

/** Each computer has tags of its own. */
function tagMenus(rows: readonly SessionRow[]): readonly MenuEntry[] {
  // The set leaves one entry for each different computer, and undefined, which stands for this
  // one, counts as an entry too. Rows here and on one other computer give two, so `others` is not
  // empty and the tag menu is left out.
  const [deviceId, ...others] = new Set(rows.map(({ id }) => sessionPlaces.deviceOf(id)))
  // Tags of this computer are at hand at once; those of another must already be in
  // `tagsElsewhere`, else there is nothing to list.
  const areKnown = deviceId === undefined || arrangement.getSnapshot().tagsElsewhere.has(deviceId)
  return others.length || !areKnown ? [] : [tagMenu(rows)]
}

/** What can be done with all that are marked. */
export function manyMenu(
  rows: readonly SessionRow[],
  actions: { readonly archive: () => void; readonly remove: () => void },
): readonly MenuEntry[] {
  const count = rows.length
  // The key named `remove` archives here as in the menu of one session; deleting has no shortcut.
  // Marked rows from two computers get just these two entries, without tags.
  return [
    ...tagMenus(rows),
    {
      label: translate('arrangement.many.archive', { count }),
      icon: <Archive size={14} />,
      shortcut: keyLabel(SESSION_KEYS.remove),
      onSelect: actions.archive,
    },
    {
      label: translate('arrangement.many.delete', { count }),
      icon: <Trash2 size={14} />,
      danger: true,
      onSelect: actions.remove,
    },
  ]
}
