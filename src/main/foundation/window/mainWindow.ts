import path from 'node:path'
import type { AppShortcutId } from '@marnu/maker-shared/appShortcuts'
import { BRAND_NAME } from '@marnu/maker-shared/brandIdentity'
import { type PushChannel, windowChannels } from '@marnu/maker-shared/channels'
import type { AppWindow, MenuItem, Shell } from '../../../shell/types'
import { errorText } from '../errorCode'
import type { HostTexts } from '../hostTexts'
import { Listeners } from '../listeners'
import { createLogger } from '../logger'
import type { Router } from '../router'
import { createStops } from '../stops'
import type { Logger } from '../types'
import { createCloseBehavior, type WindowBehaviorStore } from './closeBehavior'
import { installWindowFullscreenStateBroadcast, registerFullscreenRequests } from './fullscreen'
import type { Quit } from './quit'
import { createSingleWindow } from './singleWindow'
import { createTrayController } from './tray'
import { createWindowPlace, START_ROUTE } from './windowPlace'
import type { WindowTheme } from './windowTheme'

/** Writing the place doesn't hold up the view that opens. */
const PLACE_DELAY_MS = 300

export interface MainWindowOptions {
  readonly shell: Shell
  readonly router: Router
  readonly texts: HostTexts
  readonly settings: WindowBehaviorStore
  readonly quit: Pick<Quit, 'quitFromTray'>
  readonly theme: Pick<WindowTheme, 'backgroundColor'>
  readonly log?: Logger
}

/**
 * The one main window. The shell can't keep a window whose close button was pressed, so "closed" stands for the wish to
 * close: whoever wants the app to keep running gets the window built anew, minimised, where it was.
 */
export function createMainWindow(options: MainWindowOptions) {
  const { shell, router, texts, theme, log = createLogger('main-window') } = options
  const { windows, lifecycle } = shell
  const place = createWindowPlace(shell.paths.userData, log)
  const readyListeners = new Listeners<[AppWindow]>('ready window', log)
  const focusListeners = new Listeners<[AppWindow]>('focused window', log)

  let isPageReady = false
  let waiting: ((window: AppWindow) => void)[] = []

  const tray = createTrayController({
    createTray: () =>
      shell.tray.create({
        iconPath: path.join(shell.paths.resources, 'icon.png'),
        toolTip: BRAND_NAME,
        onClick: () => void bringForward(),
      }),
    buildMenu: buildTrayMenu,
    onError: (error) => log.error('tray icon failed', { error: errorText(error) }),
  })

  const closeBehavior = createCloseBehavior({
    ...options,
    t: texts.t,
    log,
    keepRunning: () => void keepRunning(),
    bringForward: () => void bringForward(),
    quitUnlessBusy: options.quit.quitFromTray,
    mainWindow: () => single.current(),
  })

  const single = createSingleWindow({
    build(minimized: boolean) {
      const { bounds, fullscreen, route } = place.read()
      return windows.open({
        label: 'main',
        route,
        minimized,
        fullscreen: fullscreen && !minimized,
        backgroundColor: theme.backgroundColor(),
        ...(bounds ? { bounds } : {}),
      })
    },
    watch(window) {
      closeBehavior.mainWindowOpened()
      watchMainWindow(window)
    },
  })

  function watchMainWindow(window: AppWindow): void {
    let wasReady = false
    let isStuck = false
    let soon: NodeJS.Timeout | undefined
    // What has hung the window must not hang the next start as well.
    const remember = () => place.remember(window, isStuck ? START_ROUTE : window.route())
    window.on('ready', () => {
      isPageReady = true
      const pushes = waiting
      waiting = []
      for (const push of pushes) push(window)
      if (!wasReady) readyListeners.call(window)
      wasReady = true
    })
    window.on('crashed', () => {
      isPageReady = false
      isStuck = false
    })
    window.on('unresponsive', () => {
      isStuck = true
      remember()
    })
    window.on('responsive', () => {
      isStuck = false
      remember()
    })
    window.on('navigated', () => {
      clearTimeout(soon)
      soon = setTimeout(remember, PLACE_DELAY_MS)
    })
    window.on('blur', remember)
    window.on('fullscreen', remember)
    window.on('closed', (byUser) => {
      clearTimeout(soon)
      remember()
      isPageReady = false
      if (byUser && !lifecycle.isQuitting()) closeBehavior.mainWindowClosed()
    })
  }

  /** Every window of the app, the main one among them. */
  function watchWindow(window: AppWindow): void {
    installWindowFullscreenStateBroadcast(router, window)
    window.on('focus', () => focusListeners.call(window))
    window.on('closed', () => {
      if (!lifecycle.isQuitting()) closeBehavior.otherWindowClosed()
    })
  }

  /** Opens the window where it last was, unless it is there. */
  const open = ({ minimized = false }: { readonly minimized?: boolean } = {}): Promise<AppWindow> =>
    single.open(minimized)

  async function keepRunning(): Promise<void> {
    void tray.ensure()
    try {
      const window = await open({ minimized: true })
      if (!window.isMinimized()) await window.minimize()
    } catch (error) {
      log.error('the main window could not be built anew', { error: errorText(error) })
      // Without any window nobody could reach the app any more.
      if (!windows.all().length) lifecycle.quit()
    }
  }

  async function bringForward(): Promise<void> {
    try {
      const window = await open()
      await window.focus()
    } catch (error) {
      log.error('the main window could not be shown', { error: errorText(error) })
    }
  }

  /** Tells the window's page something, which it gets once it has loaded. */
  async function tell<P>(channel: PushChannel<P>, payload: P, { activateWindow = true } = {}): Promise<void> {
    if (activateWindow) await bringForward()
    const current = single.current()
    if (!current) return
    const push = (window: AppWindow) => router.pushTo(window, channel, payload)
    if (isPageReady) push(current)
    else waiting.push(push)
  }

  const dispatchMenuCommand = (command: AppShortcutId, options?: { readonly activateWindow?: boolean }) =>
    tell(windowChannels.appMenu.onCommand, command, options)

  function buildTrayMenu(): MenuItem[] {
    return [
      { label: texts.t('tray.show'), onClick: () => void bringForward() },
      { label: texts.t('tray.newTask'), onClick: () => void dispatchMenuCommand('new-maker') },
      { label: texts.t('tray.settings'), onClick: () => void dispatchMenuCommand('open-settings') },
      { type: 'separator' },
      { label: texts.t('tray.quit'), onClick: () => void options.quit.quitFromTray() },
    ]
  }

  for (const window of windows.all()) watchWindow(window)
  const stops = createStops(log)
  stops.add(
    windows.on('opened', watchWindow),
    lifecycle.onSecondInstance(() => void bringForward()),
    lifecycle.onBeforeQuit(() => {
      closeBehavior.endQuestion()
      tray.dispose()
    }),
    texts.onLocaleChange(tray.refreshMenu),
    registerFullscreenRequests(router),
    closeBehavior.dispose,
    tray.dispose,
  )

  return {
    open,
    bringForward,
    current: single.current,
    tell,
    dispatchMenuCommand,
    /** What a new window shows until its page has drawn itself. */
    backgroundColor: theme.backgroundColor,
    /** True when a tray icon stands there afterwards. */
    ensureTray: tray.ensure,
    /** Each time that the window was built and its page shows itself. */
    onReady: (listener: (window: AppWindow) => void) => readyListeners.add(listener),
    /** Whenever any window of the app gets the focus. */
    onAppFocus: (listener: (window: AppWindow) => void) => focusListeners.add(listener),
    dispose: stops.dispose,
  }
}
