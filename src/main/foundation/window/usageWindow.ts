import { sidebarWindowChannels } from '@marnu/maker-shared/channels'
import type { AppWindow, Rectangle, Shell } from '../../../shell/types'
import { createLogger } from '../logger'
import type { Router } from '../router'
import type { createMainWindow } from './mainWindow'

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
  let current: AppWindow | undefined
  let opening: Promise<AppWindow> | undefined

  async function build(owner: AppWindow): Promise<AppWindow> {
    const window = await shell.windows.open({
      label: 'resource-usage',
      route: '/?view=resource-usage#/resource-usage',
      bounds: centredOn(owner.bounds()),
      backgroundColor: mainWindow.backgroundColor(),
    })
    current = window
    const leave = () => void window.close()
    const stopFollowing = owner.on('closed', leave)
    const timer = setInterval(() => owner.isMinimized() && leave(), LOOK_MS).unref()
    window.on('closed', (byUser) => {
      current = undefined
      stopFollowing()
      clearInterval(timer)
      if (byUser && owner.isAlive() && !shell.lifecycle.isQuitting()) void owner.focus()
    })
    return window
  }

  const stop = router.serve(sidebarWindowChannels.resourceUsageWindow, {
    async open(caller) {
      const owner = mainWindow.current()
      if (caller.kind !== 'window' || !owner || caller.window !== owner) {
        return log.warn('resource-usage open from non-main window ignored')
      }
      if (current) return current.focus()
      opening ??= build(owner).finally(() => {
        opening = undefined
      })
      await opening
    },
    close: () => current?.close(),
  })
  return { dispose: stop }
}

function centredOn(owner: Rectangle | null): Rectangle {
  const { x, y, width, height } = owner ?? { x: 0, y: 0, ...SIZE }
  return {
    x: Math.round(x + Math.max(0, width - SIZE.width) / 2),
    y: Math.round(y + Math.max(0, height - SIZE.height) / 2),
    ...SIZE,
  }
}
