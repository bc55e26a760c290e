/*
 * Opens sessions in windows labelled 'secondary' and closes them together. Two requests lead to
 * one shared open step: the first goes there directly, the second only when the drop point lies
 * outside the app's windows, and its boolean answer tells whether it did. Ids and places arrive as
 * unknown values and are checked before a window is looked for or built. A session already shown
 * in a secondary window gets that window focused.
 */
import { type ScreenPlace, sessionChannels } from '@marnu/maker-shared/channels'
import type { AppWindow, Rectangle, Shell } from '../../../shell/types'
import { requireInteger, requireObject, requireString } from '../arguments'
import type { Router } from '../router'
import { isOutsideAppWindows, resolveWindowBoundsNearPoint } from './sessionDrag'

const SIZE = { width: 900, height: 760 }

export interface SessionWindowsOptions {
  readonly shell: Pick<Shell, 'windows'>
  readonly router: Router
  readonly backgroundColor: () => string
}

/** Windows of their own for sessions that the user wants to see beside the main window. */
export function registerSessionWindows({ shell: { windows }, router, backgroundColor }: SessionWindowsOptions) {
  const { openSessionInNewWindow, openSessionInNewWindowIfDroppedOutside } = sessionChannels.maker

  async function open(sessionId: string, { workArea, ...point }: ScreenPlace): Promise<void> {
    // The label matters: a main window that shows the same session doesn't count, so the session
    // still gets a window of its own.
    const present = windows.all().find((window) => window.label === 'secondary' && showsSession(window, sessionId))
    if (present) return present.focus()
    const query = new URLSearchParams({ secondaryWindow: '1', bootSession: sessionId })
    await windows.open({
      label: 'secondary',
      route: `/?${query}#/cc-agent/boot`,
      bounds: resolveWindowBoundsNearPoint(point, SIZE, workArea),
      backgroundColor: backgroundColor(),
    })
  }

  return router.serve(
    { openSessionInNewWindow, openSessionInNewWindowIfDroppedOutside },
    {
      openSessionInNewWindow: (_caller, id, place) => open(parseId(id), parsePlace(place)),
      async openSessionInNewWindowIfDroppedOutside(_caller, id, wanted) {
        const place = parsePlace(wanted)
        if (!isOutsideAppWindows(place, windows.all())) return false
        // Reached only for a drop outside, so true comes after the window was opened or focused; a
        // failing open rejects instead.
        await open(parseId(id), place)
        return true
      },
    },
  )
}

/** Their sessions belong to the owner who leaves. A page that was led elsewhere can't close its window by itself. */
export function closeSessionWindows(windows: Pick<Shell['windows'], 'all'>): void {
  for (const window of windows.all()) if (window.label === 'secondary') void window.close()
}

/** A window goes wherever its user does; until its page has read it, its address still names the session it begins with. */
export function showsSession(window: AppWindow, sessionId: string): boolean {
  const { hash, searchParams } = new URL(window.route(), 'http://window')
  if (hash === '#/cc-agent/boot') return searchParams.get('bootSession') === sessionId
  // A query inside the hash is cut off first: for the session 'a b', '#/cc-agent/a%20b?x=1'
  // matches.
  return hash.split('?')[0] === `#/cc-agent/${encodeURIComponent(sessionId)}`
}

const parseId = (value: unknown) => requireString(value, 'sessionId', { maxLength: 128 })

function parsePlace(value: unknown): ScreenPlace {
  const { x, y, workArea } = requireObject(value, 'place')
  return { ...parsePoint({ x, y }, 'place'), workArea: parseArea(workArea) }
}

function parseArea(value: unknown): Rectangle {
  const { width, height, ...point } = requireObject(value, 'workArea')
  return {
    ...parsePoint(point, 'workArea'),
    width: requireInteger(width, 'workArea.width', { min: 1 }),
    height: requireInteger(height, 'workArea.height', { min: 1 }),
  }
}

/**
 * No minimum is given, since screens left of or above the primary one have negative coordinates.
 * Other keys are dropped.
 */
const parsePoint = ({ x, y }: Record<string, unknown>, name: string) => ({
  x: requireInteger(x, `${name}.x`),
  y: requireInteger(y, `${name}.y`),
})
