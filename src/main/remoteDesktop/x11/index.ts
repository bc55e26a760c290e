/*
 * Opens a display for somebody far away and joins its parts: the list of screens, the hands, the
 * pictures, the pointer and the notes on the disk. What the notes of an earlier run hold is undone
 * before the screen is handed out. Input, changes of size and the closing share one queue and so
 * don't overlap, while looking runs beside them. The list of screens is kept as a shared promise
 * until the display tells of a change or a size is set here.
 */
import { setTimeout as sleep } from 'node:timers/promises'
import { HOLD_LIMIT_MS } from '@marnu/maker-shared/remoteDesktop/heldInputs'
import { createWorkQueue } from '@marnu/maker-shared/workQueue'
import type { XRandr } from 'x11'
import { ask, connectXServer } from '../../../shell/desktop/x11/server'
import { openCursor } from './cursor'
import { openDisplays } from './displays'
import { openHands } from './hands'
import { openPictures } from './pictures'
import { createScreenNotes } from './screenNotes'
import type { ScreenCalls } from './types'

/** So long a question waits for something new. */
const WAIT_MS = 1000
/**
 * News of a changed picture ends the pause early. The pointer has no such news here, so it is read
 * again after this time.
 */
const LOOK_MS = 50

export interface Screen extends ScreenCalls {
  close(): Promise<void>
}

/** All that somebody far away sees of a display, and does on it. What an earlier one has left undone is mended first. */
export async function openScreen(display: string, notesFile: string): Promise<Screen> {
  const [server, news] = await Promise.all([connectXServer(display), connectXServer(display)])
  // Each pause in look replaces it, so the pictures get a function that reads it when news come,
  // not its first value.
  let wake = () => {}
  const [displays, hands, pictures, cursor, randr] = await Promise.all([
    openDisplays(server),
    openHands(server),
    openPictures(server, news, () => wake()),
    openCursor(server),
    ask<XRandr>((done) => server.x.require('randr', done)),
  ])
  const notes = createScreenNotes(notesFile, display)
  /** Keys in the order in which they were pressed. */
  const inOrder = createWorkQueue()
  let silence: NodeJS.Timeout | undefined
  let found: ReturnType<typeof displays.list> | undefined
  randr.SelectInput(server.root, randr.NotifyMask.ScreenChange)
  server.on(({ name }) => {
    if (name !== 'RRScreenChangeNotify') return
    found = undefined
    wake()
  })

  async function boundsOf(displayId: string) {
    found ??= displays.list()
    const screen = (await found).find(({ id }) => id === displayId)
    if (!screen) throw new Error('DESKTOP_DISPLAY_MISSING')
    return screen.bounds
  }

  async function restoreSizes(): Promise<void> {
    for (const { displayId, own, now } of notes.read().sizes) {
      const current = (await displays.list()).find(({ id }) => id === displayId)
      // Somebody here has chosen another one since.
      if (current?.crtc.mode === now) await displays.setMode(displayId, own)
    }
    found = undefined
  }

  // The notes go last: if a step before them throws, they still lie there for the next start.
  async function tidy(): Promise<void> {
    clearTimeout(silence)
    hands.release()
    await restoreSizes()
    notes.clear()
  }

  // A plain release knows only the keys that these hands have pressed, none so far, so those of an
  // earlier run need this one.
  if (notes.read().isHeld) await hands.releaseAll()
  await tidy()

  return {
    async displays() {
      found = displays.list()
      return (await found).map(({ id, bounds: { width, height } }) => ({ id, name: id, width, height }))
    },
    async look(displayId, anew) {
      const end = performance.now() + WAIT_MS
      for (let isFirst = true; ; isFirst = false) {
        const bounds = await boundsOf(displayId)
        const [picture, pointer] = await Promise.all([
          pictures.next(bounds, anew && isFirst),
          cursor.next(bounds, anew && isFirst),
        ])
        if (picture || pointer || performance.now() > end)
          return { ...(picture && { picture }), ...(pointer && { cursor: pointer }) }
        // News that come before wake is set are found at the end of the pause, after about 50 ms.
        await Promise.race([
          sleep(LOOK_MS),
          new Promise<void>((resolve) => {
            wake = resolve
          }),
        ])
      }
    },
    act: (displayId, events) =>
      inOrder(async () => {
        clearTimeout(silence)
        const bounds = await boundsOf(displayId)
        // Written before the first press, so that an end in the middle of the events leaves word
        // of it.
        notes.noteHeld()
        for (const event of events) await hands.act(bounds, event)
        // All of it is done by the time that this is answered.
        await ask<unknown>((done) => server.x.GetInputFocus(done))
        silence = setTimeout(hands.release, HOLD_LIMIT_MS)
      }),
    piecesOf: hands.piecesOf,
    async modes(displayId) {
      const own = notes.ownSizeOf(displayId)
      const modes = await displays.modes(displayId)
      return modes.map(({ mode, ...shown }) => ({ ...shown, native: own === undefined ? shown.current : mode === own }))
    },
    setMode: (displayId, modeId) =>
      inOrder(async () => {
        const modes = await displays.modes(displayId)
        const before = modes.find(({ current }) => current)?.mode
        // From 800x600 to 640x480 and on to 1024x768 the own size stays 800x600: what is noted
        // wins over what is in use.
        const own = notes.ownSizeOf(displayId) ?? before
        const wanted = modeId === null ? own : modes.find(({ id }) => id === modeId)?.mode
        if (wanted === undefined || own === undefined) throw new Error('DESKTOP_DISPLAY_MODE_MISSING')
        notes.noteSize({ displayId, own, now: wanted })
        await displays.setMode(displayId, wanted)
        found = undefined
      }),
    async close() {
      // It waits for input that is still under way, and a failure must not keep the two
      // connections open.
      await inOrder(tidy).catch(() => {}) // the display has gone
      news.close()
      server.close()
    },
  }
}
