import { createWorkQueue } from '@marnu/maker-shared/workQueue'
import type { XEvent, XProperty } from 'x11'
import { ask, wait, type XServer } from './server'

interface Content {
  readonly type: number
  readonly format: number
  readonly data: Buffer
}

/** What a selection offers, by the names of the formats. */
export type Contents = ReadonlyMap<number, Content>

/** One of those that programs share: the clipboard, or what is marked with the mouse. */
export interface Selection {
  /**
   * All formats that it has now. Empty: nobody offers anything. Null: whoever does doesn't answer. What hasn't changed since
   * is there at once.
   */
  copy(): Promise<Contents | null>
  /** Keeps no copy any more. */
  forget(): void
  /** Offers something until somebody else does; `onTaken` hears whose window has got it. */
  offer(contents: Contents, onTaken?: (requestor: number) => void): Promise<void>
  /** Whether the app still offers what it was last given. */
  isOurs(): boolean
  /** Offers nothing any more. */
  clear(): void
}

/** They are questions or orders, not contents. */
const NO_CONTENT = 'TARGETS MULTIPLE TIMESTAMP SAVE_TARGETS DELETE INSERT_PROPERTY INSERT_SELECTION'.split(' ')
const ANSWER_LIMIT_MS = 1_000
const COPY_LIMIT_MS = 3_000
const MAX_FORMATS = 100
const MAX_BYTES = 128 * 1024 * 1024
/** A request to the server holds 256 KB. */
const PART_BYTES = 200_000
const PART_LOOK_MS = 2

