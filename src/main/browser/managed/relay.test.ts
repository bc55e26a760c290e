/*
 * Checks the relay over real web sockets, with a scripted browser at the other end of the pipe.
 * Each order goes from a socket through the relay into `scriptedBrowser`, whose answers name the
 * session they were asked in. That shows whether two programs with the same message id are kept
 * apart.
 */
import { PassThrough } from 'node:stream'
import { recordOf } from '@marnu/maker-shared/records'
import { expect, test } from 'vitest'
import { WebSocket } from 'ws'
import { DevToolsPipe } from './devtoolsPipe'
import { openRelay } from './relay'

/** A browser that gives each program a session, and says in which one it was asked. */
function scriptedBrowser() {
  const [orders, answers] = [new PassThrough(), new PassThrough()]
  let sessions = 0
  orders.on('data', (text) => {
    // Messages on the pipe end with a NUL character, and one chunk may hold several.
    for (const order of String(text).split('\0').filter(Boolean)) {
      const { id, method, sessionId } = JSON.parse(order)
      const isNew = method === 'Target.attachToBrowserTarget'
      const result = isNew ? { sessionId: `root${++sessions}` } : { askedIn: sessionId }
      answers.write(`${JSON.stringify({ id, sessionId, result })}\0`)
      // Plays the event of a new page, marked with the session that asked, so that it should reach
      // that program alone.
      if (method !== 'Target.setAutoAttach') continue
      const params = { sessionId: `page of ${sessionId}` }
      answers.write(`${JSON.stringify({ method: 'Target.attachedToTarget', sessionId, params })}\0`)
    }
  })
  return new DevToolsPipe(orders, answers)
}

const connect = (address: string, headers = {}) =>
  new Promise<WebSocket | 'refused'>((resolve) => {
    // A refusal resolves too instead of rejecting, so that tests can compare it like any other
    // result.
    const socket = new WebSocket(address, { headers })
    socket.on('open', () => resolve(socket)).on('error', () => resolve('refused'))
  })

test('programs with the password share the browser and hear only of their own pages; nobody else comes in', async () => {
  const relay = await openRelay(scriptedBrowser())
  expect(await connect(relay.address, { origin: 'http://localhost' })).toBe('refused')
  // Right but for its last character.
  expect(await connect(relay.address.slice(0, -1))).toBe('refused')
  expect(await connect(new URL('/', relay.address).href)).toBe('refused')
  const heard = await Promise.all(
    [1, 2].map(async () => {
      const socket = await connect(relay.address)
      if (socket === 'refused') throw new Error('the password was refused')
      const messages: Record<string, unknown>[] = []
      const both = new Promise<void>((resolve) => {
        // `push` returns the new length, so this resolves at the second message: the answer and
        // the event.
        socket.on('message', (data) => messages.push(JSON.parse(String(data))) === 2 && resolve())
      })
      // Both programs use id 7; the relay must bring each answer back to its own asker.
      socket.send(JSON.stringify({ id: 7, method: 'Target.setAutoAttach' }))
      await both
      return messages
    }),
  )
  const roots = heard.map(([answer]) => recordOf(answer?.result).askedIn)
  // Sorted, because either socket may have joined first.
  expect(roots.toSorted()).toEqual(['root1', 'root2'])
  expect(heard).toEqual(
    roots.map((root) => [
      { id: 7, result: { askedIn: root } },
      { method: 'Target.attachedToTarget', params: { sessionId: `page of ${root}` } },
    ]),
  )
  relay.close()
})
