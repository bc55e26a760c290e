/*
 * Offers what can be done with a project in the sidebar, and carries it out. The menu is built
 * from the group as it is drawn, while its context supplies what only the row knows and is asked
 * at the click. Pins and hiding go through the arrangement, a new session through the chosen place
 * and then navigation, and archiving through a selection that leaves out pinned and running
 * sessions.
 */
import { projectFolderOf } from '@marnu/maker-shared/managedWorktrees'
import { Archive, EyeOff, PencilLine, Pin, PinOff, SquarePen } from 'lucide-react'
import type { NavigateFunction } from 'react-router'
import { NEW_SESSION_PATH } from '../../common/places'
import { showFailure } from '../../common/tellFailure'
import { keyLabel, SESSION_KEYS } from '../../common/viewKeys'
import { chooseNewSessionPlace } from '../../stores/newSessionPlace'
import { translate } from '../../texts'
import type { MenuEntry } from '../../ui/Menu'
import { notices } from '../../ui/notices'
import { arrangement } from './arrangement'
import type { SessionGroup } from './groupSessions'
import { archiveMany, type ListPlace, selectBulkArchiveCandidates } from './manySessions'
import { type Move, moveEntries } from './moveEntries'
import { isAtWork } from './useSessionActions'

interface GroupMenuContext {
  /** All sessions of the project, also the pinned ones. Asked when they are needed: the menu is built with each row. */
  readonly sessions: () => SessionGroup['sessions']
  /**
   * Asked only when something is really archived, so it tells the place at that moment and not
   * when the menu was built.
   */
  readonly place: () => ListPlace
  readonly navigate: NavigateFunction
  readonly rename: () => void
  readonly move: Move
}

/** What can be done with a project. */
export function projectMenu(group: SessionGroup, context: GroupMenuContext): readonly MenuEntry[] {
  const { key, isPinned, name } = group
  const { navigate } = context
  // Turns a failure into false after showing it, so callers can wait for the outcome without
  // catching anything themselves.
  const hide = (isHidden: boolean) =>
    arrangement.hideProject(key, isHidden).then(
      () => true,
      (failure: unknown) => {
        showFailure(failure)
        return false
      },
    )
  return [
    {
      label: translate('arrangement.project.newSession'),
      icon: <SquarePen size={14} />,
      onSelect: () => beginSession(group, navigate),
    },
    {
      label: translate('sessionList.rename'),
      icon: <PencilLine size={14} />,
      shortcut: keyLabel(SESSION_KEYS.rename),
      onSelect: context.rename,
    },
    {
      label: translate(isPinned ? 'sessionList.unpin' : 'sessionList.pin'),
      icon: isPinned ? <PinOff size={14} /> : <Pin size={14} />,
      shortcut: keyLabel(SESSION_KEYS.pin),
      onSelect: () => pinProject(group),
    },
    ...moveEntries(context.move),
    { kind: 'separator' },
    {
      label: translate('arrangement.project.archive'),
      icon: <Archive size={14} />,
      disabled: !group.sessions.length,
      // The group holds no pinned sessions, so a project that has only those is disabled here,
      // although context.sessions would return them.
      onSelect: () => void archiveProject(context),
    },
    {
      label: translate('arrangement.project.hide'),
      icon: <EyeOff size={14} />,
      async onSelect() {
        // The notice with its undo appears only after the host has accepted the change; otherwise
        // it would offer to undo what never happened.
        if (!(await hide(true))) return
        notices.success(translate('arrangement.project.hidden', { name }), {
          label: translate('sessionList.undo'),
          onSelect: () => void hide(false),
        })
      },
    },
  ]
}

/**
 * The first session decides on the folder and the SSH host, and an empty project falls back to its
 * own directory. The two folders can differ: where links join /home/ada/shop and /disk/shop, the
 * group has one directory, but its newest session may lie in the other.
 */
export function beginSession({ sessions, directory, computer }: SessionGroup, navigate: NavigateFunction): void {
  const [newest] = sessions
  const folder = newest ? projectFolderOf(newest.workingDir) : directory
  // From here nobody chooses a host of another computer.
  const isOutOfReach = computer && newest?.remoteHostId
  // For an SSH host of another computer the folder is emptied along with the host, since the path
  // means nothing without it. The computer itself stays chosen.
  chooseNewSessionPlace(isOutOfReach ? '' : folder, computer?.deviceId, isOutOfReach ? undefined : newest?.remoteHostId)
  void navigate(NEW_SESSION_PATH)
}

/**
 * The key goes into the same list as pinned sessions, whose entries begin with "session:", so both
 * share one order.
 */
export function pinProject({ key, isPinned }: SessionGroup): void {
  arrangement.changePins({ kind: isPinned ? 'remove' : 'promote', entryId: key }).catch(showFailure)
}

/**
 * Tells afterwards what stayed, even if there was nothing to archive. With three candidates, one
 * pinned and one running session, three are archived and a single notice joins both sentences.
 */
async function archiveProject({ sessions, place }: GroupMenuContext): Promise<void> {
  const { candidates, skippedPinned, skippedRunning } = selectBulkArchiveCandidates(sessions(), isAtWork)
  if (candidates.length) await archiveMany(candidates, place())
  const stayed = [
    ...(skippedPinned ? [translate('arrangement.project.pinnedStay', { count: skippedPinned })] : []),
    ...(skippedRunning ? [translate('arrangement.project.workingStay', { count: skippedRunning })] : []),
  ]
  if (stayed.length) notices.info(stayed.join(' '))
}
