/*
 * Keeps the detached right sidebar: its window, its stored settings and the commands meant for its
 * page. Requests come through the router; a command from the main window is pushed at once when
 * the sidebar page has reported ready, and otherwise waits until it does. Opening, closing and
 * changes of the session are told to the pages as one state, put together from the settings file,
 * the single window and the host session. When the main window first becomes ready, a sidebar that
 * was open at the last quit is opened again.
 */
import path from 'node:path'
import { type SidebarCommand, type SidebarWindowState, sidebarWindowChannels } from '@marnu/maker-shared/channels'
import type { AppWindow, Rectangle, Shell } from '../../../shell/types'
import { requireBoolean, requireObject, requireString } from '../arguments'
import { errorText } from '../errorCode'
import { createLogger } from '../logger'
import { createOverrideSettingsFile } from '../overrideSettings'
import type { Router } from '../router'
import { parseBounds } from '../windowBounds'
import type { createMainWindow } from './mainWindow'
import { parseSidebarCommand } from './sidebarCommands'
import { createSingleWindow } from './singleWindow'

const SIZE = { width: 560, height: 720 }
/** From the edges of the main window, so that both can be seen. */
const INSET = 48
/** More than that nobody has asked for while a window opens. */
const MAX_WAITING_COMMANDS = 20

interface SidebarWindowSettings {
  readonly detached: boolean
  /** It comes back with the next start. */
  readonly lastOpen: boolean
  readonly bounds: Rectangle | null
}

export interface SidebarWindowOptions {
  readonly shell: Pick<Shell, 'windows' | 'lifecycle' | 'paths'>
  readonly router: Pick<Router, 'serve' | 'push' | 'pushTo'>
  readonly mainWindow: Pick<ReturnType<typeof createMainWindow>, 'current' | 'backgroundColor' | 'onReady'>
}

/**
 * The right sidebar of the main window in a window of its own. It shows the tabs of the session that the main window
 * shows. The user may close it and open it again; the sidebar goes back only when asked to.
 */
