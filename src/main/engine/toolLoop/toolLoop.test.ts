/*
 * Drives a tool loop monitor with invented calls on a fake clock and checks which patterns it
 * reports and what a reviewer changes about that. `loopOf` sends each call as two events with the
 * same id, lets time pass between them, and hands back what `onReviewedStop` received. The last
 * test needs no monitor: it looks at the text that describes the calls.
 */
import type { SessionEvent } from '@marnu/maker-shared/agentEvents'
import { expect, test, vi } from 'vitest'
import type { ToolLoopDetection } from '../session/turnControl'
import { FakeClock } from '../testing/fakeClock'
import { createToolLoopMonitors, type ReviewToolLoop } from '.'
import { describeEvidence, quoteInput } from './loopEvidence'

interface Call {
  readonly command: string
  readonly output?: string
  readonly takesMs?: number
  readonly subagent?: string
}

const logger = { debug() {}, info() {}, warn() {}, error() {}, fatal() {} }

test('a long number, or a long gap, in an output holds nobody up', async () => {
  // Long runs of digits, spaces or times are the worst case for a pattern that starts anew at each
  // character: the search would grow with the square of the length. Only the first call has such
  // an output, and the commands all differ, so no loop may be found.
  for (const output of ['9'.repeat(400_000), `1${' '.repeat(400_000)}x`, '1:23'.repeat(100_000)]) {
    expect(await loopOf((index) => ({ command: `${index}`, output: index ? '' : output }))).toBeUndefined()
  }
})

async function loopOf(
  callAt: (index: number) => Call,
  review: ReviewToolLoop = async () => 'stop',
): Promise<ToolLoopDetection | undefined> {
  const clock = new FakeClock()
  let found: ToolLoopDetection | undefined
  const monitor = createToolLoopMonitors(
    clock,
    review,
  )({
    context: () => ({ sessionId: 's1', agentKind: 'codex', model: 'm' }),
    onReviewedStop: (loop) => (found = loop),
    logger,
  })
  // 200 calls lie far above the guard's limits of 25 and 40, which leaves room for reviews that
  // let the turn go on. The first detection ends the run.
  for (let index = 0; index < 200 && !found; index++) {
    const { command, output = 'same', takesMs = 10, subagent } = callAt(index)
    const about = { source: 'codex', ...(subagent && { agentMeta: { parentUuid: subagent } }) }
    const toolUseId = `t${index}`
    // The keys change places from call to call, so a run is found only as long as their order
    // doesn't count.
    const input = index % 2 ? { command, cwd: '/' } : { cwd: '/', command }
    monitor.observe({ type: 'tool_use', data: { toolUseId, toolName: 'Bash', input }, ...about } as SessionEvent)
    // The time that passes between the two events is the call's duration.
    await clock.advance(takesMs)
    monitor.observe({ type: 'tool_result_full', data: { toolUseId, fullText: output }, ...about } as SessionEvent)
  }
  return found
}

const oneOf =
  (...commands: readonly string[]) =>
  (index: number) => ({ command: commands[index % commands.length] ?? '' })

// Times are cut out of an output before it is compared: `12:30:10 3 errors in 0.0s` keeps only `3
// errors in`, whereas the number in `7 errors` stays and breaks the run. A call of 60,000 ms
// exceeds the guard's 5,000 and empties its list. Twenty agents share 200 calls, ten each, which
// is below 25.
test.each<[string, (index: number) => Call, string | undefined]>([
  ['the same call again and again', oneOf('make'), 'consecutive'],
  ['two calls back and forth', oneOf('make', 'ls'), 'pingpong'],
  ['a small circle', oneOf('make', 'ls', 'cat x'), 'rotation'],
  ['a call whose result changes', (index) => ({ command: 'make', output: `${index} errors` }), undefined],
  [
    'a call that takes a bit longer or shorter',
    (index) => ({ command: 'make', output: `12:30:${10 + (index % 50)} 3 errors in 0.${index}s` }),
    'consecutive',
  ],
  ['a log that is looked at', oneOf("bash -lc 'tail -n 50 app.log'"), undefined],
  ['a log that is followed', oneOf('tail -f app.log'), 'consecutive'],
  ['a removal behind a look at a log', oneOf('tail -5 a.log && rm a.log'), 'consecutive'],
  ['someone who waits in between', (index) => ({ command: 'check', takesMs: index % 2 ? 10 : 60_000 }), undefined],
  ['many agents that do the same once each', (index) => ({ command: 'make', subagent: `a${index % 20}` }), undefined],
])('%s', async (_, callAt, reason) => {
  expect((await loopOf(callAt))?.reason).toBe(reason)
})

test('a turn goes on when a reviewer says so, but not for ever', async () => {
  const review = vi.fn<ReviewToolLoop>(async () => 'continue')
  expect(await loopOf(oneOf('make'), review)).toMatchObject({ reason: 'consecutive' })
  // The third `continue` is the last one that helps: after it the loop is reported without a
  // question.
  expect(review).toHaveBeenCalledTimes(3)
  const failing = vi.fn<ReviewToolLoop>().mockRejectedValue(new Error('no model'))
  expect(await loopOf(oneOf('make'), failing)).toMatchObject({ reason: 'consecutive' })
  // A review that rejects counts as a stop at once and isn't repeated.
  expect(failing).toHaveBeenCalledTimes(1)
})

test('the reviewer sees when the calls were made, and no credentials', () => {
  const call = { toolName: 'Bash', output: 'done', isError: false }
  const seen = describeEvidence([
    { ...call, input: { command: 'x', password: 'hunter2', token: null }, startedAt: 1000, finishedAt: 3000 },
    { ...call, input: 'make', isError: true, startedAt: 6000, finishedAt: 6000 },
  ])
  // Times count from the start of the first call: 6000 - 1000 ms gives +5s, and 3000 - 1000 ms a
  // duration of 2s.
  expect(seen).toContain('#1 t=+0s duration=2s tool="Bash"')
  expect(seen).toContain('#2 t=+5s duration=0s tool="Bash" (error)')
  expect(seen).not.toContain('hunter2')
  // In a list of arguments no key marks the secret, so the one after `--password` is hidden.
  expect(quoteInput(['login', '--password', 'hunter2', 'x'])).toBe('["login","--password","[REDACTED]","x"]')
  expect(quoteInput({ token: null })).toBe('{"token":null}')
})
