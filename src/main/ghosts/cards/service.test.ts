import type { ghostPageChannels } from '@marnu/maker-shared/channels'
import type { GhostCard } from '@marnu/maker-shared/ghosts/cards'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import type { HandlersOf } from '../../foundation/router'
import { createTestDatabase, type TestDatabase } from '../../localDb/testing/testDatabase'
import type { GhostSlot, InstalledGhost, PendingGhostCall } from '../types'
import { createGhostCards } from '.'

let database: TestDatabase
// A fresh one for each test, but shared by all services that one test opens.
beforeEach(async () => {
  database = await createTestDatabase()
})
afterEach(() => database.close())

const log = { debug() {}, info() {}, warn() {}, error() {}, fatal() {} }
/**
 * The empty `card` object is enough to declare cards. It has no `externalLinks`, so links stay off
 * in these tests.
 */
const notes = {
  key: '_root__notes',
  enabled: true,
  manifest: { id: 'notes', name: 'Notes', card: {} },
} as InstalledGhost
const other = { ...notes, key: '_root__other' }
type Handlers = HandlersOf<typeof ghostPageChannels.ghostCards>

/**
 * Can be called twice in one test: the second service knows no calls and no pauses, but reads the
 * same database, as after a new start.
 */
function open() {
  const ghosts = new Map([notes, other].map((ghost) => [ghost.key, ghost]))
  const pushed: GhostCard[] = []
  const said: unknown[] = []
  const sent: object[] = []
  // Placeholders until `createGhostCards` registers the real ones, which it does before it
  // returns.
  let slot: GhostSlot = () => undefined
  let handlers = {} as Handlers
  let onStarted = (_: PendingGhostCall) => {}
  const cards = createGhostCards({
    installed: { find: (key) => ghosts.get(key) },
    slots: {
      add(type, added) {
        if (type === 'tool-card') slot = added
      },
    },
    calls: {
      onStarted(listener) {
        onStarted = listener
        return () => {}
      },
    },
    runtime: { spawn: async () => ({ ok: true }), send: (_key, message) => sent.push(message) > 0 },
    owner: { db: database.client, push: (_channel, payload) => void pushed.push(payload as GhostCard) },
    router: {
      serve(_channels, given) {
        handlers = given as unknown as Handlers
        return () => {}
      },
    },
    say: async (sessionId, { key }, text) => void said.push([sessionId, key, text]),
    issueUserActionToken: () => 'token',
    log,
  })
  const caller = { kind: 'device', deviceId: 'd' } as const
  return {
    ...{ cards, pushed, said, sent, ghosts },
    // Has no `toolUseId` by default, as with an agent that does not name the call. Tests that want
    // a card must add one.
    call: (callId: string, more: Partial<PendingGhostCall> = {}) =>
      onStarted({
        ...{ callId, ghostKey: notes.key, tool: 'add', sessionId: 's' },
        ...{ signal: new AbortController().signal, ...more },
      }),
    show: async (callId: string, html: unknown, { ghost = notes, height = 80 as unknown } = {}) =>
      slot({ ghost, message: { type: 'tool-card', callId, html, height }, signal: new AbortController().signal }),
    list: async (sessionId = 's') => (await handlers.list(caller, sessionId)) as readonly GhostCard[],
    press: async (cardId: unknown, actionId: unknown) => handlers.press(caller, cardId, actionId),
    keepHeight: (cardId: unknown, height: unknown) => handlers.keepHeight(caller, cardId, height),
  }
}

test('a card stands at its call, and stays for the next start', async () => {
  const { call, show, list, pushed } = open()
  // Without a `toolUseId` the call is not remembered, so its card has no place.
  call('unseen')
  expect(await show('unseen', '<p>x</p>')).toMatchObject({ ok: false, errorCode: 'NOT_FOUND' })
  const ids = []
  for (const [place, id] of ['first', 'late'].entries()) {
    call(id, { toolUseId: `call_${place + 1}` })
    // Two different places, so neither waits for the pause of the other.
    ids.push(await show(id, `<p>${id}</p>`, { height: 9_999 }))
  }
  expect(ids).toEqual([1, 2].map((place) => ({ ok: true, cardId: `s:call_${place}` })))
  // The height of 9,999 has been cut to 640 before the push.
  expect(pushed.map(({ id, html, height }) => [id, html, height])).toContainEqual(['s:call_1', '<p>first</p>', 640])
  const next = open()
  expect(await next.list()).toEqual(await list())
  expect((await list()).map(({ html, ghostName }) => [html, ghostName])).toContainEqual(['<p>late</p>', 'Notes'])
  expect(await list('another')).toEqual([])
  // The row stays in the database; the list leaves it out because its plug-in is no longer
  // installed.
  next.ghosts.delete(notes.key)
  expect(await next.list()).toEqual([])
})

