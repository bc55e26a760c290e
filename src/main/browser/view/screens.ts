import type { CDPSession } from 'playwright-core'

export interface PageRoom {
  readonly width: number
  readonly height: number
  /** Points of the user's screen for each of the page's, before it is enlarged. */
  readonly density: number
  readonly zoom: number
}

/** For who looks without a window. */
export const UNSEEN_ROOM: PageRoom = { width: 1280, height: 800, density: 1, zoom: 1 }
/** Far enough apart that no window stands on two of them. */
const SCREEN_PX = 16_000

/**
 * The browser without windows has as many screens as there are densities. A page is as sharp as the screen that its window
 * stands on, and enlarged the way browsers do it: its own measures and clicks stay true.
 */
export function createScreens(browser: CDPSession) {
  const screens = new Map<number, Promise<number | undefined>>([[1, Promise.resolve(0)]])

  function screenOf(density: number): Promise<number | undefined> {
    const present = screens.get(density)
    if (present) return present
    const left = screens.size * SCREEN_PX
    const size = { left, top: 0, width: SCREEN_PX / 2, height: SCREEN_PX / 2, devicePixelRatio: density }
    const made = browser.send('Emulation.addScreen' as never, size as never).then(
      () => left,
      () => undefined, // an older browser has one screen
    )
    screens.set(density, made)
    return made
  }

  return async (devtools: CDPSession, { width, height, density, zoom }: PageRoom): Promise<void> => {
    const left = await screenOf(Math.round(density * zoom * 100) / 100)
    const factor = left === undefined ? 1 : zoom
    const size = { width: Math.round(width / factor), height: Math.round(height / factor) }
    if (left !== undefined) {
      const { windowId } = await devtools.send('Browser.getWindowForTarget')
      const bounds = { left: left + 10, top: 10, width: Math.max(size.width, 500), height: size.height + 100 }
      await devtools.send('Browser.setWindowBounds', { windowId, bounds })
    }
    await devtools.send('Emulation.setDeviceMetricsOverride', { ...size, deviceScaleFactor: 0, mobile: false })
  }
}
