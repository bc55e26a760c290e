import path from 'node:path'
import { SIGN_IN_PATH } from '@marnu/maker-shared/pagePaths'
import type { AppWindow, Rectangle } from '../../../shell/types'
import { errorText } from '../errorCode'
import { createOverrideSettingsFile } from '../overrideSettings'
import type { Logger } from '../types'
import { parseBounds } from '../windowBounds'

export const START_ROUTE = '/'
const MAX_ROUTE_LENGTH = 2048

/** Where a window stood and what it showed, to build it anew there. */
export interface WindowPlace {
  readonly bounds: Rectangle | null
  readonly fullscreen: boolean
  readonly route: string
}

/** Keeps the place of the main window over restarts. */
export function createWindowPlace(userDataDir: string, log: Logger) {
  const file = createOverrideSettingsFile<WindowPlace>({
    filePath: () => path.join(userDataDir, 'main-window.json'),
    defaults: { bounds: null, fullscreen: false, route: START_ROUTE },
    normalize: normalizePlace,
    log,
    label: 'main window',
    maxBytes: 16 * 1024,
    logLoadedValue: false,
  })
  return {
    read: file.read,
    remember(window: AppWindow, route: string): void {
      const before = file.read()
      const place = normalizePlace({
        bounds: window.bounds() ?? before.bounds,
        // A closed window has no shape any more; the last one it told holds.
        fullscreen: window.isAlive() ? window.isFullscreen() : before.fullscreen,
        // Nobody wants to begin there: it keeps its place for whoever comes back from it.
        route: isSignIn(route) ? before.route : route,
      })
      if (JSON.stringify(place) === JSON.stringify(before)) return
      try {
        file.writePatch(place)
      } catch (error) {
        log.warn('the place of the main window could not be kept', { error: errorText(error) })
      }
    },
  }
}

const isSignIn = (route: string) => route.endsWith(`#${SIGN_IN_PATH}`)

function normalizePlace(value: unknown): WindowPlace {
  const { bounds, fullscreen, route } = (value ?? {}) as Record<string, unknown>
  const isRoute = typeof route === 'string' && /^\/(?!\/)/.test(route) && route.length <= MAX_ROUTE_LENGTH
  return {
    bounds: parseBounds(bounds),
    fullscreen: fullscreen === true,
    route: isRoute && !isSignIn(route) ? route : START_ROUTE,
  }
}
