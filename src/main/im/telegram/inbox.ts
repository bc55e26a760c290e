import { setTimeout as wait } from 'node:timers/promises'
import { isRecord, parseJsonRecord } from '@marnu/maker-shared/records'
import { errorText } from '../../foundation/errorCode'
import type { ImHost } from '../types'
import type { TelegramUpdate } from './api'
import { belongTogether, threadOf } from './messages'

const TRIES = 4
const FIRST_PAUSE_MS = 1000
/** Telegram itself keeps nothing for longer. */
const MAX_AGE_MS = 24 * 60 * 60_000
/** While so many are at work, Telegram keeps the others. */
const MAX_OPEN = 200

/** What belongs together: a press, a message, or all parts of an album or of a long text. */
export type InboxItem = readonly TelegramUpdate[]

interface InboxOptions {
  readonly notes: ImHost['notes']
  readonly log: ImHost['log']
  readonly botId: string
  /** What is at work then goes on with the next connection. */
  readonly signal: AbortSignal
  readonly handle: (item: InboxItem) => Promise<void>
  /** It has failed each time, or is too old now. */
  readonly onGivenUp: (item: InboxItem) => void
}

/**
 * What Telegram has handed over and nobody has dealt with yet. It outlasts the app, so Telegram can hand over the next things
 * meanwhile, and one that fails or takes long holds up no other.
 */
export function openInbox({ notes, log, botId, signal, handle, onGivenUp }: InboxOptions) {
  const stored = readNotes(notes.read(), botId)
  let { offset } = stored
  const open = new Set<InboxItem>()
  const works = new Set<Promise<void>>()

  const write = (next: number, items: Iterable<InboxItem>) =>
    notes.write(JSON.stringify({ botId, offset: next, open: [...items].flat() }))

  function start(items: readonly InboxItem[]): void {
    for (const item of items) {
      open.add(item)
      const work: Promise<void> = deal(item).finally(() => works.delete(work))
      works.add(work)
    }
  }

  async function deal(item: InboxItem): Promise<void> {
    for (let attempt = 1; ; attempt++) {
      try {
        await handle(item)
        break
      } catch (error) {
        if (signal.aborted) return
        log.warn('a message from Telegram was not taken', { attempt, error: errorText(error) })
        if (attempt === TRIES) {
          onGivenUp(item)
          break
        }
        await wait(FIRST_PAUSE_MS * 2 ** (attempt - 1), undefined, { signal, ref: false }).catch(() => {}) // it is looked at next
        if (signal.aborted) return
      }
    }
    open.delete(item)
    try {
      write(offset, open)
    } catch (error) {
      log.warn('a message that was taken may come again', { error: errorText(error) })
    }
  }

  const left = itemsOf(stored.open)
  const isOld = (item: InboxItem) =>
    item.some(({ message }) => message && message.date * 1000 < Date.now() - MAX_AGE_MS)
  start(left.filter((item) => !isOld(item)))
  for (const item of left.filter(isOld)) onGivenUp(item)
  return {
    offset,
    /** Resolves when all of them would survive a crash, and there is room for more. */
    async add(updates: readonly TelegramUpdate[], next: number): Promise<void> {
      const items = itemsOf(updates)
      write(next, [...open, ...items])
      offset = next
      start(items)
      while (works.size > MAX_OPEN) await Promise.race(works)
    },
    /** Nothing is at work any more. */
    async close(): Promise<void> {
      await Promise.all(works)
    },
  }
}

function itemsOf(updates: readonly TelegramUpdate[]): readonly InboxItem[] {
  const items: TelegramUpdate[][] = []
  /** Of each person the last one, by where it was said. */
  const last = new Map<string, TelegramUpdate[]>()
  for (const update of updates) {
    const { message } = update
    const who = message && `${message.chat.id} ${threadOf(message)} ${message.from?.id}`
    const before = who && last.get(who)
    const said = before && before.at(-1)?.message
    if (said && belongTogether(said, message)) before.push(update)
    else {
      const item = [update]
      items.push(item)
      if (who) last.set(who, item)
    }
  }
  return items
}

/** Earlier versions have noted the place alone. */
function readNotes(text: string | null, botId: string) {
  const { offset, open, botId: of } = parseJsonRecord(text) ?? { offset: text, open: [], botId }
  if (of !== botId) return { offset: 0, open: [] }
  const isUpdate = (value: unknown): value is TelegramUpdate => isRecord(value) && typeof value.update_id === 'number'
  return { offset: Number(offset) || 0, open: Array.isArray(open) ? open.filter(isUpdate) : [] }
}
