import type { MenuItem, Tray } from '../../../shell/types'

export interface TrayControllerOptions {
  /** Null where the desktop has no place for an icon. */
  readonly createTray: () => Promise<Tray | null>
  readonly buildMenu: () => readonly MenuItem[]
  readonly onError: (error: unknown) => void
}

/** The one tray icon. The app lives without it where there is none. */
export function createTrayController({ createTray, buildMenu, onError }: TrayControllerOptions) {
  let tray: Tray | null = null
  let creating: Promise<boolean> | undefined
  let isDisposed = false

  function attempt(step: () => void): boolean {
    try {
      step()
      return true
    } catch (error) {
      onError(error)
      return false
    }
  }

  async function create(): Promise<boolean> {
    let made: Tray | null = null
    try {
      made = await createTray()
    } catch (error) {
      onError(error)
    }
    if (!made) return false
    const fresh = made
    if (!isDisposed && attempt(() => fresh.setMenu(buildMenu()))) {
      tray = fresh
      return true
    }
    attempt(() => fresh.destroy())
    return false
  }

  return {
    /** True when a live icon stands there afterwards. */
    async ensure(): Promise<boolean> {
      if (isDisposed) return false
      if (tray?.isAlive()) return true
      creating ??= create().finally(() => {
        creating = undefined
      })
      return creating
    },
    refreshMenu(): void {
      const live = tray
      if (live?.isAlive()) attempt(() => live.setMenu(buildMenu()))
    },
    dispose(): void {
      isDisposed = true
      const old = tray
      tray = null
      if (old?.isAlive()) attempt(() => old.destroy())
    },
  }
}