export async function openSelection(server: XServer, name: 'CLIPBOARD' | 'PRIMARY'): Promise<Selection> {
  const { x, own, atom } = server
  const [selection, place, targets, list, incremental, ...skipped] = await Promise.all(
    [name, `MARNU_${name}`, 'TARGETS', 'ATOM', 'INCR', ...NO_CONTENT].map(atom),
  )
  if (!selection || !place || !targets || !list) throw new Error('the display has no names left')
  const timestamp = await atom('TIMESTAMP')
  /** Two at once would take each other's answers. */
  const inOrder = createWorkQueue()
  let last: { readonly version: string | undefined; readonly contents: Contents } | undefined
  let offered: { readonly contents: Contents; readonly onTaken: (requestor: number) => void } | undefined

  server.on((event) => {
    if (event.selection !== selection || event.owner !== own) return
    if (event.name === 'SelectionClear') offered = undefined
    if (event.name === 'SelectionRequest') answer(event).catch(() => {}) // who asked has gone
  })

  async function answer({ requestor, target, property, time }: XEvent): Promise<void> {
    const { contents = new Map() as Contents, onTaken } = offered ?? {}
    const content = contents.get(target)
    const isQuestion = target === targets
    // Old programs name no property.
    const into = property || target
    if (content) {
      const { type, format, data } = content
      for (let at = 0; at === 0 || at < data.length; at += PART_BYTES) {
        x.ChangeProperty(at ? 2 : 0, requestor, into, type, format, data.subarray(at, at + PART_BYTES))
      }
    } else if (isQuestion) x.ChangeProperty(0, requestor, into, list ?? 0, 32, [target, ...contents.keys()])
    const given = content || isQuestion ? into : 0
    const notice = { name: 'SelectionNotify', time, requestor, selection, target, property: given }
    await ask<void>((done) => x.SendEvent(requestor, 0, 0, notice, done))
    if (content) onTaken?.(requestor)
  }

  /** Answers the property that was named when the other program has done it; 0 when it can't. */
  function converted(target: number): Promise<number> {
    return new Promise((resolve, reject) => {
      const timer = setTimeout(() => {
        stop()
        reject(new Error('another program does not hand over its selection'))
      }, ANSWER_LIMIT_MS)
      const stop = server.on((event) => {
        if (event.name !== 'SelectionNotify' || event.selection !== selection || event.target !== target) return
        clearTimeout(timer)
        stop()
        resolve(event.property)
      })
      x.ConvertSelection(own, selection ?? 0, target, place ?? 0, 0)
    })
  }

  const take = () => ask<XProperty>((done) => x.GetProperty(1, own, place, 0, 0, MAX_BYTES / 4, done))

  async function convert(target: number): Promise<Content | null> {
    if ((await converted(target)) === 0) return null
    const first = await take()
    if (!first.type) return null
    if (first.type !== incremental) return { ...first, data: Buffer.from(first.data) }
    // Each part comes once the one before was taken; an empty one is the last.
    const parts: Buffer[] = []
    let length = 0
    for (let waited = 0; waited < ANSWER_LIMIT_MS; ) {
      const { type, format, data } = await take()
      if (!type) {
        await wait(PART_LOOK_MS)
        waited += PART_LOOK_MS
      } else if (data.length) {
        waited = 0
        length += data.length
        if (length > MAX_BYTES) return null
        parts.push(Buffer.from(data))
      } else return { type, format, data: Buffer.concat(parts) }
    }
    throw new Error('another program has stopped in the middle of its selection')
  }

  /** Tells what is offered now from whatever was before. Not all programs know when they began. */
  async function versionOf(owner: number): Promise<string | undefined> {
    const { data, format } = (await convert(timestamp ?? 0).catch(() => null)) ?? {}
    return data && format === 32 ? `${owner} ${data.toString('hex')}` : undefined
  }

  async function copy(): Promise<Contents | null> {
    const owner = await ask<number>((done) => x.GetSelectionOwner(selection ?? 0, done))
    if (owner === 0) return new Map()
    if (owner === own) return offered?.contents ?? new Map()
    const version = await versionOf(owner)
    if (version && last?.version === version) return last.contents
    const started = performance.now()
    const contents = new Map<number, Content>()
    try {
      const { data = Buffer.alloc(0) } = (await convert(targets ?? 0)) ?? {}
      const count = Math.min(MAX_FORMATS, data.length >> 2)
      const formats = Array.from({ length: count }, (_, index) => data.readUInt32LE(index * 4))
      for (const target of new Set(formats)) {
        // A program names those first that it has; the others are made of them.
        if (performance.now() - started > COPY_LIMIT_MS) break
        const content = skipped.includes(target) ? null : await convert(target)
        if (content) contents.set(target, content)
      }
    } catch {
      if (!contents.size) return null
    }
    last = { version, contents }
    return contents
  }

  return {
    copy: () => inOrder(copy),
    forget() {
      last = undefined
    },
    async offer(contents, onTaken = () => {}) {
      offered = { contents, onTaken }
      x.SetSelectionOwner(own, selection, 0)
      await ask<number>((done) => x.GetSelectionOwner(selection, done))
    },
    isOurs: () => offered !== undefined,
    clear() {
      offered = undefined
      x.SetSelectionOwner(0, selection, 0)
    },
  }
}

/** Programs that keep a secret only for a moment say so. */
export const SECRET_HINT = 'x-kde-passwordManagerHint'

/** The same for a moment only: programs that keep a history of the clipboard leave it out. */
export async function passingText(server: XServer, text: string): Promise<Contents> {
  const hint = await server.atom(SECRET_HINT)
  return new Map([
    ...(await textContents(server, text)),
    [hint, { type: hint, format: 8, data: Buffer.from('secret') }],
  ])
}

export async function textContents({ atom }: XServer, text: string): Promise<Contents> {
  const utf8 = await atom('UTF8_STRING')
  const plain = await atom('STRING')
  const forms = await Promise.all(['text/plain;charset=utf-8', 'text/plain'].map(atom))
  const content = { format: 8, data: Buffer.from(text) }
  return new Map([
    [utf8, { type: utf8, ...content }],
    ...forms.map((form) => [form, { type: form, ...content }] as const),
    // Programs that ask for nothing else know no other letters either.
    [plain, { type: plain, format: 8, data: Buffer.from(text, 'latin1') }],
  ])
}
