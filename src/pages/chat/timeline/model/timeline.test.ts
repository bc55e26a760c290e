/*
 * Checks how messages become grouped timeline items and rows, from folding finished work to
 * marking stops and forks. The helpers build messages on a shared fake clock, and `outline`
 * shortens the items to strings, so an expectation shows the grouping at a glance. Expected
 * durations rest on that clock, so the order in which a test creates its messages matters. The
 * tests on streaming compare objects by identity, since unchanged rows must be the very same
 * objects.
 */
import type { SessionMessage } from '@marnu/maker-shared/sessionRecords'
import { beforeEach, expect, test } from 'vitest'
import { isThought, joinThoughts, thinkingTime } from './thoughts'
import type { TimelineItem } from './timelineItems'
import { createTimelineMemo } from './timelineMemo'
import { timelineRows, withForkOrigin } from './timelineRows'

/**
 * Moves on by one second with each message and starts anew before each test.
 */
let time = 0
beforeEach(() => {
  time = Date.parse('2030-01-01T00:00:00Z')
})

/**
 * The content defaults to the client id, so a message counts as non-blank unless a test says
 * otherwise. Fields in `more` win.
 */
function message(role: string, clientId: string, more: Partial<SessionMessage> = {}): SessionMessage {
  time += 1000
  return { clientId, role, content: clientId, createdAt: new Date(time).toISOString(), ...more }
}

/**
 * A call takes two messages and so two seconds: its use and then its result.
 */
function call(id: string, toolName = 'Read', more: Partial<SessionMessage> = {}): SessionMessage[] {
  const content = JSON.stringify({ toolUseId: id, toolName, input: { file_path: `/a/${id}.ts` } })
  return [
    message('tool_use', `use-${id}`, { content, toolUseId: id, ...more }),
    message('tool_result', `result-${id}`, { toolUseId: id, ...more }),
  ]
}

/** Items in short: a group as its children in brackets. */
function outline(items: readonly TimelineItem[]): readonly string[] {
  // Calls of one segment are joined by "+", and a group that still runs has "live" before its
  // bracket.
  return items.map((item) => {
    if (item.type === 'message') return item.message.clientId
    if (item.type === 'tool_segment') return item.toolCalls.map(({ message }) => message.clientId).join('+')
    if (item.type === 'agent_task') return `agent ${item.toolCall.message.clientId}`
    return `${item.isStreaming ? 'live' : ''}[${outline(item.children).join(' ')}]`
  })
}

const show = (messages: readonly SessionMessage[], running = false) => outline(createTimelineMemo()(messages, running))

test('a finished turn reads as its work and its answer', () => {
  const turn = [
    message('user', 'ask'),
    message('thinking', 'why'),
    message('assistant', 'first I look'),
    ...call('a'),
    ...call('b'),
  ]
  // The inner bracket is a group within the group: the thought was work of its own before the text
  // that followed it.
  expect(show([...turn, message('assistant', 'answer')])).toEqual([
    'ask',
    '[[why] first I look [use-a+use-b]]',
    'answer',
  ])
  // While it runs, what the agent says stays in sight.
  expect(show(turn, true)).toEqual(['ask', '[why]', 'first I look', 'live[use-a+use-b]'])
})

test('results, errors and questions never disappear in a summary', () => {
  const report = `# Report\n${'- found\n'.repeat(8)}`
  expect(
    show([
      message('user', 'ask'),
      ...call('a'),
      message('assistant', 'report', { content: report }),
      ...call('b'),
      message('error', 'failed'),
      message('assistant', 'answer'),
    ]),
  ).toEqual(['ask', '[use-a]', 'report', '[use-b]', 'failed', 'answer'])
})

test('thoughts that follow each other are one step, and none is lost', () => {
  const thoughts = ['one', 'two', 'three'].map((id) => message('thinking', id, { thinkingDurationMs: 1000 }))
  // The first item is the user's message, which `slice(1)` drops.
  const [group] = createTimelineMemo()(
    [message('user', 'ask'), ...thoughts, ...call('a'), message('thinking', 'b')],
    true,
  ).slice(1)
  // Anything but a group gives no steps, so the next expectation fails instead of passing
  // unnoticed.
  const steps = joinThoughts(group?.type === 'work_group' ? group.children : [])
  // The last thought is a step of its own because a call stands between it and the others.
  expect(steps.map(outline)).toEqual([['one', 'two', 'three'], ['use-a'], ['b']])
  expect(thinkingTime(steps[0]?.filter(isThought) ?? [])).toBe(3000)
})

test('a subagent is a step of its own', () => {
  // The subagent stays within the group but parts the calls around it, which would otherwise read
  // `use-a+use-b`.
  const turn = [message('user', 'ask'), ...call('a'), ...call('task', 'Task'), ...call('b')]
  expect(show([...turn, message('assistant', 'done')])).toEqual(['ask', '[use-a agent use-task use-b]', 'done'])
})

