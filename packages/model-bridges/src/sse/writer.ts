import type { Writable } from 'node:stream'
import type { SseEvent } from './reader'

export interface SseWriter {
  /** Resolves when the reader at the other end keeps up again; rejects when it is gone. */
  write(event: SseEvent): Promise<void>
  /** Keeps an idle connection open. Readers pass over it. */
  comment(text: string): Promise<void>
}

export function createSseWriter(out: Writable): SseWriter {
  return {
    write: (event) => send(out, formatSseEvent(event)),
    comment: (text) => send(out, `${fieldLines('', text)}\n`),
  }
}

export function formatSseEvent({ event, data, id }: SseEvent): string {
  const head = (event ? `event: ${oneLine(event)}\n` : '') + (id === undefined ? '' : `id: ${oneLine(id)}\n`)
  return `${head}${fieldLines('data', data)}\n`
}

/** A line break inside the text would end the field, so every line gets a field of its own. */
function fieldLines(name: string, text: string): string {
  if (!/[\r\n]/.test(text)) return `${name}: ${text}\n`
  return text
    .split(/\r\n|\r|\n/)
    .map((line) => `${name}: ${line}\n`)
    .join('')
}

const oneLine = (text: string) => text.replace(/[\r\n]+/g, ' ')

async function send(out: Writable, text: string): Promise<void> {
  if (out.destroyed) throw gone()
  if (out.write(text)) return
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
