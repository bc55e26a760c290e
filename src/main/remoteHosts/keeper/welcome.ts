import type { Duplex } from 'node:stream'
import { parseJsonRecord } from '@marnu/maker-shared/records'
import type { Greeting, Welcome } from './protocol'

const LIMIT_MS = 15_000
const MAX_BYTES = 4096

/** Says who speaks, and hears how it stands there. What follows stays in the stream. */
export function greet(socket: Duplex, greeting: Greeting): Promise<Welcome> {
  return new Promise((resolve, reject) => {
    let given = Buffer.alloc(0)
    const fail = (error: Error) => {
      clearTimeout(late)
      socket.destroy()
      reject(error)
    }
    const late = setTimeout(() => fail(new Error('the keeper did not answer')), LIMIT_MS)
    const gone = () => fail(new Error('the connection to the keeper broke'))
    const read = (bytes: Buffer) => {
      given = Buffer.concat([given, bytes])
      const end = given.indexOf(10)
      if (end < 0 && given.length <= MAX_BYTES) return
      socket.off('data', read).off('close', gone).pause()
      const welcome = readWelcome(given.subarray(0, Math.max(end, 0)).toString('utf8'))
      if (!welcome) return fail(new Error('the keeper has said something else'))
      clearTimeout(late)
      const rest = given.subarray(end + 1)
      if (rest.length) socket.unshift(rest)
      resolve(welcome)
    }
    socket.on('error', () => undefined)
    socket.on('data', read).once('close', gone)
    socket.write(`${JSON.stringify(greeting)}\n`)
  })
}

export function readWelcome(text: string): Welcome | undefined {
  const { heard, port, ticket, isKnown, isOpen } = parseJsonRecord(text) ?? {}
  if (typeof heard !== 'number' || typeof port !== 'number' || typeof ticket !== 'string') return undefined
  return { heard, port, ticket, isKnown: isKnown === true, isOpen: isOpen === true }
}
