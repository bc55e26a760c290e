/*
 * Opens, follows and closes the windows of single panels, and keeps in a settings file whether a
 * panel belongs in a window, whether it comes back and where it stood. `openPanel` lets
 * simultaneous calls share one `build`, and a window enters `open` only once its page has reported
 * `ready`. Because a plug-in can go, or disposal begin, during a wait, `mayHaveWindow` is asked
 * again afterwards. Closing a window by hand clears `lastOpen` but leaves `detached`; `attach`
 * clears both.
 */
import path from 'node:path'
import { isGhostKey } from '@marnu/maker-shared/ghosts/identity'
import { GHOST_PANEL_WINDOW_PATH } from '@marnu/maker-shared/ghosts/pages'
import { isRecord } from '@marnu/maker-shared/records'
import type { AppWindow, Rectangle, Shell } from '../../../shell/types'
import { errorText } from '../../foundation/errorCode'
import { createOverrideSettingsFile } from '../../foundation/overrideSettings'
import type { Logger } from '../../foundation/types'
import { parseBounds } from '../../foundation/windowBounds'
import type { InstalledGhost, InstalledGhosts } from '../types'
import { MAX_ATTEMPTS, OPEN_LIMIT_MS } from './limits'

const SIZE = { width: 480, height: 640 }
const INSET = 64

interface PanelWindowSettings {
  /** The panel's place is a window, whether it is open or not. */
  readonly detached: boolean
  /** It comes back with the next start. */
  readonly lastOpen: boolean
  /**
   * Written when the window closes. With null, the place is worked out from the first window of
   * the shell.
   */
  readonly bounds: Rectangle | null
}

export interface PanelWindowsOptions {
  readonly shell: Pick<Shell, 'windows' | 'lifecycle'>
  readonly installed: Pick<InstalledGhosts, 'find'>
  readonly ownerDir: string
  readonly backgroundColor: () => string
  readonly onChanged: () => void
  readonly log: Logger
  readonly openLimitMs?: number
}

/** Only what stands beside the conversation can stand in a window: tabs belong to their session. */
export const hasPane = ({ enabled, manifest }: InstalledGhost): boolean =>
  enabled && manifest.panel !== undefined && manifest.panel.position !== 'tab'

