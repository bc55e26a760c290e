import type { Writable } from 'node:stream'
import type { JsonObject } from '../types'

/** An event under the name that its "type" says. Written as JSON it has no line break that could end it early. */
export const formatEvent = (event: JsonObject): string => `event: ${event.type}\ndata: ${JSON.stringify(event)}\n\n`

/** Writes all events at once. Resolves when the reader at the other end keeps up again; rejects when it is gone. */
export async function writeEvents(out: Writable, events: readonly JsonObject[]): Promise<void> {
  let text = ''
  for (const event of events) text += formatEvent(event)
  if (out.destroyed) throw gone()
  if (text && !out.write(text)) await drained(out)
}

/** For after a write that says "enough". Resolves when the reader keeps up again; rejects when it is gone. */
export function drained(out: Writable): Promise<void> {
  return new Promise((resolve, reject) => {
    const settle = (finish: () => void) => () => {
      out.off('drain', onDrain).off('close', onClose)
      finish()
    }
    const onDrain = settle(resolve)
    const onClose = settle(() => reject(gone()))
    out.on('drain', onDrain).on('close', onClose)
  })
}

const gone = () => new Error('the reader of the event stream is gone')
