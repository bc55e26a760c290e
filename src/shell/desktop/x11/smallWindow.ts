import x11, { type XRes, type XShape } from 'x11'
import type { Rectangle } from '../../types'
import { ask, wait, type XServer } from './server'

const FOUND_LIMIT_MS = 10_000
const LOOK_MS = 5
const SETTLE_MS = 50
const RADIUS = 10
const UNMAPPED = 0

/**
 * Finds the window that a program opens meanwhile, and takes it off the screen. Beside each of its new windows stands at once
 * what keeps it from ever getting the keyboard: when it is shown, that would be too late.
 */
export async function openHidden<T>(
  server: XServer,
  programId: () => number | undefined,
  open: () => Promise<T>,
): Promise<{ readonly opened: T; readonly window: number | null }> {
  const { x, root } = server
  const [res, shape] = await Promise.all([
    ask<XRes>((done) => x.require('res', done)),
    ask<XShape>((done) => x.require('shape', done)),
  ])
  const found = new Set<number>()

  async function prepare(window: number): Promise<void> {
    const wanted = [{ client: window, mask: res.ClientIdMask.LocalClientPID }]
    const [owner] = await ask<readonly { value: readonly number[] }[]>((done) => res.QueryClientIds(wanted, done))
    if (owner?.value[0] !== programId()) return
    found.add(window)
    await keepFromKeyboard(server, window)
    // Nobody sees it before it is where it belongs.
    shape.Rectangles(shape.Op.Set, shape.Kind.Bounding, window, 0, 0, [])
  }

  const isShown = async (window: number) => {
    const state = await ask<{ mapState: number }>((done) => x.GetWindowAttributes(window, done)).catch(() => null) // gone
    return state !== null && state.mapState !== UNMAPPED
  }

  const stop = server.on(({ name, wid, overrideRedirect }) => {
    if (name === 'CreateNotify' && !overrideRedirect) prepare(wid).catch(() => {}) // it is gone
  })
  x.ChangeWindowAttributes(root, { eventMask: x11.eventMask.SubstructureNotify })
  try {
    const opened = await open()
    for (let waited = 0; waited < FOUND_LIMIT_MS; waited += LOOK_MS) {
      for (const window of found) {
        if (!(await isShown(window))) continue
        await hideWindow(server, window)
        return { opened, window }
      }
      await wait(LOOK_MS)
    }
    return { opened, window: null }
  } finally {
    stop()
    x.ChangeWindowAttributes(root, { eventMask: 0 })
  }
}

async function keepFromKeyboard(server: XServer, window: number): Promise<void> {
  const closing = await server.atom('WM_DELETE_WINDOW')
  await Promise.all([
    // The first number says that only the second counts: it takes no input.
    server.write(window, 'WM_HINTS', 'WM_HINTS', [1, 0, 0, 0, 0, 0, 0, 0, 0]),
    server.write(window, 'WM_PROTOCOLS', 'ATOM', [closing]),
    server.write(window, '_NET_WM_USER_TIME', 'CARDINAL', [0]),
    // Nor does it get a frame.
    server.write(window, '_MOTIF_WM_HINTS', '_MOTIF_WM_HINTS', [2, 0, 0, 0, 0]),
  ])
}

/** Takes it off the screen. Its page lives on. */
export async function hideWindow(server: XServer, window: number): Promise<void> {
  const { x, root } = server
  const { SubstructureNotify } = x11.eventMask
  await ask<void>((done) => x.UnmapWindow(window, done)).catch(() => {}) // it is gone
  // Whoever arranges the windows wants to hear it twice.
  const notice = { name: 'UnmapNotify', event: root, wid: window, fromConfigure: false }
  x.SendEvent(root, 0, SubstructureNotify | (SubstructureNotify << 1), notice)
}

/** Shows it above all others, on every desktop, and in no list of windows. */
export async function showWindow(server: XServer, window: number, { x: left, y: top, width, height }: Rectangle) {
  const { x } = server
  const shape = await ask<XShape>((done) => x.require('shape', done))
  const states = ['ABOVE', 'STICKY', 'SKIP_TASKBAR', 'SKIP_PAGER'].map((name) => server.atom(`_NET_WM_STATE_${name}`))
  await Promise.all([
    server.write(window, '_NET_WM_STATE', 'ATOM', await Promise.all(states)),
    server.write(window, '_NET_WM_DESKTOP', 'CARDINAL', [0xffffffff]),
    // The browser has written its own wishes since.
    keepFromKeyboard(server, window),
    // The user's own place and size, as far as whoever arranges the windows is concerned.
    server.write(window, 'WM_NORMAL_HINTS', 'WM_SIZE_HINTS', [3, left, top, width, height, ...Array(13).fill(0)]),
  ])
  const settle = () => {
    x.ConfigureWindow(window, { x: left, y: top, width, height })
    shape.Rectangles(shape.Op.Set, shape.Kind.Bounding, window, 0, 0, roundedRows(width, height))
  }
  settle()
  await ask<void>((done) => x.MapWindow(window, done))
  // The browser gives it another shape with each new size.
  await wait(SETTLE_MS)
  settle()
}

/** The middle as one rectangle, and a row for each pixel of the round corners. */
function roundedRows(width: number, height: number): readonly (readonly [number, number, number, number])[] {
  const rows = Array.from({ length: RADIUS }, (_, row) => {
    const inset = Math.round(RADIUS - Math.sqrt(RADIUS ** 2 - (RADIUS - row - 0.5) ** 2))
    return { row, inset }
  })
  return [
    [0, RADIUS, width, height - 2 * RADIUS],
    ...rows.flatMap(({ row, inset }) => [
      [inset, row, width - 2 * inset, 1] as const,
      [inset, height - 1 - row, width - 2 * inset, 1] as const,
    ]),
  ]
}
