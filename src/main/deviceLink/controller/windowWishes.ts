/*
 * Keeps a list of wishes for each window, so that what a page has asked for is given back when the
 * page ends. Adding only notes them; release is called on removal, and when the window crashes,
 * loads or closes.
 */
import type { AppWindow } from '../../../shell/types'

interface Wish {
  readonly deviceId: string
  readonly topic: string
}

/** What the page of each window wants to hear of, as often as it has said so. It ends with the page. */
export function createWindowWishes(release: (deviceId: string, topics: readonly string[]) => void) {
  const byWindow = new Map<AppWindow, Wish[]>()

  function wishesOf(window: AppWindow): Wish[] {
    const present = byWindow.get(window)
    if (present) return present
    const own: Wish[] = []
    // Emptying the list in place lets the next page go on with it, and a close after a crash
    // releases nothing twice.
    const releaseAll = () => {
      for (const { deviceId, topic } of own.splice(0)) release(deviceId, [topic])
    }
    window.on('crashed', releaseAll)
    window.on('loading', releaseAll)
    window.on('closed', () => {
      releaseAll()
      byWindow.delete(window)
    })
    byWindow.set(window, own)
    return own
  }

  return {
    add(window: AppWindow, deviceId: string, topics: readonly string[]): void {
      wishesOf(window).push(...topics.map((topic) => ({ deviceId, topic })))
    },
    /** One of each. */
    remove(window: AppWindow, deviceId: string, topics: readonly string[]): void {
      const own = wishesOf(window)
      // Takes out one entry for each topic named: one that is held once but named twice is
      // released once.
      const removed = topics.filter((topic) => {
        const place = own.findIndex((wish) => wish.deviceId === deviceId && wish.topic === topic)
        return place >= 0 && own.splice(place, 1)
      })
      if (removed.length) release(deviceId, removed)
    },
  }
}