test('only the row of the growing message changes', () => {
  // The same memo has to serve all three calls, as it is what hands back earlier objects.
  const memo = createTimelineMemo()
  const before = [message('user', 'ask'), ...call('a'), message('assistant', 'text', { isStreaming: true })]
  const first = timelineRows(memo(before, true), true, false, false)
  const grown = [...before.slice(0, -1), { ...(before.at(-1) as SessionMessage), content: 'text and more' }]
  const second = timelineRows(memo(grown, true), true, false, false)
  // Compared with `===`, so a row rebuilt with equal content would fail. Only the third row, whose
  // text grew, may be new.
  expect(second.map((row, index) => row === first[index])).toEqual([true, true, false, true])
  // A new message leaves the others alone, too.
  const third = timelineRows(memo([...grown, ...call('b')], true), true, false, false)
  // Only the first three rows are compared, as the new call changes what follows them.
  expect(third.slice(0, 3).map((row, index) => row === second[index])).toEqual([true, true, true])
})

test('a thought that grows within its group leaves the steps before it as they are', () => {
  const memo = createTimelineMemo()
  const thought = message('thinking', 'hm', { isStreaming: true })
  const before = [message('user', 'ask'), ...call('a'), thought]
  const stepsOf = (messages: readonly SessionMessage[]) => {
    const group = memo(messages, true)[1]
    return group?.type === 'work_group' ? group.children : []
  }
  // The first step is the call's segment, and the thought that grows is the second.
  const [steps] = stepsOf(before)
  const grown = { ...thought, content: 'hm, so' }
  const after = stepsOf(before.with(-1, grown))
  expect(after[0]).toBe(steps)
  expect(after[1]).toMatchObject({ message: grown })
  // Its end counts for the whole group.
  const finished = { ...grown, isStreaming: false, thinkingFinishedAtMs: time + 5000 }
  // The call starts at second 2 and the thought at second 4. The thought ends five seconds later,
  // at second 9, so the group lasts 7000 ms.
  expect(memo(before.with(-1, finished), true)[1]).toMatchObject({ durationMs: 7000 })
})

test('work takes no longer than its turn did, whatever the clock was set to meanwhile', () => {
  const before = [message('user', 'ask'), ...call('a')]
  // Sets the clock ahead by ten minutes, so the answer is stamped 601 seconds after the last
  // result. The turn's own 9000 ms must win over that.
  time += 600_000
  const agentMeta = { turnUsageDetails: { turnDurationMs: 9000, totalTokens: 1 } }
  const items = createTimelineMemo()([...before, message('assistant', 'answer', { agentMeta })], false)
  expect(items[1]).toMatchObject({ durationMs: 9000 })
})

test('a stop is told once, behind the last step of its turn', () => {
  const stopped = { agentMeta: { turnStopped: true } }
  // Gives the indexes of the rows that carry the mark for a stop.
  const marked = (messages: readonly SessionMessage[], hasError = false) =>
    timelineRows(createTimelineMemo()(messages, false), false, hasError, false).flatMap((row, index) =>
      row.type === 'item' && row.isStopped ? [index] : [],
    )
  const first = [message('user', 'ask'), message('assistant', 'I begin', stopped), ...call('a')]
  // The rows are the question, the text, a group, the second question and a group. Each turn is
  // marked at its last row, 2 and 4, though the flag sits on an earlier message.
  expect(marked([...first, message('user', 'go on', stopped), ...call('b'), ...call('c')])).toEqual([2, 4])
  // A steering message doesn't begin a turn, so the mark waits for the group behind it at row 3.
  const joining = message('user', 'by the way', { agentMeta: { delivery: 'steer' } })
  expect(marked([message('user', 'ask', stopped), ...call('d'), joining, ...call('e')])).toEqual([3])
  // The app was closed, which an error says.
  expect(marked([...first, message('error', 'closed')])).toEqual([])
  // An error told outside the messages holds the mark back just as an error message does.
  expect(marked(first, true)).toEqual([])
})

test('a copied conversation ends where the session was made', () => {
  const copied = [message('user', 'ask'), message('assistant', 'answer')]
  // Half a second after the last copied message, and so half a second before the next one that the
  // test makes.
  const forkedAt = new Date(time + 500).toISOString()
  const keysOf = (messages: readonly SessionMessage[]) =>
    withForkOrigin(timelineRows(createTimelineMemo()(messages, false), false, false, false), forkedAt).map(
      (row) => row.type,
    )
  expect(keysOf(copied)).toEqual(['item', 'item'])
  const own = message('user', 'and now')
  // The mark needs both sides: it stands before the first own message, and is left out when
  // nothing was copied.
  expect([keysOf([...copied, own]), keysOf([own])]).toEqual([['item', 'item', 'forked', 'item'], ['item']])
})
