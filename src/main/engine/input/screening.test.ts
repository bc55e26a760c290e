/*
 * Runs whole conversations through a started app to pin down how a hook that screens inputs and
 * the input queue work together. start restores the queue of session s1, installs a screen and
 * adds two helpers: send queues inputs, and answer ends the running turn. The tests then compare
 * what the agent received with what still waits, what is shown and what the disk holds. They cover
 * holding back, rewriting, stopping in the middle of a ruling, and a restart from a copied disk.
 */
import { authorityOf, passOn } from '@marnu/maker-shared/authority'
import type { QueuedAgentInput } from '@marnu/maker-shared/inputQueue'
import { expect, test } from 'vitest'
import { done, say } from '../testing/fakeAgent'
import { settled } from '../testing/fakeClock'
import { inputOf, startApp } from './app.testing'

const guard = { pluginId: '_root__guard', name: 'Guard' }

/** Keeps keys back, and changes what is rude. */
async function rule(_sessionId: string, input: QueuedAgentInput): Promise<QueuedAgentInput | null> {
  const { authority, persistedContent, text } = input
  // This check comes before the one for '!!', so a text with both is held back and not rewritten.
  if (text.includes('sk-')) return { ...input, heldBackBy: { name: 'Guard', reason: 'a key' } }
  // Null means no objection: the input goes on as it was.
  if (!text.includes('!!')) return null
  // The wording and authority from before the change travel along, since the spread below replaces
  // both the text and the authority.
  const original = { authority, persistedContent }
  return { ...input, text: '@notes please', authority: passOn('plugin', authority), sourcePlugin: guard, original }
}

/**
 * The parameters of rule plus an optional callback, so that rule itself fits as a screen without
 * taking the callback.
 */
type Screen = (
  ...[sessionId, input, tellWait]: [...Parameters<typeof rule>, tellWait?: (who: string) => void]
) => ReturnType<typeof rule>

async function start(screen: Screen = rule) {
  const app = startApp({ permissionMode: 'bypassPermissions' })
  await app.coordinator.ensureQueueRestored('s1')
  app.coordinator.hooks.screenInput.set(screen)
  // The inputs are queued in one go before anything settles: the first becomes the active turn at
  // once, and the others wait behind it.
  const send = async (...inputs: readonly QueuedAgentInput[]) => {
    for (const input of inputs) app.coordinator.enqueue('s1', input)
    await settled()
  }
  // Ends the running turn with a short reply, then waits until the queue has acted on that.
  const answer = async () => {
    app.agent.handle.emit(say('Hi'), done())
    await settled()
  }
  return { ...app, send, answer }
}

test('what is held back stays with its reason, lets others pass, and goes once the user has changed it', async () => {
  const { coordinator, send, answer, received, shown, disk } = await start()
  // The first input is held back at the head of the queue, and must not block the second.
  await send(inputOf('my key is sk-1'), inputOf('hello'))
  await answer()
  expect(received()).toEqual(['hello'])
  expect(disk.rows).toEqual(['hello'])
  const [waiting] = coordinator.getProjection('s1').pendingQueue
  expect(waiting).toMatchObject({ isHeld: true, heldBackBy: { name: 'Guard', reason: 'a key' } })

  // Let go as it is, it comes back.
  coordinator.setHeld('s1', 'my key is sk-1', false)
  // Letting go only lifts the hold. The text still contains the key, so the next look holds it
  // back again, and nothing new reaches the agent.
  await settled()
  expect(shown()).toEqual({ waiting: ['my key is sk-1'] })
  coordinator.updateContent('s1', 'my key is sk-1', inputOf('my key is safe'))
  await settled()
  expect(received()).toEqual(['hello', 'my key is safe'])
})

test('whoever wrote it elsewhere hears why, and nothing of it is left', async () => {
  const { coordinator, shown } = await start()
  const input = inputOf('sk-2', { authority: authorityOf('chat'), origin: { kind: 'im', channel: 'telegram' } })
  coordinator.enqueue('s1', input)
  const end = await coordinator.follow('s1', 'sk-2')
  // The message joins the name and the reason of the ruling, and wasTaken is false because the
  // agent was never given the input.
  expect(end).toEqual({ kind: 'error', wasTaken: false, message: 'Guard: a key', reason: 'HELD_BACK' })
  expect(shown()).toEqual({})
})

test('what was changed is no word of the user any more, and its turn may do less', async () => {
  const { agent, host, send, received } = await start()
  await send(inputOf('do it!!'))
  expect(received()).toEqual(['[由插件 “Guard” (plugin_id: _root__guard) 发送]\n@\u2060notes please'])
  // The session starts with bypassPermissions, but the turn runs with the narrower rights of the
  // plugin's words.
  expect(host.getSession('s1')?.rights).toEqual({ trust: 'others', reach: 'auto', isUnasked: true })
  expect(agent.handle.calls).toContain('setPermissionMode auto')
})

