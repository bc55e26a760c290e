/*
 * Runs the bridge against a host made of plain functions, with a small channel tree instead of the
 * real one. `build` takes one answer function for requests and synchronous reads alike and returns
 * the bridge together with `emit`, which plays the host's pushes. The tests cover fallback values,
 * subscriptions, the accessibility flag, paths that fail to open, and the bridge over a line to
 * another device.
 */
import { type ChannelTree, push, request, sync } from '@marnu/maker-shared/channels'
import { expect, test, vi } from 'vitest'
import { buildHostBridge } from './hostBridge'

const parseNumber = (value: unknown) => (typeof value === 'number' ? value : undefined)

const channels: ChannelTree = {
  group: {
    count: sync<() => number>('group:count', parseNumber, 0),
    onCount: push<number>('group:counted', { parse: parseNumber }),
  },
  openPath: request('shell:open-path'),
  accessibilitySupport: {
    getSync: sync<() => boolean>('accessibility-support:get-sync', (value) => value !== false, true),
    onChanged: push<boolean>('accessibility-support:changed', {
      parse: (value) => (typeof value === 'boolean' ? value : undefined),
    }),
  },
}

/**
 * An `answer` that throws stands for a failing host: a request then rejects, while a synchronous
 * read throws at once.
 */
function build(answer: (channel: string) => unknown, tree = channels) {
  const listeners = new Map<string, Set<(...values: unknown[]) => void>>()
  const host = {
    request: async (channel: string) => answer(channel),
    send: () => {},
    readSync: (channel: string) => answer(channel),
    on(channel: string, listener: (...values: unknown[]) => void) {
      const all = listeners.get(channel) ?? new Set()
      listeners.set(channel, all.add(listener))
      // Deleting from a set twice does no harm, so a stop function may be called again.
      return () => void all.delete(listener)
    },
  }
  const facts = { platform: 'linux', appVersion: '1', systemLocale: 'en', windowId: 1 } as const
  // biome-ignore lint/suspicious/noExplicitAny: the bridge of these channels has no type of its own
  const bridge: any = buildHostBridge(tree, host, facts)
  return {
    bridge,
    emit(channel: string, ...values: unknown[]) {
      for (const listener of listeners.get(channel) ?? []) listener(...values)
    },
  }
}

test.each([
  ['a good answer', () => 3, 3],
  ['a malformed answer', () => 'three', 0],
  [
    'a failure',
    () => {
      throw new Error('no host')
    },
    0,
  ],
])('a start-up value with %s', (_, answer, expected) => {
  expect(build(answer).bridge.group.count()).toBe(expected)
})

test('a listener hears valid events with their owner until it is taken away', () => {
  const { bridge, emit } = build(() => null)
  const [listener, other] = [vi.fn(), vi.fn()]
  const stop = bridge.group.onCount(listener)
  bridge.group.onCount(other)
  const owner = { dataOwnerId: 'local', ownerGeneration: 2 }
  emit('group:counted', 1, owner)
  emit('group:counted', 'one')
  emit('group:counted', 2, { dataOwnerId: 7 })
  stop()
  stop()
  emit('group:counted', 3)
  // The first call has a valid stamp and passes it on. 'one' doesn't parse and is dropped, 2
  // arrives without its stamp because that one is malformed, and 3 comes after the stop. The other
  // listener hears 1, 2 and 3.
  expect(listener.mock.calls).toEqual([[1, owner], [2]])
  expect(other).toHaveBeenCalledTimes(3)
})

test('accessibility support is known at once and follows its changes', () => {
  const { bridge, emit } = build(() => undefined)
  const listener = vi.fn()
  bridge.accessibilitySupport.onChanged(listener)
  emit('accessibility-support:changed', 'no')
  emit('accessibility-support:changed', false)
  // The `true` comes from the registration itself: the host answers `undefined`, which the parser
  // of `getSync` takes for true. 'no' is dropped by the parser of the push.
  expect(listener.mock.calls).toEqual([[true], [false]])
  expect(bridge.accessibilitySupport.getSync()).toBe(false)
})

const PREFIX = "no answer from 'shell:open-path': Error: "

// Only a reason that stands at the start of the message, or right after the prefix, counts as a
// lost connection. The last case has the same words further inside and gets no `failureKind`.
test.each([
  ['[NOT_FOUND] no such file', undefined],
  [`${PREFIX}reply was never sent`, 'ipc_lifecycle'],
  [`${PREFIX}Render frame was disposed before WebFrameMain could be accessed!`, 'ipc_lifecycle'],
  ['[INTERNAL] the connection to the host broke off', 'ipc_lifecycle'],
  ['a reply was never sent to anybody', undefined],
])('a path that does not open is an answer: %s', async (message, failureKind) => {
  const { bridge } = build(() => {
    throw new Error(message)
  })
  expect(await bridge.openPath('/x')).toEqual({ success: false, error: message, ...(failureKind && { failureKind }) })
})

test('a linked device is asked by the same members, and only for what is offered to devices', async () => {
  const tree: ChannelTree = {
    open: request('open', { callers: 'app-or-device' }),
    own: request('own'),
    onOpen: push('opened', { callers: 'app-or-device' }),
    onOwn: push('owned'),
  }
  const asked: unknown[] = []
  const line = {
    request: async (channel: string, args: readonly unknown[]) => asked.push([channel, ...args]),
    on: (channel: string) => {
      asked.push(channel)
      return () => {}
    },
  }
  // biome-ignore lint/suspicious/noExplicitAny: the bridge of these channels has no type of its own
  const there: any = build(() => null, tree).bridge.bridgeOver(line)
  await there.open(1)
  there.onOpen(() => {})
  // A refused subscription still returns a function to call, and `asked` shows below that nothing
  // reached the line.
  there.onOwn(() => {})()
  await expect(there.own()).rejects.toThrow('[DEVICE_LINK_CHANNEL_NOT_ALLOWED]')
  expect(asked).toEqual([['open', 1], 'opened'])
  // The mark can be read without a call, so a page can find out beforehand what it may not use.
  expect(Object.keys(there).filter((name) => 'isRefused' in there[name])).toEqual(['own', 'onOwn'])
})