/** Panels in windows of their own, one for each plug-in. */
export function createPanelWindows(options: PanelWindowsOptions) {
  const { shell, installed, ownerDir, backgroundColor, onChanged, log, openLimitMs = OPEN_LIMIT_MS } = options
  const settings = createOverrideSettingsFile<{ readonly windows: Readonly<Record<string, PanelWindowSettings>> }>({
    filePath: () => path.join(ownerDir, 'ghost-panel-windows.json'),
    defaults: { windows: {} },
    normalize: (value) => ({ windows: parseWindows(isRecord(value) ? value.windows : undefined) }),
    log,
    label: 'windows of plug-ins',
    logLoadedValue: false,
  })
  // Only windows whose page has shown itself; one still on trial in `build` isn't here.
  const open = new Map<string, AppWindow>()
  // Builds under way, so that a second click joins the first instead of opening another window.
  const opening = new Map<string, Promise<void>>()
  let isEnding = false
  // False for every key once `dispose` has begun, which also stops the attempts in `build`.
  const mayHaveWindow = (key: string) => {
    const ghost = installed.find(key)
    return !isEnding && ghost !== undefined && hasPane(ghost)
  }

  function patchEntry(key: string, change: Partial<PanelWindowSettings> | null): void {
    // The change is laid over the stored entry, and that over the defaults: `{ lastOpen: false }`
    // on a detached panel keeps its `detached` and `bounds`. Null removes the entry.
    const { [key]: before, ...others } = settings.read().windows
    const fresh = { detached: false, lastOpen: false, bounds: null }
    try {
      settings.write('windows', change ? { ...others, [key]: { ...fresh, ...before, ...change } } : others)
    } catch (error) {
      // A failed write costs only the memory of the place, so the window itself carries on.
      log.warn('the place of a panel could not be kept', { ghost: key, error: errorText(error) })
    }
  }

  async function build(key: string): Promise<void> {
    // With the default limit, three attempts wait at most 45 seconds in all for a page.
    for (let attempt = 1; attempt <= MAX_ATTEMPTS && mayHaveWindow(key); attempt++) {
      const window = await shell.windows.open({
        label: 'ghost-panel',
        route: `/?ghostPanelWindow=${encodeURIComponent(key)}#${GHOST_PANEL_WINDOW_PATH}`,
        bounds: settings.read().windows[key]?.bounds ?? besideOthers(shell.windows.all()[0]?.bounds()),
        backgroundColor: backgroundColor(),
      })
      if (await showsItself(window, openLimitMs)) {
        follow(key, window)
        return
      }
      // It was closed before its page showed itself. That is neither retried nor an error;
      // `openPanel` then finds nothing in `open` and stops.
      if (!window.isAlive()) return
      log.warn('the window of a panel stays empty and is replaced', { ghost: key, attempt })
      // `follow` hasn't seen this window, so its closing changes no settings and tells nobody.
      await window.close()
    }
    if (mayHaveWindow(key)) throw new Error('the window of the panel stays empty')
  }

  function follow(key: string, window: AppWindow): void {
    open.set(key, window)
    window.on('closed', () => {
      // A late `closed` of an earlier window must not take out the one that now stands under the
      // key.
      if (open.get(key) !== window) return
      open.delete(key)
      // The next start opens what was open at the end.
      const isLeaving = isEnding || shell.lifecycle.isQuitting()
      // A removed plug-in is skipped, as the patch would bring back the entry that `reconcile` has
      // deleted. On leaving, `lastOpen` stays true and only the bounds are written.
      if (installed.find(key)) patchEntry(key, { bounds: window.bounds(), ...(!isLeaving && { lastOpen: false }) })
      if (!isLeaving) onChanged()
    })
    // It was removed while its window opened.
    if (!mayHaveWindow(key)) void window.close()
  }

  async function openPanel(key: string): Promise<void> {
    const present = open.get(key)
    if (present?.isAlive()) return present.focus()
    // `finally` clears the entry after a failure too, so the next click starts a fresh build.
    const building = opening.get(key) ?? build(key).finally(() => opening.delete(key))
    opening.set(key, building)
    await building
    // The window may have been closed, or the plug-in lost, during the build; then nothing is
    // recorded.
    if (!open.has(key) || !mayHaveWindow(key)) return
    patchEntry(key, { detached: true, lastOpen: true })
    onChanged()
  }

  return {
    open: openPanel,
    isDetached: (key: string) => settings.read().windows[key]?.detached === true,
    /** The panel goes back to the main window. */
    async attach(key: string): Promise<void> {
      // Written before the close, because the `closed` handler calls `onChanged`, and the list
      // must no longer say that the panel is in a window.
      patchEntry(key, { detached: false, lastOpen: false })
      await open.get(key)?.close()
      onChanged()
    },
    /** What was open at the end of the last stay. Nobody asked for it just now, so the focus stays where it is. */
    async reopen(): Promise<void> {
      const before = shell.windows.focused()
      const wanted = Object.entries(settings.read().windows).filter(
        ([key, { lastOpen }]) => lastOpen && mayHaveWindow(key),
      )
      if (!wanted.length) return
      // One after another, and a failure is only logged, so one broken panel doesn't keep the
      // others from returning.
      for (const [key] of wanted) {
        await openPanel(key).catch((error) =>
          log.warn('a panel did not come back', { ghost: key, error: errorText(error) }),
        )
      }
      await before?.focus()
    },
    /** Whoever was removed, switched off or has no such panel any more has no window either. */
    reconcile(): void {
      // The set is a copy, so entries can be deleted during the loop. Stored keys count as well,
      // since a panel can be detached with no window open.
      for (const key of new Set([...open.keys(), ...Object.keys(settings.read().windows)])) {
        if (mayHaveWindow(key)) continue
        const { detached, lastOpen } = settings.read().windows[key] ?? {}
        // A removed plug-in loses its entry with the bounds; one that is only switched off keeps
        // the bounds for later.
        if (!installed.find(key)) patchEntry(key, null)
        else if (detached || lastOpen) patchEntry(key, { detached: false, lastOpen: false })
        void open.get(key)?.close()
      }
    },
    async dispose(): Promise<void> {
      // Set before the closing, so that the `closed` handlers keep `lastOpen`. A window still in
      // `build` isn't awaited here; `build` or `follow` closes it when its wait ends.
      isEnding = true
      await Promise.all([...open.values()].map((window) => window.close()))
    },
  }
}

/** False when its page says nothing in time, or the window is gone before. */
function showsItself(window: AppWindow, limitMs: number): Promise<boolean> {
  return new Promise((resolve) => {
    // `unref` keeps this timer from holding the process open. The first outcome counts, and later
    // calls of `resolve` have no effect.
    const timer = setTimeout(() => resolve(false), limitMs).unref()
    const end = (isThere: boolean) => {
      clearTimeout(timer)
      resolve(isThere)
    }
    window.on('ready', () => end(true))
    window.on('closed', () => end(false))
  })
}

function parseWindows(value: unknown): Readonly<Record<string, PanelWindowSettings>> {
  const entries = Object.entries(isRecord(value) ? value : {}).filter(([key]) => isGhostKey(key))
  return Object.fromEntries(
    entries.map(([key, entry]) => {
      // Only a real `true` counts: 1 or "true" in the file reads as false.
      const { detached, lastOpen, bounds } = isRecord(entry) ? entry : {}
      return [key, { detached: detached === true, lastOpen: lastOpen === true, bounds: parseBounds(bounds) }]
    }),
  )
}

function besideOthers(main: Rectangle | null | undefined): Rectangle {
  // With a main window at x 100, y 50 and 1200 wide, x is 100 + 1200 - 480 - 64 = 756 and y is
  // 114. In one only 500 wide the sum would lie left of its edge, so its own x is taken. Without
  // one, both are 64.
  const { x, y, width } = main ?? { x: 0, y: 0, width: SIZE.width + 2 * INSET }
  return { x: Math.max(x, x + width - SIZE.width - INSET), y: y + INSET, ...SIZE }
}
