import type { CDPSession } from 'playwright-core'

type Format = { readonly format: 'jpeg'; readonly quality: number } | { readonly format: 'png' }

const MOVING: Format = { format: 'jpeg', quality: 80 }
/** What stands still is sharp to the last point. Where that would be too much, it nearly is. */
const STILL: Format = { format: 'png' }
const STILL_LIGHT: Format = { format: 'jpeg', quality: 95 }
const MOST_STILL_BYTES = 2.5 * 1024 * 1024
const CALM_MS = 250
/** A page always shows itself at the start. One that moves to another process just then forgets to. */
const FIRST_MS = 700
/** So many pictures within that time are a movement. */
const MOVING_PICTURES = 3

export interface Pictures {
  start(): void
  stop(): void
  /** The page has other things on it: what was too much may be little now. */
  renew(): void
  readonly last: Buffer | undefined
}

/** The pictures of a page. `show` resolves once there is room for the next one. */
export function createPictures(devtools: CDPSession, show: (picture: Buffer) => Promise<unknown>): Pictures {
  let running: Format | undefined
  let still: Format = STILL
  let last: Buffer | undefined
  let times: readonly number[] = []
  let calm: NodeJS.Timeout | undefined
  let first: NodeJS.Timeout | undefined
  const send = (method: 'Page.startScreencast' | 'Page.stopScreencast', params?: Format) => {
    devtools.send(method, params).catch(() => {}) // the page is closing
  }
  const run = (wanted: Format) => {
    if (running) send('Page.stopScreencast')
    running = wanted
    times = []
    send('Page.startScreencast', wanted)
    clearTimeout(first)
    first = setTimeout(() => running && run(wanted), FIRST_MS)
  }
  devtools.on('Page.screencastFrame', ({ data, sessionId }) => {
    clearTimeout(first)
    const picture = Buffer.from(data, 'base64')
    if (!last?.equals(picture)) {
      last = picture
      show(picture).finally(() => devtools.send('Page.screencastFrameAck', { sessionId }).catch(() => {}))
    } else devtools.send('Page.screencastFrameAck', { sessionId }).catch(() => {}) // as above
    if (!running) return
    const now = performance.now()
    times = [...times.filter((time) => now - time < CALM_MS), now]
    if (running === STILL && picture.length > MOST_STILL_BYTES) still = STILL_LIGHT
    if (running !== MOVING && (times.length >= MOVING_PICTURES || (running === STILL && still !== STILL))) run(MOVING)
    clearTimeout(calm)
    if (running === MOVING) calm = setTimeout(() => running && run(still), CALM_MS)
  })
  return {
    start: () => running ?? run(MOVING),
    stop() {
      clearTimeout(calm)
      clearTimeout(first)
      if (running) send('Page.stopScreencast')
      running = undefined
    },
    renew() {
      still = STILL
      if (running) run(MOVING)
    },
    get last() {
      return last
    },
  }
}
