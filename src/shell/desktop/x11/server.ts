/*
 * Opens one connection to an X display and turns the library's callbacks into promises. The other
 * modules share the object it returns: they send requests through x, often wrapped in ask, and
 * hear events through on. Names become atoms first, and these are remembered for the life of the
 * connection. A window that is gone gives null or an empty list when it is read, but a rejection
 * when it is written to.
 */
import x11, { type XClient, type XEvent, type XProperty } from 'x11'
import type { Rectangle, Unsubscribe } from '../../types'

type Answer<T> = (error: Error | null | undefined, answer: T) => boolean

/** A request to the server. It fails for windows that are gone. */
export const ask = <T>(request: (done: Answer<T>) => void): Promise<T> =>
  new Promise((resolve, reject) =>
    request((error, answer) => {
      if (error) reject(error)
      else resolve(answer)
      // To the x11 library true means that the error is dealt with; otherwise it would emit it as
      // an 'error' event too.
      return true
    }),
  )

export const wait = (ms: number): Promise<void> => new Promise((resolve) => setTimeout(resolve, ms))

/** One connection to the display, with what all its users need. */
export interface XServer {
  readonly x: XClient
  readonly root: number
  readonly screen: { readonly width: number; readonly height: number }
  /** A window of ours that nobody sees. */
  readonly own: number
  isOpen(): boolean
  /**
   * Listeners get the events of the whole connection unfiltered, so each must check the selection,
   * window or key itself.
   */
  on(listener: (event: XEvent) => void): Unsubscribe
  atom(name: string): Promise<number>
  /** Null: the window has none, or is gone. */
  read(window: number, property: string): Promise<XProperty | null>
  /** The numbers of such a property. */
  readNumbers(window: number, property: string): Promise<readonly number[]>
  write(window: number, property: string, type: string, values: readonly number[]): Promise<void>
  /** All keys by their numbers, with the signs that each makes. */
  keys(): Promise<ReadonlyMap<number, readonly number[]>>
  /** The key that makes this sign, such as 0xffe1 for Shift. */
  keyOf(sign: number): Promise<number | undefined>
  /** All keys that are down. */
  heldKeys(): Promise<readonly number[]>
  boundsOf(window: number): Promise<Rectangle | null>
  close(): void
}

/**
 * GetProperty counts its limit in units of four bytes, hence the division by 4 where this is used.
 */
const MAX_PROPERTY_BYTES = 64 * 1024 * 1024

export async function connectXServer(display: string): Promise<XServer> {
  const {
    client: x,
    screen,
    min_keycode,
    max_keycode,
  } = await ask<Parameters<Parameters<typeof x11.createClient>[1]>[1]>((done) => {
    // Without a listener a fault ends the process. Whoever asked has got it already.
    x11.createClient({ display, shm: false }, done).on('error', () => {})
  })
  const [first] = screen
  if (!first) throw new Error('the display has no screen')
  const { root, pixel_width, pixel_height } = first
  // This window owns the selections that the app offers and receives those that it asks for; it is
  // never mapped.
  const own = x.AllocID()
  x.CreateWindow(own, root, 0, 0, 1, 1)
  x.ChangeWindowAttributes(own, { eventMask: x11.eventMask.PropertyChange })
  const listeners = new Set<(event: XEvent) => void>()
  x.on('event', (event) => {
    // Goes through a copy, because listeners come and go while an event is handled. One added
    // meanwhile first hears the next event.
    for (const listener of [...listeners]) listener(event)
  })
  let isOpen = true
  x.on('end', () => {
    isOpen = false
  })
  const atoms = new Map<string, Promise<number>>()
  const atom = (name: string) => {
    // The promise is stored before the answer comes, so two calls at once for a name send one
    // request. False has the server create a name that it doesn't know.
    const known = atoms.get(name) ?? ask<number>((done) => x.InternAtom(false, name, done))
    atoms.set(name, known)
    return known
  }
  async function read(window: number, property: string): Promise<XProperty | null> {
    const name = await atom(property)
    const found = await ask<XProperty>((done) =>
      x.GetProperty(0, window, name, 0, 0, MAX_PROPERTY_BYTES / 4, done),
    ).catch(
      () => null, // the window is gone
    )
    // A property that doesn't exist comes back without an error, but with type 0.
    return found?.type ? found : null
  }
  async function keys(): Promise<ReadonlyMap<number, readonly number[]>> {
    const count = max_keycode - min_keycode + 1
    const found = await ask<readonly (readonly number[])[]>((done) => x.GetKeyboardMapping(min_keycode, count, done))
    // The answer starts at min_keycode, not at 0: with 8 as the lowest, the entry at index 2 is
    // key 10.
    return new Map(found.map((signs, index) => [min_keycode + index, signs]))
  }
  return {
    x,
    root,
    screen: { width: pixel_width, height: pixel_height },
    own,
    isOpen: () => isOpen,
    on(listener) {
      listeners.add(listener)
      return () => listeners.delete(listener)
    },
    atom,
    read,
    async readNumbers(window, property) {
      const found = await read(window, property)
      // Other formats pack bytes or 16-bit values, which would be read as wrong numbers.
      if (found?.format !== 32) return []
      return Array.from({ length: found.data.length / 4 }, (_, index) => found.data.readUInt32LE(index * 4))
    },
    async write(window, property, type, values) {
      const [name, typeAtom] = await Promise.all([atom(property), atom(type)])
      await ask<void>((done) => x.ChangeProperty(0, window, name, typeAtom, 32, values, done))
    },
    keys,
    async keyOf(sign) {
      // Compares only the first sign, the one made without Shift; the lowest key number wins. The
      // mapping is read anew each time, so a changed layout counts.
      for (const [key, [plain]] of await keys()) if (plain === sign) return key
      return undefined
    },
    async heldKeys() {
      const keys = await ask<Buffer>((done) => x.QueryKeymap(done))
      return Array.from({ length: 256 }, (_, key) => key).filter((key) => isDown(keys, key))
    },
    async boundsOf(window) {
      try {
        const [{ width, height }, { destX, destY }] = await Promise.all([
          ask<Rectangle>((done) => x.GetGeometry(window, done as never)),
          ask<{ destX: number; destY: number }>((done) => x.TranslateCoordinates(window, root, 0, 0, done)),
        ])
        // The geometry's own position is relative to the parent, often a window manager's frame,
        // so the place on the display comes from translating the corner 0, 0 to the root.
        return { x: destX, y: destY, width, height }
      } catch {
        return null // it is gone
      }
    },
    close() {
      // Set before the 'end' event can come, so that whoever checks isOpen sends nothing more.
      isOpen = false
      x.terminate()
    },
  }
}

/**
 * The keymap has one bit for each key, eight to a byte: key 50 is in byte 6 (50 >> 3) at bit 2 (50
 * & 7), so the mask is 4.
 */
const isDown = (keys: Buffer, key: number) => ((keys[key >> 3] ?? 0) & (1 << (key & 7))) !== 0
