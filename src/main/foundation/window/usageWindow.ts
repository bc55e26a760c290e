/*
 * Opens one window for resource usage at the request of the main window and ties it to that owner.
 * It closes when the owner closes or is found minimised, and closing it clears the timer and the
 * listener that watched the owner. Requests to open from other windows are logged and ignored.
 */
import { sidebarWindowChannels } from '@marnu/maker-shared/channels'
import type { AppWindow, Rectangle, Shell } from '../../../shell/types'
import { createLogger } from '../logger'
import type { Router } from '../router'
import type { createMainWindow } from './mainWindow'
import { createSingleWindow } from './singleWindow'

const SIZE = { width: 520, height: 560 }
/** The desktop doesn't tell when a window is minimised. */
const LOOK_MS = 1000

export interface UsageWindowOptions {
  readonly shell: Pick<Shell, 'windows' | 'lifecycle'>
  readonly router: Pick<Router, 'serve'>
  readonly mainWindow: Pick<ReturnType<typeof createMainWindow>, 'current' | 'backgroundColor'>
}

/** What the app and its agents use of the computer, in a window that belongs to the main one and leaves with it. */
export function createUsageWindow({ shell, router, mainWindow }: UsageWindowOptions) {
  const log = createLogger('usage-window')

  const single = createSingleWindow({
    build: (owner: AppWindow) =>
      shell.windows.open({
        label: 'resource-usage',
        route: '/?view=resource-usage#/resource-usage',
        bounds: centredOn(owner.bounds()),
        backgroundColor: mainWindow.backgroundColor(),
      }),
    watch(window, owner) {
      const leave = () => void window.close()
      const stopFollowing = owner.on('closed', leave)
      // Without unref the timer would keep the Node process running by itself.
      const timer = setInterval(() => owner.isMinimized() && leave(), LOOK_MS).unref()
      window.on('closed', (byUser) => {
        stopFollowing()
        clearInterval(timer)
        // Focus goes back only after the user closed it. When it leaves with a minimised owner,
        // focusing would work against the minimising.
        if (byUser && owner.isAlive() && !shell.lifecycle.isQuitting()) void owner.focus()
      })
    },
  })

  const stop = router.serve(sidebarWindowChannels.resourceUsageWindow, {
    async open(caller) {
      const owner = mainWindow.current()
      if (caller.kind !== 'window' || !owner || caller.window !== owner) {
        return log.warn('resource-usage open from non-main window ignored')
      }
      const present = single.current()
      if (present) return present.focus()
      await single.open(owner)
    },
    close: () => single.current()?.close(),
  })
  return { dispose: stop }
}

function centredOn(owner: Rectangle | null): Rectangle {
  // Half of the spare room goes to each side: an owner at 100, 50 of 1200 by 800 gives 100 + 340 =
  // 440 and 50 + 120 = 170. An owner smaller than the window has no spare room, so both share the
  // top left corner.
  const { x, y, width, height } = owner ?? { x: 0, y: 0, ...SIZE }
  return {
    x: Math.round(x + Math.max(0, width - SIZE.width) / 2),
    y: Math.round(y + Math.max(0, height - SIZE.height) / 2),
    ...SIZE,
  }
}
