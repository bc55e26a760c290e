/*
 * Checks when the model is asked for a prediction and when its answer is shown, with a mock in the
 * model's place. The tests play both callers of the class: run reports whether the session works,
 * judge hands over its stored state. Their order matters, since a run must be seen to begin and to
 * stop before judge has a turn to ask about.
 */
import type { SessionRow } from '@marnu/maker-shared/sessionRecords'
import { expect, test, vi } from 'vitest'
import { emptySession } from '../../../stores/sessions/emptySession'
import type { SessionState } from '../../../stores/sessions/types'
import { PromptPredictions } from './PromptPredictions'

const at = (second: number) => new Date(second * 1000).toISOString()
const ended = (more: Partial<SessionState> = {}): SessionState => ({
  ...emptySession('s'),
  row: { agentKind: 'cc', workingDir: '/w', turnStartedAt: at(1), turnEndedAt: at(2) } as SessionRow,
  ...more,
})

function start() {
  const predict = vi.fn(async () => 'go on')
  const predictions = new PromptPredictions(predict)
  const run = (isRunning: boolean) => predictions.trackRuns(() => isRunning, ['s'])
  return { predictions, predict, run, shown: () => predictions.getSnapshot().s }
}

test('a turn that was seen at work is asked about once, when its end is stored', async () => {
  const { predictions, predict, run, shown } = start()
  await predictions.judge(ended())
  expect(predict).not.toHaveBeenCalled()
  run(true)
  run(false)
  const { row } = ended()
  // A start at 3 s with an end at 2 s means that the stored end belongs to an earlier turn. Such a
  // state must not use up the question, so the next judge can still ask.
  await predictions.judge(ended({ row: row && { ...row, turnStartedAt: at(3) } }))
  expect(predict).not.toHaveBeenCalled()
  await predictions.judge(ended())
  await predictions.judge(ended())
  // The revision is the stored end in milliseconds, so at(2) gives 2000.
  const completion = { sessionId: 's', agentKind: 'claude-code', completionRevision: 2000, workingDir: '/w' }
  expect(predict.mock.calls).toEqual([[completion]])
  expect(shown()).toBe('go on')
  run(true)
  expect(shown()).toBeUndefined()
})

test.each<[string, Partial<SessionState>]>([
  ['failed', { error: { message: '', reason: null, canRetry: false } }],
  ['left work in the background', { tasks: { t: {} as SessionState['tasks'][string] } }],
  ['is followed by a waiting message', { pendingQueue: [{} as SessionState['pendingQueue'][number]] }],
])('nobody is asked about a turn that %s', async (_, more) => {
  const { predictions, predict, run } = start()
  run(true)
  run(false)
  await predictions.judge(ended(more))
  // The judge before has used up the ended turn, so even a state with nothing against it asks no
  // more.
  await predictions.judge(ended())
  expect(predict).not.toHaveBeenCalled()
})

test('an answer that comes after the next turn has begun is not shown', async () => {
  const { predictions, run, shown } = start()
  run(true)
  run(false)
  // Not awaited here, so that the question is out and the next run begins before the answer is
  // handled.
  const judged = predictions.judge(ended())
  run(true)
  await judged
  expect(shown()).toBeUndefined()
})
