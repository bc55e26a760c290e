/*
 * Sends one JSON greeting line over the stream and turns the first line that comes back into a
 * checked welcome. The promise settles once, and every failure goes through `fail`, which destroys
 * the socket. On success the socket stays open for the caller.
 */
import type { Duplex } from 'node:stream'
import { parseJsonRecord } from '@marnu/maker-shared/records'
import { readFirstLine } from './firstLine'
import type { Greeting, Welcome } from './protocol'

const LIMIT_MS = 15_000

/** Says who speaks, and hears how it stands there. What follows stays in the stream. */
export function greet(socket: Duplex, greeting: Greeting): Promise<Welcome> {
  return new Promise((resolve, reject) => {
    const fail = (error: Error) => {
      clearTimeout(late)
      socket.destroy()
      reject(error)
    }
    const late = setTimeout(() => fail(new Error('the keeper did not answer')), LIMIT_MS)
    const gone = () => fail(new Error('the connection to the keeper broke'))
    // The empty error listener stays on, because a stream error nobody listens for would be
    // thrown. The rejection comes with the close that follows.
    socket.on('error', () => undefined).once('close', gone)
    readFirstLine(socket, (line) => {
      // From here `fail` may destroy the socket itself without `gone` reporting a broken
      // connection.
      socket.off('close', gone)
      const welcome = readWelcome(line)
      if (!welcome) return fail(new Error('the keeper has said something else'))
      clearTimeout(late)
      resolve(welcome)
    })
    socket.write(`${JSON.stringify(greeting)}\n`)
  })
}

export function readWelcome(text: string): Welcome | undefined {
  const { heard, port, ticket, isKnown, isOpen } = parseJsonRecord(text) ?? {}
  if (typeof heard !== 'number' || typeof port !== 'number' || typeof ticket !== 'string') return undefined
  return { heard, port, ticket, isKnown: isKnown === true, isOpen: isOpen === true }
}
