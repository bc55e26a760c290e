/*
 * Stays mounted around the routed screens, so that commands, host subscriptions and dialogs
 * survive a change of screen. Hooks wire the host and the window to navigation and notices. Stores
 * decide which of the lazily loaded dialogs exist: opening one means filling its store from
 * anywhere, and closing it goes back through that store.
 */
import { lazy, Suspense, useCallback, useEffect } from 'react'
import { Outlet, useNavigate } from 'react-router'
import { swallowsActivationClick } from '../common/activationClick'
import { helpPanel } from '../common/helpPanel'
import { moveQuestion } from '../common/moves/moves'
import { NEW_SESSION_PATH, SCREENS, sessionPath } from '../common/places'
import { PluginQuestions } from '../common/plugins/PluginQuestion'
import { sessionFiles } from '../common/sessionFiles/sessionFiles'
import { settingsPath } from '../common/settingsPath'
import { sharing } from '../common/sharedTasks/sharing'
import { useCommand } from '../common/shortcuts'
import { hostBridge } from '../host'
import { debugLog } from '../stores/debugLog'
import { OwnerSessionSync } from '../stores/sessions/OwnerSessionSync'
import { useStore } from '../ui/useStore'
import { installActivationClickSwallowing } from './activationClick'
import { CloseQuestion } from './CloseQuestion'
import { EarlierDataQuestion } from './EarlierDataQuestion'
import { GhostHost } from './GhostHost'
import { MaintenanceRun } from './MaintenanceRun'
import { UpdateNotes } from './updates/UpdateNotes'
import { useAdoptedChoices } from './useAdoptedChoices'
import { useDeepLinks } from './useDeepLinks'
import { useGhostNews } from './useGhostNews'
import { useHiddenWindowMarker } from './useHiddenWindowMarker'
import { useHostInstalls } from './useHostInstalls'
import { useHostNotices } from './useHostNotices'
import { useScheduleProposals } from './useScheduleProposals'
import { useSelectAll } from './useSelectAll'
import { useShareNotices } from './useShareNotices'
import { useSuppressNativeContextMenu } from './useSuppressNativeContextMenu'
import { useUsageReporting } from './useUsageReporting'
import { useWindowTitle } from './useWindowTitle'
import { WaitingElsewhere } from './WaitingElsewhere'

/**
 * `lazy` wants a module with a default export, so the named one is wrapped. The import starts when
 * the component is first rendered, which keeps this code out of the first load.
 */
const HelpAssistantPanel = lazy(async () => ({ default: (await import('../panels/help')).HelpAssistantPanel }))

const SessionFileDialog = lazy(async () => ({
  default: (await import('../settings/import')).SessionFileDialog,
}))

const MoveDialog = lazy(async () => ({ default: (await import('../common/moves/MoveDialog')).MoveDialog }))

const ShareDialog = lazy(async () => ({ default: (await import('../common/sharedTasks/ShareDialog')).ShareDialog }))

/** What holds in every screen of the main window: commands and the rules of the page. */
export function AppRoot() {
  const navigate = useNavigate()

  useSuppressNativeContextMenu()
  useSelectAll()
  useHiddenWindowMarker()
  useWindowTitle()
  // The setting is handed over as a function instead of a value, so it can be asked for later
  // without installing anew. What the installer returns serves as the effect's cleanup.
  useEffect(
    () =>
      installActivationClickSwallowing({
        window,
        platform: hostBridge.platform,
        isEnabled: swallowsActivationClick.getSnapshot,
      }),
    [],
  )
  useCommand('open-settings', () => void navigate(settingsPath()))
  // The next letter is already meant for the new session.
  useCommand('new-maker', () => void navigate(NEW_SESSION_PATH, { flushSync: true }))
  // Returns what the host's subscription gives back as the cleanup, so a new `navigate` replaces
  // the listener instead of adding a second one.
  useEffect(
    () => hostBridge.turnNotifications.onClicked(({ sessionId }) => void navigate(sessionPath(sessionId))),
    [navigate],
  )
  // Both callbacks keep their identity while `navigate` does, so hooks that take them as
  // dependencies need not subscribe again on each render.
  const openAbout = useCallback(() => void navigate(settingsPath('about')), [navigate])
  const openSchedules = useCallback(() => void navigate(SCREENS.schedules.path), [navigate])
  useHostNotices(openAbout, openSchedules)
  useShareNotices()
  useGhostNews()
  useHostInstalls()
  useScheduleProposals(openSchedules)
  useDeepLinks()
  useUsageReporting()
  useAdoptedChoices()
  const isHelpOpen = useStore(helpPanel)
  const sessionFile = useStore(sessionFiles)
  const moving = useStore(moveQuestion)
  const shared = useStore(sharing)
  const isDebugLogOn = useStore(debugLog)
  // Runs on mount as well as on each change, so the host learns the stored choice at the start and
  // not just when the user flips it.
  useEffect(() => {
    hostBridge.ccSetDebugNet(isDebugLogOn).catch(() => {}) // a host that is ending
  }, [isDebugLogOn])

  // Each lazy part has a Suspense of its own without a fallback: while its code loads, nothing is
  // shown for it and the screen in the outlet stays. The keys give another session or link a fresh
  // dialog, so no half-made input carries over; sharing falls back to the link when there is no
  // session.
  return (
    <>
      <OwnerSessionSync />
      <Outlet />
      {isHelpOpen && (
        <Suspense>
          <HelpAssistantPanel onClose={helpPanel.close} />
        </Suspense>
      )}
      {sessionFile && (
        <Suspense>
          <SessionFileDialog task={sessionFile} />
        </Suspense>
      )}
      {moving && (
        <Suspense>
          <MoveDialog key={moving.sessionId} {...moving} onClosed={moveQuestion.close} />
        </Suspense>
      )}
      {shared && (
        <Suspense>
          <ShareDialog key={shared.session?.id ?? shared.link} {...shared} onClosed={sharing.close} />
        </Suspense>
      )}
      <GhostHost />
      <WaitingElsewhere />
      <CloseQuestion />
      <PluginQuestions />
      <MaintenanceRun />
      <EarlierDataQuestion />
      <UpdateNotes />
    </>
  )
}
