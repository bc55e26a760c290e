import type { ShellAppearance } from '../types'
import type { Buses } from './buses'
import { variantValue } from './busValues'
import type { Bus } from './dbus'
import type { DesktopDeps } from './types'

const settings = {
  destination: 'org.freedesktop.portal.Desktop',
  path: '/org/freedesktop/portal/desktop',
  interface: 'org.freedesktop.portal.Settings',
}
const NAMESPACE = 'org.freedesktop.appearance'
const KEY = 'color-scheme'

export interface Appearance extends ShellAppearance {
  /** Settles once the desktop has told its wish, or has not within the limit of a call. */
  readonly asked: Promise<void>
  dispose(): void
}

/** Dark or light as the desktop wishes, else as the pages see it. */
export function createAppearance(deps: DesktopDeps, buses: Buses): Appearance {
  const listeners = new Set<(dark: boolean) => void>()
  let wish: boolean | null = null
  let told: boolean | null = null

  const isDark = () => wish ?? deps.pageAppearance.isDark()
  const update = () => {
    const dark = isDark()
    if (dark === null || dark === told) return
    told = dark
    for (const listener of [...listeners]) listener(dark)
  }
  const stopPage = deps.pageAppearance.onDarkChange(update)

  async function ask(): Promise<void> {
    const bus = await buses.session()
    if (!bus) return
    bus.listen({ ...settingsSignal, member: 'SettingChanged' }, ([namespace, key, value]) => {
      if (namespace !== NAMESPACE || key !== KEY) return
      wish = darkOf(variantValue(value))
      update()
    })
    wish = darkOf(await readScheme(bus))
  }

  const asked = ask().then(update)
  return {
    isDark,
    asked,
    onDarkChange(listener) {
      listeners.add(listener)
      return () => listeners.delete(listener)
    },
    dispose() {
      stopPage()
      listeners.clear()
    },
  }
}

const settingsSignal = { sender: settings.destination, path: settings.path, interface: settings.interface }

async function readScheme(bus: Bus): Promise<unknown> {
  // "Read" is the older name; it wraps the value once more.
  for (const member of ['ReadOne', 'Read']) {
    try {
      const [value] = await bus.call({ ...settings, member, signature: 'ss', body: [NAMESPACE, KEY] })
      return variantValue(value)
    } catch {
      // This desktop has no such setting; the pages tell.
    }
  }
  return undefined
}

/** 1 asks for dark and 2 for light; anything else is no wish. */
function darkOf(scheme: unknown): boolean | null {
  return scheme === 1 ? true : scheme === 2 ? false : null
}