test('no way leads past it: not into the running turn, and not along with the next message', async () => {
  const { coordinator, send, answer, received, shown } = await start()
  await send(inputOf('build'), inputOf('use sk-3'))
  // True says only that the wish to join was accepted. The ruling comes later and puts the input
  // back among the waiting ones.
  expect(coordinator.joinTurn('s1', 'use sk-3')).toBe(true)
  await settled()
  expect(shown()).toEqual({ active: 'build', waiting: ['use sk-3'] })
  await answer()

  // The user stops while it is being looked at.
  coordinator.enqueue('s1', inputOf('or sk-4'))
  await coordinator.stop('s1')
  await send(inputOf('go on'))
  expect(received()).toEqual(['build', 'go on'])
  expect(coordinator.getProjection('s1').pendingQueue.every(({ isHeld }) => isHeld)).toBe(true)
})

test('what was still being looked at when the app was killed is looked at by the next start', async () => {
  // A promise that never settles keeps the ruling open up to the moment the app is gone.
  const { coordinator, disk, send } = await start(async (sessionId, input) =>
    input.text.includes('sk-') ? new Promise(() => {}) : rule(sessionId, input),
  )
  await send(inputOf('build'), inputOf('use sk-6'))
  expect(coordinator.joinTurn('s1', 'use sk-6')).toBe(true)
  await settled()

  // The second app starts from a copy of the disk as it was at that moment, so what the first one
  // still writes can't reach it.
  const next = startApp({ disk: structuredClone(disk) })
  // The screen has to be in place before the queues are restored, or a restored input could go out
  // without a look.
  next.coordinator.hooks.screenInput.set(rule)
  await next.coordinator.restoreQueues()
  next.coordinator.retryLastError('s1')
  await settled()
  expect(next.received().join()).not.toContain('sk-6')
  expect(next.coordinator.getProjection('s1').pendingQueue).toMatchObject([{ heldBackBy: { reason: 'a key' } }])
})

test('what was stopped while it was being looked at comes back once, however often the user goes on', async () => {
  // Collects the open rulings, so that the test decides when they arrive: after two stops and two
  // further messages.
  const rulings: (() => void)[] = []
  const { coordinator, send, received } = await start(async (sessionId, input) => {
    if (input.text.includes('sk-')) await new Promise<void>((resolve) => rulings.push(resolve))
    return rule(sessionId, input)
  })
  await send(inputOf('use sk-5'))
  await coordinator.stop('s1')
  await send(inputOf('go on'))
  await coordinator.stop('s1')
  await send(inputOf('now'))
  for (const settle of rulings) settle()
  await settled()
  // Only the end is matched, as stopped messages may come along in front of the new one.
  expect(received().at(-1)).toMatch(/now$/)
  expect(coordinator.getProjection('s1').pendingQueue.map(({ text }) => text)).toEqual(['use sk-5'])
})

test('what was stopped while the user read who looks at it stays in sight, and goes when the user lets it', async () => {
  // The callback may use received, although start returns it, because it first runs when an input
  // is sent.
  const { coordinator, send, answer, received, shown } = await start(async (_, { text }, tellWait) => {
    // The first look at 'slow' never ends. Once the agent has received something, a second look
    // lets it pass.
    if (text !== 'slow' || received().length) return null
    tellWait?.('Guard')
    return new Promise(() => {})
  })
  await send(inputOf('slow'))
  await coordinator.stop('s1')
  expect(shown()).toEqual({ waiting: ['slow'] })
  await send(inputOf('go on'))
  await answer()
  expect(received()).toEqual(['go on'])
  coordinator.setHeld('s1', 'slow', false)
  await settled()
  expect(received()).toEqual(['go on', 'slow'])
})

test('what was changed waits where its turn would end what the user has begun', async () => {
  const { agent, clock, send, answer, received } = await start()
  await send(inputOf('watch it'))
  // Switches both flags of the fake agent together: work is open in the background, and narrower
  // rights would end it.
  const work = (isOpen: boolean) =>
    Object.assign(agent.handle, { endsWorkWhenNarrowed: isOpen, backgroundTask: isOpen })
  work(true)
  await answer()
  await send(inputOf('do it!!'))
  expect(received()).toEqual(['watch it'])
  work(false)
  // Nobody tells the queue that the work is over; it finds out when it looks again after a while.
  await clock.advance(1000)
  await settled()
  expect(received()).toHaveLength(2)
})

test('what is stopped before the user has read of that stands in the conversation, and goes along with the next message', async () => {
  const { coordinator, send, received, shown, disk } = await start()
  coordinator.enqueue('s1', inputOf('never mind'))
  await coordinator.stop('s1')
  await settled()
  // Nothing is shown as active or waiting, yet the row is written, so the text is not lost from
  // sight.
  expect([shown(), disk.rows]).toEqual([{}, ['never mind']])
  await send(inputOf('go on'))
  expect(received().join()).toMatch(/never mind[\s\S]*go on/)
})
