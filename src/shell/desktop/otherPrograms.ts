/*
 * Finds the front window, pastes, grabs keys, serves the clipboard and opens small windows by one
 * of two routes. A native helper, where one was found at creation, answers most calls; otherwise
 * they go through a single X connection that the first such call opens and later ones share. With
 * neither, calls that need the connection reject, while copying falls back to the app's own
 * clipboard. Closing reads what was copied, hands it to that clipboard and then ends the
 * connection.
 */
import { createHash } from 'node:crypto'
import type { ManagedWindow } from '../appWindow'
import type { AroundOpening, Page } from '../browser'
import type { ShellClipboard, ShellFacts, ShellOtherPrograms, ShellPaths, SmallWindow, WindowOptions } from '../types'
import { findNativeHelpers } from './native'
import { createPrograms } from './programs'
import type { XDesktop } from './x11'

interface OtherProgramsDeps {
  readonly facts: Pick<ShellFacts, 'platform'>
  readonly paths: Pick<ShellPaths, 'resources'>
  readonly env: Readonly<Record<string, string | undefined>>
  readonly clipboard: ShellClipboard
  readonly windows: {
    openAside(options: WindowOptions, around: AroundOpening): Promise<ManagedWindow>
    processId(): number | undefined
  }
  readonly log: (text: string) => void
}

export interface OtherPrograms extends ShellOtherPrograms {
  /** What the user has copied outlives the app. */
  close(): Promise<void>
}

const versionOf = (text: string) => createHash('sha256').update(text).digest('hex').slice(0, 16)

/** Reaches other programs through the display, where it is one that lets programs see each other. */
export function createOtherPrograms(deps: OtherProgramsDeps): OtherPrograms {
  const { facts, paths, env, clipboard, windows, log } = deps
  const { platform } = facts
  const native = findNativeHelpers({ platform, resources: paths.resources, programs: createPrograms(env), log })
  // A Wayland session is left out even when DISPLAY is set as well: with WAYLAND_DISPLAY=wayland-0
  // and DISPLAY=:0 this is undefined, and desktop() throws.
  const display = facts.platform === 'linux' && !env.WAYLAND_DISPLAY ? env.DISPLAY : undefined
  let opened: Promise<XDesktop> | undefined

  async function desktop(): Promise<XDesktop> {
    if (!display) throw new Error('this desktop keeps programs from each other')
    // Loaded with the first use, since most users have none for it.
    opened ??= import('./x11').then(({ openXDesktop }) => openXDesktop(display))
    // Kept for the comparison after the wait: a failed attempt clears only itself, so the next
    // call can try again without dropping a newer attempt.
    const current = opened
    try {
      const found = await current
      if (found.isOpen()) return found
    } catch (error) {
      if (opened === current) opened = undefined
      throw error
    }
    // Thrown outside the try, so opened keeps its value: a connection that has closed is not
    // opened a second time.
    throw new Error('the display has gone')
  }

  const sharedClipboard = async () => (await desktop()).clipboard()

  /** Where a window can't do without the keyboard: the helper brings the other program back to the front. */
  async function openOrdinary(options: Pick<WindowOptions, 'label' | 'route'>): Promise<SmallWindow> {
    // Nothing has to be hidden on this route, so the page opens directly, minimized.
    const window = await windows.openAside({ ...options, minimized: true }, (open) => open())
    return {
      window,
      scale: async () => 1,
      show: () => window.focus(),
      hide: () => window.minimize(),
      moveTo() {},
      bounds: async () => window.bounds(),
    }
  }

  return {
    display,
    async onKey(keys, listener) {
      if (native) return native.onKey(keys, listener)
      // Missing support is an answer here, not an error as in desktop().
      return display ? (await desktop()).grabKey(keys, listener) : 'unsupported'
    },
    frontWindow: async () => native?.frontWindow() ?? (await desktop()).front(),
    boundsOf: async (window) => (native ? null : (await desktop()).boundsOf(window)),
    preparePaste() {
      if (native) return
      // Opens the connection ahead of the paste; a failure is swallowed here and comes up again
      // when paste calls desktop().
      const prepared = desktop().then(({ prepare }) => prepare())
      prepared.catch(() => {}) // the paste says what is wrong
    },
    paste: async (text, window) => native?.paste(text, window) ?? (await desktop()).paste(text, window),
    copy: async (text) => (display ? (await desktop()).copy(text) : clipboard.writeText(text)),
    clipboard: {
      version: async () => (display ? (await sharedClipboard()).version() : versionOf(await clipboard.readText())),
      async read() {
        if (display) return (await sharedClipboard()).read()
        const text = await clipboard.readText()
        return text ? { text } : {}
      },
      async write(content) {
        if (display) return (await sharedClipboard()).write(content)
        const text = content.text ?? content.url ?? ''
        if (text) await clipboard.writeText(text)
        // The same hash that version() computes from the text, so a caller can tell its own write
        // from a later copy.
        return versionOf(text)
      },
    },
    screens: async () => (native ? [] : (await desktop()).screens()),
    pointer: async () => (native ? { x: 0, y: 0 } : (await desktop()).pointer()),
    async openSmallWindow(options) {
      if (native) return openOrdinary(options)
      const x = await desktop()
      // Filled in by around, which is handed to openAside; the methods returned below close over
      // this variable and so act on the window found there.
      let id = 0
      const around = async (open: () => Promise<Page>) => {
        const { opened: page, window } = await x.openHidden(windows.processId, open)
        if (window === null) {
          // Nobody would know of it.
          await page.devtools.send('Target.closeTarget', { targetId: page.targetId })
          throw new Error('a small window did not appear')
        }
        id = window
        return page
      }
      const window = await windows.openAside(options, around)
      return {
        window,
        // A result that is no number, or 0, counts as scale 1.
        scale: async () => Number(await window.evaluate('devicePixelRatio')) || 1,
        show: (bounds) => x.showWindow(id, bounds),
        hide: () => x.hideWindow(id),
        moveTo: (place) => x.moveWindow(id, place),
        bounds: () => x.boundsOf(id),
      }
    },
    async close() {
      const x = await opened?.catch(() => undefined)
      if (!x?.isOpen()) return
      const { png, text } = (await x.copied().catch(() => null)) ?? {}
      // A picture wins over text when both were copied; empty text is still handed over, since
      // only undefined means there was none.
      const keep = png ? clipboard.writePng(png) : text !== undefined && clipboard.writeText(text)
      await Promise.resolve(keep).catch((error: Error) => log(`what was copied ends with the app: ${error.message}`))
      x.close()
    },
  }
}
