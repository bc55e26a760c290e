import type { Writable } from 'node:stream'
import type { JsonObject } from '../types'

/** An event under the name that its "type" says. Written as JSON it has no line break that could end it early. */
export const formatEvent = (event: JsonObject): string => `event: ${event.type}\ndata: ${JSON.stringify(event)}\n\n`

/** Writes all events at once. Resolves when the reader at the other end keeps up again; rejects when it is gone. */
export async function writeEvents(out: Writable, events: readonly JsonObject[]): Promise<void> {
  let text = ''
  for (const event of events) text += formatEvent(event)
  if (out.destroyed) throw gone()
  if (!text || out.write(text)) return
  await new Promise<void>((resolve, reject) => {
    const settle = (finish: () => void) => () => {
      out.off('drain', drained).off('close', closed)
      finish()
    }
    const drained = settle(resolve)
    const closed = settle(() => reject(gone()))
    out.on('drain', drained).on('close', closed)
  })
}

const gone = () => new Error('the reader of the event stream is gone')
