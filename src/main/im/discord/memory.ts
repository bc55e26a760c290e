import { BoundedMap } from '@marnu/maker-shared/boundedMap'
import { parseJsonRecord, recordOf, textOf } from '@marnu/maker-shared/records'
import { errorText } from '../../foundation/errorCode'
import type { ImHost } from '../types'
import { idAt, isLater } from './ids'

const MAX_ANSWERS = 200
const MAX_FOLLOWED = 500

/** What outlasts the app: up to where all was heard, which answers have begun, and where the owner has called the bot. */
export function openMemory({ notes, log }: Pick<ImHost, 'notes' | 'log'>, signal: AbortSignal) {
  const stored = parseJsonRecord(notes.read()) ?? {}
  /** Tells this computer from others that use the same bot. */
  const computer = textOf(stored.computer) ?? crypto.randomUUID()
  /** By the message that is answered, the one in which its answer is to stand. */
  const answers = new BoundedMap<string, string>(MAX_ANSWERS)
  for (const [order, answer] of Object.entries(recordOf(stored.answers))) answers.set(order, String(answer))
  const followed = new BoundedMap<string, true>(MAX_FOLLOWED)
  for (const channel of Array.isArray(stored.followed) ? stored.followed : []) followed.set(String(channel), true)
  const open = new Set<{ readonly since: string }>()
  let newest = textOf(stored.heard) ?? idAt(Date.now())

  const heard = () => [...open].reduce((least, { since }) => (isLater(least, since) ? since : least), newest)

  function write(): void {
    // Another bot may have taken its place.
    if (signal.aborted) return
    try {
      notes.write(
        JSON.stringify({
          computer,
          heard: heard(),
          answers: Object.fromEntries(answers),
          followed: [...followed.keys()],
        }),
      )
    } catch (error) {
      log.warn('messages from Discord may come again', { error: errorText(error) })
    }
  }
  write()

  return {
    computer,
    /** All up to there was dealt with. */
    heard,
    note(id: string): void {
      if (isLater(id, newest)) newest = id
    },
    /** What came after `since` is in work. Without the answer's call the next connection looks for it again. */
    hold(since: string): () => void {
      const own = { since }
      open.add(own)
      return () => {
        if (signal.aborted) return
        open.delete(own)
        write()
      }
    },
    answerTo: (order: string) => answers.get(order),
    /** The orders of a channel whose answers have begun and say nothing yet. */
    begunIn: (channel: string) => [...answers.keys()].filter((order) => order.startsWith(`${channel}:`)),
    noteAnswer(order: string, answer: string): void {
      answers.set(order, answer)
      write()
    },
    endAnswer(order: string): void {
      if (answers.delete(order)) write()
    },
    isFollowed: (channel: string) => followed.has(channel),
    follow(channel: string): void {
      followed.set(channel, true)
      write()
    },
  }
}

export type Memory = ReturnType<typeof openMemory>
