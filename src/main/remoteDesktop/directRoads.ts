/*
 * Sends numbered questions over direct lines and pairs each answer with the question that waits
 * for it, while questions from the other side go to the given answer function. One message is one
 * JSON part: with a request key it is a question, otherwise an answer. A question that was sent
 * ends by its answer, by the end of its line or by the time limit, and all three go through the
 * same settle function.
 */
import { MAX_PART_BYTES } from '@marnu/maker-shared/deviceLink/linePage'
import { parseJsonRecord } from '@marnu/maker-shared/records'
import type { DirectLines, DirectLinesOptions } from '../deviceLink'
import { errorText } from '../foundation/errorCode'

/** Lines from computer to computer that no service in between carries. */
export type ScreenLines = Omit<DirectLines, 'take'>
export type OpenScreenLines = (site: string, news: Pick<DirectLinesOptions, 'onPart' | 'onEnd'>) => ScreenLines

type Answer = { readonly ok: true; readonly value: unknown } | { readonly ok: false; readonly error: string }

/** What doesn't fit goes by the relay, which takes it in pieces. */
export const TOO_LONG = 'too long for a direct line'
/** A question waits at most a second for something new. */
const ANSWER_LIMIT_MS = 6000

/** Questions and answers over a direct line. */
export function createDirectRoads(
  openLines: OpenScreenLines,
  site: string,
  answer: (peer: string, line: string, request: unknown) => Promise<unknown>,
) {
  const waiting = new Map<number, { readonly line: string; settle(answer?: Answer): void }>()
  let count = 0
  const pack = (value: object) => Buffer.from(JSON.stringify(value))

  const lines = openLines(site, {
    onPart(peer, line, bytes) {
      const message = parseJsonRecord(Buffer.from(bytes).toString()) ?? {}
      if ('request' in message) return void reply(peer, line, message)
      const asked = typeof message.id === 'number' ? waiting.get(message.id) : undefined
      // The line has to match as well as the id, so an answer that comes over another line settles
      // nothing.
      if (asked?.line === line) asked.settle(message as unknown as Answer)
    },
    onEnd(line) {
      for (const asked of [...waiting.values()]) if (asked.line === line) asked.settle()
    },
  })

  async function reply(peer: string, line: string, { id, request }: Readonly<Record<string, unknown>>): Promise<void> {
    // An answer of undefined would vanish from the JSON, so it is sent as null.
    const settled: Answer = await answer(peer, line, request).then(
      (value) => ({ ok: true, value: value ?? null }),
      (error) => ({ ok: false, error: errorText(error) }),
    )
    if (!lines.isOpen(line)) return
    const packed = pack({ id, ...settled })
    // A short error with the same id replaces an answer that is too big, so the asker needn't wait
    // for the time limit.
    lines.send(peer, line, packed.length > MAX_PART_BYTES ? pack({ id, ok: false, error: TOO_LONG }) : packed)
  }

  return {
    connect: lines.connect,
    accept: lines.accept,
    isOpen: lines.isOpen,
    close: lines.close,
    /** Fails where the line is lost: nobody knows then whether it was heard. */
    ask(peer: string, line: string, request: unknown): Promise<Answer> {
      const id = ++count
      const packed = pack({ id, request })
      // The length is in bytes, as pack gives a Buffer. This resolves rather than fails, since
      // nothing was sent and the question can still go another way.
      if (packed.length > MAX_PART_BYTES) return Promise.resolve({ ok: false, error: TOO_LONG })
      return new Promise<Answer>((resolve, reject) => {
        const timer = setTimeout(() => settle(), ANSWER_LIMIT_MS)
        const settle = (given?: Answer) => {
          clearTimeout(timer)
          waiting.delete(id)
          if (given) resolve(given)
          else reject(new Error('a direct line is lost'))
        }
        // Entered before the question is sent, so that even an immediate answer finds it.
        waiting.set(id, { line, settle })
        lines.send(peer, line, packed)
      })
    },
    dispose: lines.dispose,
  }
}