export function createSidebarWindow({ shell, router, mainWindow }: SidebarWindowOptions) {
  const log = createLogger('sidebar-window')
  const { rightSidebarWindow } = sidebarWindowChannels
  const settings = createOverrideSettingsFile<SidebarWindowSettings>({
    filePath: () => path.join(shell.paths.userData, 'sidebar-window.json'),
    defaults: { detached: false, lastOpen: false, bounds: null },
    normalize(value) {
      const { detached, lastOpen, bounds } = (value ?? {}) as Record<string, unknown>
      // Anything but a real true counts as false, so a damaged file leads back to the attached
      // sidebar.
      return { detached: detached === true, lastOpen: lastOpen === true, bounds: parseBounds(bounds) }
    },
    log,
    label: 'sidebar window',
    logLoadedValue: false,
  })
  // True from the page's presentation-ready until its window crashes or closes. A window that
  // exists isn't enough: a page that hasn't reported yet gets its commands from the waiting list.
  let takesCommands = false
  let waiting: readonly SidebarCommand[] = []
  let hostSessionId: string | null = null

  const state = (): SidebarWindowState => ({
    detached: settings.read().detached,
    open: single.current() !== undefined,
    hostSessionId,
  })
  const tell = () => router.push(rightSidebarWindow.onStateChanged, state())

  // A failed write is logged and goes no further, so opening or closing the window doesn't fail
  // because of the file.
  function remember(change: Partial<SidebarWindowSettings>): void {
    try {
      settings.writePatch(change)
    } catch (error) {
      log.warn('what the window is like could not be kept', { error: errorText(error) })
    }
  }

  const single = createSingleWindow({
    build: () =>
      shell.windows.open({
        label: 'sidebar',
        route: '/?sidebarWindow=1#/right-sidebar',
        bounds: settings.read().bounds ?? besideConversation(mainWindow.current()?.bounds()),
        backgroundColor: mainWindow.backgroundColor(),
      }),
    watch(window) {
      // The waiting commands stay, unlike after a close: a page that loads again in this window
      // reports ready and gets them.
      window.on('crashed', () => {
        takesCommands = false
      })
      window.on('closed', () => {
        takesCommands = false
        waiting = []
        // A quit closes the window too, but must leave lastOpen true, or the sidebar wouldn't
        // return with the next start. Other closes set it to false.
        const isEnding = shell.lifecycle.isQuitting()
        remember({ bounds: window.bounds(), ...(isEnding ? {} : { lastOpen: false }) })
        if (!isEnding) tell()
      })
    },
  })

  async function open({ takesFocus = true } = {}): Promise<void> {
    const present = single.current()
    if (present && takesFocus) await present.focus()
    if (!present) await single.open()
    remember({ lastOpen: true })
    tell()
  }

  const isMainWindow = (window: AppWindow) => window === mainWindow.current()

  const stop = router.serve(rightSidebarWindow, {
    getState: state,
    async setDetached(_caller, wanted) {
      const detached = requireBoolean(wanted, 'detached')
      // The sidebar leaves the main window only for a window that is there.
      if (detached) await open()
      // Written after the window has opened: if opening fails, the request rejects and the sidebar
      // stays attached.
      remember({ detached })
      tell()
      if (detached) return
      await single.current()?.close()
      await mainWindow.current()?.focus()
    },
    open: () => open(),
    close: () => single.current()?.close(),
    setContext(caller, context) {
      const { sessionId } = requireObject(context, 'context')
      // The sidebar follows the main window alone; a context from another caller is dropped
      // without an error.
      if (caller.kind !== 'window' || !isMainWindow(caller.window)) return
      hostSessionId = sessionId === null ? null : requireString(sessionId, 'sessionId', { maxLength: 128 })
      tell()
    },
    async routeCommand(caller, wanted) {
      const command = parseSidebarCommand(wanted)
      // Windows of single sessions keep their own sidebar.
      if (!settings.read().detached || caller.kind !== 'window' || !isMainWindow(caller.window)) return 'attached'
      // Decided before open() runs, so the answer says what happened to this command. When 20 are
      // waiting, a further one pushes out the oldest.
      const canTake = takesCommands && single.current()
      if (canTake) router.pushTo(canTake, rightSidebarWindow.onCommand, command)
      else waiting = [...waiting, command].slice(-MAX_WAITING_COMMANDS)
      await open()
      return canTake ? 'routed' : 'queued'
    },
    presentationReady(caller) {
      // A report from a window other than the present sidebar is ignored, since it would release
      // the commands too early.
      if (caller.kind !== 'window' || caller.window !== single.current()) return
      takesCommands = true
      // Sent in the order they were asked for, then cleared, so that a second report doesn't
      // deliver them twice.
      for (const command of waiting) router.pushTo(caller.window, rightSidebarWindow.onCommand, command)
      waiting = []
    },
  })

  const stopWaiting = mainWindow.onReady((window) => {
    // Restoring happens once, not at every later ready. The listener must not be called while
    // onReady itself still runs, because stopWaiting has no value before it returns.
    stopWaiting()
    const { detached, lastOpen } = settings.read()
    if (!detached || !lastOpen) return
    open({ takesFocus: false })
      // Whoever starts the app wants to write in the main window.
      .then(() => window.focus())
      .catch((error) => log.warn('the window could not be opened again', { error: errorText(error) }))
  })

  return {
    dispose() {
      stop()
      stopWaiting()
    },
  }
}

function besideConversation(main: Rectangle | null | undefined): Rectangle {
  const { x, y, width } = main ?? { x: 0, y: 0, width: SIZE.width + 2 * INSET }
  // Places the sidebar 48 inside the right and top edges, but not left of the main window. With x
  // 100 and width 1200 it starts at 100 + 1200 - 560 - 48 = 692; with width 500 the sum is -8, so
  // 100 is used. Without a main window the assumed width of 656 gives 48.
  return { x: Math.max(x, x + width - SIZE.width - INSET), y: y + INSET, ...SIZE }
}
