import type { XRes, XTest } from 'x11'
import type { PasteResult } from '../../types'
import { type Contents, openSelection, passingText, type Selection, textContents } from './selections'
import { ask, wait, type XServer } from './server'
import { ownsTerminal } from './terminals'

const SHIFT_KEY = 0xffe1
const INSERT_KEY = 0xff63
const FRONT_LIMIT_MS = 1_000
const LOOK_MS = 10
/** A program that takes pastes asks within some milliseconds. */
const TAKEN_LIMIT_MS = 1_500
/** Some ask for one format after the other. */
const QUIET_MS = 150
/** As long as somebody may speak. */
const COPIES_MS = 10 * 60_000

export interface Paster {
  readonly clipboard: Selection
  /** The window in which the user works. */
  front(): Promise<number | null>
  /** Copies what the user has in the clipboard, so that the next paste needn't wait for it. */
  prepare(): void
  /** Writes the text where the cursor of that window is. The clipboard is afterwards as it was. */
  paste(text: string, window: number): Promise<PasteResult>
  /** As if the user had copied it. */
  copy(text: string): Promise<void>
  /** What the user has copied, where it would end with the app. */
  copied(): Promise<{ readonly text?: string; readonly png?: Buffer } | null>
}

export async function createPaster(server: XServer): Promise<Paster> {
  const { x, root, atom } = server
  const [clipboard, primary] = await Promise.all([openSelection(server, 'CLIPBOARD'), openSelection(server, 'PRIMARY')])
  const test = await ask<XTest>((done) => x.require('xtest', done))

  let forgetting: NodeJS.Timeout | undefined

  /** Something arranges the windows, and knows which one is in use. */
  const hasManager = async () => (await server.read(root, '_NET_SUPPORTING_WM_CHECK')) !== null

  async function front(): Promise<number | null> {
    const [active] = await server.readNumbers(root, '_NET_ACTIVE_WINDOW')
    if (active || (await hasManager())) return active || null
    const { focus } = await ask<{ focus: number }>((done) => x.GetInputFocus(done))
    return focus > 1 && focus !== root ? focus : null // 0 and 1 stand for none, and for the one below the pointer
  }

  async function bringBack(window: number): Promise<boolean> {
    if ((await front()) === window) return true
    if (await hasManager()) {
      x.SendClientMessage(root, window, await atom('_NET_ACTIVE_WINDOW'), 32, [2, 0, 0, 0, 0])
    } else await ask<void>((done) => x.SetInputFocus(window, 2, done)).catch(() => {}) // it isn't shown
    for (let waited = 0; waited < FRONT_LIMIT_MS; waited += LOOK_MS) {
      if ((await front()) === window) return true
      await wait(LOOK_MS)
    }
    return false
  }

  async function pressPaste(): Promise<boolean> {
    const [shift, insert, held] = await Promise.all([
      server.keyOf(SHIFT_KEY),
      server.keyOf(INSERT_KEY),
      server.heldKeys(),
    ])
    if (shift === undefined || insert === undefined) return false
    const press = (kind: number, key: number) => test.FakeInput(kind, key, 0, 0, 0, 0)
    // What is still down of the shortcut would make another key of it.
    for (const key of held) press(test.KeyRelease, key)
    for (const key of [shift, insert]) press(test.KeyPress, key)
    for (const key of [insert, shift]) press(test.KeyRelease, key)
    return true
  }

  /** Which program a window belongs to, by the one connection that it has to the display. */
  const programOf = async (window: number) => {
    const res = await ask<XRes>((done) => x.require('res', done))
    const wanted = [{ client: window, mask: res.ClientIdMask.LocalClientPID }]
    const [found] = await ask<readonly { value: readonly number[] }[]>((done) => res.QueryClientIds(wanted, done))
    return found?.value[0]
  }

  async function putBack(selection: Selection, contents: Contents | null): Promise<void> {
    // Somebody has copied something since.
    if (!selection.isOurs()) return
    if (contents?.size) await selection.offer(contents)
    else selection.clear()
  }

  const keepFor = (ms: number) => {
    clearTimeout(forgetting)
    forgetting = setTimeout(() => {
      clipboard.forget()
      primary.forget()
    }, ms).unref()
  }

  return {
    clipboard,
    front,
    prepare() {
      keepFor(COPIES_MS)
      for (const selection of [clipboard, primary]) selection.copy().catch(() => {}) // the paste tries again
    },
    async paste(given, window) {
      if (!(await server.boundsOf(window))) return 'gone'
      const text = withoutControls(given)
      const program = await programOf(window).catch(() => undefined)
      const oneLine = withoutBreaks(text)
      const isTerminal = text !== oneLine && (program === undefined || (await ownsTerminal(program)))
      const [copied, marked] = await Promise.all([clipboard.copy(), primary.copy()])
      if (!(await bringBack(window))) return (await server.boundsOf(window)) ? 'ignored' : 'gone'
      let takenAt = 0
      const onTaken = (requestor: number) => {
        // Programs that keep a history of the clipboard ask, too.
        void programOf(requestor).then(
          (other) => {
            if (other === program) takenAt = performance.now()
          },
          () => {}, // it has gone
        )
      }
      await clipboard.offer(await passingText(server, isTerminal ? oneLine : text), onTaken)
      // Terminals ask for this one, and a line break there would run what stands in the line.
      await primary.offer(await passingText(server, oneLine), onTaken)
      const pressed = performance.now()
      if (await pressPaste()) {
        while (takenAt ? performance.now() - takenAt < QUIET_MS : performance.now() - pressed < TAKEN_LIMIT_MS) {
          await wait(LOOK_MS)
        }
      }
      await Promise.all([putBack(clipboard, copied), putBack(primary, marked)])
      keepFor(0)
      return takenAt ? 'taken' : 'ignored'
    },
    copy: async (text) => clipboard.offer(await textContents(server, text)),
    async copied() {
      const contents = clipboard.isOurs() ? await clipboard.copy() : null
      if (!contents) return null
      const png = contents.get(await atom('image/png'))?.data
      const text = contents.get(await atom('UTF8_STRING'))?.data.toString()
      return { ...(png && { png }), ...(text !== undefined && { text }) }
    },
  }
}

/** Other programs take them for keys. */
const withoutControls = (text: string) =>
  text
    .replace(/\r\n?/g, '\n')
    .replaceAll('\t', ' ')
    .replace(/[^\P{Cc}\n]/gu, '')

const withoutBreaks = (text: string) => text.replace(/[\n\u2028\u2029]/g, ' ')