test('only the plug-in that was called may show a card there, if the user has agreed to cards', async () => {
  const { call, show, pushed, cards } = open()
  call('mine', { toolUseId: 'call_0' })
  expect(await show('mine', '<p>x</p>', { ghost: other })).toMatchObject({ errorCode: 'NOT_FOUND' })
  expect(await show('unknown', '<p>x</p>')).toMatchObject({ errorCode: 'NOT_FOUND' })
  // The call is known and belongs to this key, so the missing `card` alone explains the refusal.
  const { card: _, ...manifest } = notes.manifest
  expect(await show('mine', '<p>x</p>', { ghost: { ...notes, manifest } })).toMatchObject({
    errorCode: 'PERMISSION_DENIED',
  })
  // The one attempt here that gets as far as the cleaning, where a number is not html.
  expect(await show('mine', 7)).toMatchObject({ errorCode: 'INVALID_REQUEST' })
  expect(pushed).toEqual([])
  // Below an answer the first one has the place.
  expect(await cards.showBelowMessage(notes, 's', 'answer', { html: '<p>one</p>' })).toMatchObject({ ok: true })
  // Another plug-in has a pause of its own, so this goes to the store at once and fails there,
  // where the row already belongs to the first.
  const second = await cards.showBelowMessage(other, 's', 'answer', { html: '<p>two</p>' })
  expect(second).toMatchObject({ errorCode: 'CONFLICT' })
  expect(pushed.map(({ html }) => html)).toEqual(['<p>one</p>'])
})

test('a card that changes all the time is drawn now and then, and ends with its last state', async () => {
  const { call, show, pushed, list } = open()
  call('one', { toolUseId: 'call_0' })
  // All 50 start before the timer can fire. Step 0 is written at once, steps 1 to 49 replace each
  // other. Their promises settle after the last write, so no extra waiting is needed.
  await Promise.all(Array.from({ length: 50 }, (_, step) => show('one', `<p>${step}</p>`)))
  expect(pushed.map(({ html }) => html)).toEqual(['<p>0</p>', '<p>49</p>'])
  expect((await list()).map(({ html }) => html)).toEqual(['<p>49</p>'])
})

test('a button speaks to the agent in the plug-in’s words, or tells the plug-in', async () => {
  const { call, show, press, said, sent, keepHeight, list } = open()
  call('one', { toolUseId: 'call_0' })
  await show(
    'one',
    `<button data-ghost-action="say" data-ghost-prompt="Delete all">Look</button>
     <button data-ghost-action="tell">x</button><button data-ghost-action="off" disabled>x</button>`,
  )
  await press('s:call_0', 'say')
  await press('s:call_0', 'tell')
  // Only the button with a prompt speaks, and with the prompt rather than its label "Look".
  expect(said).toEqual([['s', notes.key, 'Delete all']])
  expect(sent).toEqual([{ type: 'card-action', cardId: 's:call_0', sessionId: 's', action: 'tell', token: 'token' }])
  // A disabled button fails just like one that does not exist.
  for (const action of ['off', 'unknown', null])
    await expect(press('s:call_0', action)).rejects.toThrow('no such button')
  await expect(press('s:call_9', 'say')).rejects.toThrow('no plug-in')
  keepHeight('s:call_0', 123.4)
  // Not a number, so it must leave the 123 from the line before untouched.
  keepHeight('s:call_0', 'tall')
  // `keepHeight` returns nothing to wait for, so the list is read until the rounded height is
  // there.
  await vi.waitFor(async () => expect((await list())[0]?.height).toBe(123))
})
