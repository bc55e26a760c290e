/*
 * Covers the clock of a turn, the ways in which a waiting request is settled, and the count and
 * speed of written tokens. Most resolvers here never answer by themselves, so a request stays open
 * until the test dismisses it or changes the mode. The meter gets a clock that the test moves by
 * hand, which makes its numbers exact.
 */
import type { InteractionDecision, PermissionRequest } from '@marnu/maker-shared/interactions'
import { describe, expect, it, onTestFinished, vi } from 'vitest'
import { PendingInteractions } from './pendingInteractions'
import { TokenSpeedMeter } from './tokenSpeed'
import { Turn } from './turn'

it('a turn takes as long as it takes, whatever the clock is set to meanwhile', () => {
  // Only `Date` is faked, so the system time can jump while other clocks run on.
  vi.useFakeTimers({ toFake: ['Date'] })
  onTestFinished(() => void vi.useRealTimers())
  // An hour back would make a duration taken from the system time negative, an hour forward would
  // make it far too long. Each of the two limits below catches one of these.
  for (const change of [-3_600_000, 3_600_000]) {
    const turn = new Turn()
    vi.setSystemTime(Date.now() + change)
    expect(turn.durationMs).toBeGreaterThanOrEqual(0)
    expect(turn.durationMs).toBeLessThan(1000)
  }
})

describe('pending interactions', () => {
  const request = (requestId: string): PermissionRequest => ({
    kind: 'permission',
    requestId,
    toolName: 'Bash',
    input: {},
  })
  const allowed: InteractionDecision = { kind: 'permission', behavior: 'allow' }

  function pending() {
    const dismissed: unknown[] = []
    const interactions = new PendingInteractions({
      log: { warn: () => undefined },
      onDismissed: (dismissal) => dismissed.push(dismissal),
    })
    return { interactions, dismissed }
  }

  it('are denied when nobody can answer', async () => {
    const { interactions } = pending()
    expect(await interactions.ask(request('1'))).toMatchObject({ behavior: 'deny', reason: 'no_resolver_attached' })
    // Throws at once instead of returning a rejected promise; the request must still end in a
    // denial.
    interactions.setResolver(() => {
      throw new Error('window closed')
    })
    expect(await interactions.ask(request('2'))).toMatchObject({ behavior: 'deny', reason: 'resolver_threw' })
    // Requests that failed must not stay behind as waiting.
    expect(interactions.size).toBe(0)
  })

  it('are settled once, by whatever comes first', async () => {
    const { interactions, dismissed } = pending()
    let answer: (decision: InteractionDecision) => void = () => undefined
    interactions.setResolver(() => new Promise((resolve) => (answer = resolve)))
    const first = interactions.ask(request('1'))
    // Gives the resolver a chance to run, so that `answer` is the real one before the request is
    // dismissed.
    await Promise.resolve()
    interactions.dismissAll('deny', 'turn_aborted')
    // The late answer and the second dismissal must change nothing: the first reason stays, and
    // `onDismissed` hears of it once.
    answer(allowed)
    interactions.dismissAll('deny', 'session_closed')
    expect(await first).toMatchObject({ behavior: 'deny', reason: 'turn_aborted' })
    expect(dismissed).toEqual([{ requestId: '1', reason: 'turn_aborted', resolvedAs: 'deny' }])
  })

  it('can be allowed together, but for questions and what must be asked', async () => {
    const { interactions } = pending()
    interactions.setResolver(() => new Promise(() => undefined))
    const answers = [
      interactions.ask(request('1')),
      interactions.ask(request('2'), { mustAsk: true }),
      interactions.ask({ kind: 'ask_user_question', requestId: '3', questions: [] }),
      interactions.ask({ kind: 'plan_review', requestId: '4', plan: '', planFilePath: '' }),
    ]
    // Allowing all together reaches the plain permission and the plan. The request with `mustAsk`
    // is denied, and the question is dismissed without answers, as nobody can allow an answer.
    interactions.dismissAll('allow', 'permission_mode_changed_to_bypassPermissions')
    expect(await Promise.all(answers)).toMatchObject([
      allowed,
      { behavior: 'deny' },
      { answers: {}, dismissed: true },
      { kind: 'plan_review', behavior: 'allow' },
    ])
  })
})

it('measures how fast an agent writes, and counts what it has written', () => {
  let time = 0
  const meter = new TokenSpeedMeter(() => time)
  // Ten pieces of 40 bytes a second, at 4 bytes per token, make 100 tokens a second.
  const write = (seconds: number) => {
    for (let piece = 0; piece < seconds * 10; piece++) {
      meter.add('x'.repeat(40))
      time += 100
    }
  }
  write(3)
  // Samples are taken every 500 ms, the first at 0 with 10 tokens and the last at 2500 with 260:
  // 250 tokens in 2.5 seconds. The count also includes the pieces after the last sample.
  expect([meter.outputTokens, meter.tokenSpeed]).toEqual([300, 100])
  // The exact number replaces the guess of 300, and the samples are cleared.
  meter.finish(320)
  time += 60_000 // a tool runs
  expect([meter.outputTokens, meter.tokenSpeed]).toEqual([320, 0])
  write(2)
  meter.begin() // the stream broke off
  write(2)
  // The 200 tokens of the broken stream are dropped: 320 and the 200 written after it make 520.
  expect([meter.outputTokens, meter.tokenSpeed]).toEqual([520, 100])
})

it('full access allows the command that waits for it, and neither a plan nor a question', async () => {
  const pending = new PendingInteractions({ log: { warn() {} }, onDismissed() {} })
  pending.setResolver(() => new Promise(() => {}))
  const asked = pending.ask({ kind: 'permission', requestId: 'command', toolName: 'Bash', input: {} })
  // Not awaited, since neither the plan nor the question is settled in this test.
  void pending.ask({ kind: 'plan_review', requestId: 'plan', plan: 'Do it.', planFilePath: '' })
  void pending.ask({ kind: 'ask_user_question', requestId: 'question', questions: [] })
  // Unlike `dismissAll` with "allow", a change of mode leaves the plan waiting.
  pending.changeMode('bypassPermissions')
  await expect(asked).resolves.toMatchObject({ behavior: 'allow' })
  expect(pending.size).toBe(2)
})
