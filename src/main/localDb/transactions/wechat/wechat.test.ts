/*
 * Runs the named transactions against a new database for each test and compares both what they
 * return and the rows they leave. Epoch e1 starts active at cursor c0, and a plain commit moves it
 * to c1, so a second plain commit is refused unless the test passes other cursors. The helpers
 * fill in valid arguments, and a test overrides just what it is about. Times are small numbers: by
 * default a message is received at 10 and expires at 100.
 */
import type { Database } from 'better-sqlite3'
import { afterEach, beforeEach, describe, expect, test } from 'vitest'
import { createTestDatabase } from '../../testing/testDatabase'
import { runNamedTransaction, type TransactionArgs, type TransactionName, type TransactionResult } from '..'

let connection: Database
beforeEach(async () => {
  connection = (await createTestDatabase()).connection
  activate('e1', null)
})
afterEach(() => connection.close())

const run = <Name extends TransactionName>(name: Name, args: TransactionArgs<Name>) =>
  runNamedTransaction(connection, name, args) as TransactionResult<Name>
/**
 * The default cursor has to match the expectedCursor in commit, or no first batch would be taken.
 */
const activate = (bindingEpoch: string, expectedActiveEpoch: string | null, initialCursor = 'c0') =>
  run('wechatActivateBindingEpoch', { bindingEpoch, expectedActiveEpoch, initialCursor, now: 1 })
/**
 * Raw rows are pairs of id and status, which fromEntries turns into one object, in the order of
 * storing.
 */
const statuses = () =>
  Object.fromEntries(connection.prepare('SELECT id, status FROM wechat_inbox ORDER BY rowid').raw().all() as never[])
const count = (table: string) => connection.prepare(`SELECT count(*) FROM ${table}`).pluck().get()

type Batch = TransactionArgs<'wechatCommitPollBatch'>
const context = { nonce: 'n', ciphertext: 'c', tag: 't' }
/**
 * The platform id follows from the id, so two messages count as the same one only where a test
 * says so.
 */
const message = (id: string, more: Partial<Batch['messages'][number]> = {}): Batch['messages'][number] => ({
  id,
  platformMessageId: `message:${id}`,
  platformSeq: 1,
  peerId: 'ada',
  receivedAt: 10,
  platformCreatedAt: 10,
  expiresAt: 100,
  payloadJson: '{}',
  context,
  ...more,
})
/**
 * Whatever is in more comes last and wins: when it has messages, the ids given first are not used.
 */
const commit = (ids: readonly string[], more: Partial<Batch> = {}) =>
  run('wechatCommitPollBatch', {
    ...{ bindingEpoch: 'e1', expectedCursor: 'c0', nextCursor: 'c1', now: 10, maxQueuedTasks: 10 },
    messages: ids.map((id) => message(id)),
    ...more,
  })
/**
 * Has no mediaJson; readOutbox has to fill it in before insertOutbox can bind it.
 */
const chunk = (chunkIndex: number, id = `part-${chunkIndex}`) =>
  ({ id, clientId: id, kind: 'final', chunkIndex, text: id }) as const
const task = (taskId: string, bindingEpoch = 'e1') => ({ bindingEpoch, taskId })
/** An answer that a chat waits for. */
const addReply = (id: string) =>
  connection
    .prepare(
      `INSERT INTO im_replies (client_id, session_id, channel, bot_context_id, user_id, created_at)
       VALUES (?, 's', 'wechat', 'bot', 'ada', 1)`,
    )
    .run(id)
/** Leases the next one and lets an agent have it. */
const begin = (now = 10) => {
  const { id = '' } = run('wechatLeaseNextTask', { bindingEpoch: 'e1', now, leaseUntil: now + 5 }) ?? {}
  run('wechatMarkAccepted', task(id))
  return id
}

describe('an epoch', () => {
  test('becomes active only from the one that the caller saw, and goes on at its own cursor', () => {
    expect(activate('e2', null)).toEqual({ activated: false, previousActiveEpoch: 'e1', activeBindingEpoch: 'e1' })
    expect(activate('e2', 'e1')).toEqual({ activated: true, previousActiveEpoch: 'e1', activeBindingEpoch: 'e2' })
    // Back in e1, the cursor is still c0 and not the one given here, which is why the plain commit
    // below succeeds.
    activate('e1', 'e2', 'ignored')
    expect(commit(['a'])).toMatchObject({ committed: true })
  })

  test('ends its messages when it is closed, and goes with all that is left', () => {
    // The ids tell how far each one gets. Every lease takes the oldest that is free, so the steps
    // below reach answered, running and leased in turn, and waiting is never touched.
    commit(['answered', 'running', 'leased', 'waiting'])
    begin()
    run('wechatCommitTerminal', { ...task('answered'), now: 10, outbox: [chunk(0)] })
    begin()
    run('wechatLeaseNextTask', { bindingEpoch: 'e1', now: 10, leaseUntil: 20 })
    expect(() => run('wechatUnbindCleanup', { bindingEpoch: 'e1' })).toThrow(
      'active binding epoch must be closed first',
    )

    expect(run('wechatCloseBindingEpoch', { bindingEpoch: 'e1', now: 20 })).toEqual({ closed: true })
    // A stored answer outlives the closing. What an agent was working on is interrupted, and what
    // no agent had accepted is cancelled.
    const ended = {
      ...{ answered: 'delivery_pending', running: 'interrupted' },
      ...{ leased: 'cancelled', waiting: 'cancelled' },
    }
    expect(statuses()).toEqual(ended)
    // Closing a second time changes no message.
    run('wechatCloseBindingEpoch', { bindingEpoch: 'e1', now: 21 })
    expect(statuses()).toEqual(ended)
    expect(run('wechatMarkAccepted', task('leased'))).toBe(false)

    run('wechatUnbindCleanup', { bindingEpoch: 'e1' })
    // The cleanup also takes the answered message, together with its part that was never sent.
    expect(['wechat_inbox', 'wechat_outbox'].map(count)).toEqual([0, 0])
    expect(run('wechatCloseBindingEpoch', { bindingEpoch: 'e1', now: 22 })).toEqual({ closed: false })
  })
})

describe('what a poll has brought', () => {
  test('is stored once, together with its cursor', () => {
    expect(commit(['a', 'b'])).toEqual({ committed: true, acceptedTaskIds: ['a', 'b'] })
    // Still expects c0, while the first commit has moved the cursor to c1.
    expect(commit(['late'])).toEqual({ committed: false, acceptedTaskIds: [] })
    const next = { expectedCursor: 'c1', nextCursor: 'c2' }
    // Another id but the platform id of a, so it is the same message come again.
    const again = message('again', { platformMessageId: 'message:a' })
    const repeated = { ...next, messages: [message('a'), again, message('c')] }
    // Of the three, a and again are known already, and only c is new.
    expect(commit(['again', 'c'], repeated)).toEqual({ committed: true, acceptedTaskIds: ['c'] })
    expect(Object.keys(statuses())).toEqual(['a', 'b', 'c'])
  })

  test('is answered at once when too much waits', () => {
    const overloadReply = { outboxId: 'busy', clientId: 'busy', text: 'Later, please.' }
    const messages = ['a', 'b'].map((id) => message(id, { overloadReply }))
    // For a the queue holds 0 of 1, for b it holds 1 of 1.
    expect(commit(['a', 'b'], { messages, maxQueuedTasks: 1 })).toEqual({ committed: true, acceptedTaskIds: ['a'] })
    expect(statuses()).toEqual({ a: 'pending', b: 'delivery_pending' })
    // Message a had a reply with it too, but only the one for b is written.
    expect(connection.prepare('SELECT task_id, kind, text FROM wechat_outbox').raw().all()).toEqual([
      ['b', 'overload', 'Later, please.'],
    ])
  })

  test.each<[path: string, Partial<Batch>]>([
    [
      'messages.1.expiresAt must not be earlier than receivedAt',
      { messages: [message('a'), message('b', { expiresAt: 9 })] },
    ],
    ['messages.1.peerId', { messages: [message('a'), message('b', { peerId: 'x'.repeat(513) })] }],
  ])('leaves nothing behind when it breaks a rule: %s', (path, broken) => {
    // In both cases the second message is the broken one, and the first, though valid, must not be
    // stored either.
    expect(() => commit(['a', 'b'], broken)).toThrow(path)
    expect(count('wechat_inbox')).toBe(0)
    // The plain commit expects c0, so it also shows that the cursor hasn't moved.
    expect(commit(['a'])).toMatchObject({ committed: true })
  })
})

describe('a message', () => {
  test('is leased in order, and again when nobody has taken it', () => {
    commit(['a', 'b'])
    const lease = (now: number) => run('wechatLeaseNextTask', { bindingEpoch: 'e1', now, leaseUntil: now + 5 })
    // The first lease holds a until 15 and the second holds b until 16, so at 12 nothing is free.
    expect([lease(10), lease(11), lease(12)?.id]).toMatchObject([
      { id: 'a', attempts: 1, context },
      { id: 'b' },
      undefined,
    ])
    // A lease that ends at 15 is over at 15 itself. Message b is held until 16 and comes later in
    // any case.
    expect(lease(15)).toMatchObject({ id: 'a', attempts: 2 })
  })

  test('that came too late is not run but told of', () => {
    commit(['a', 'b', 'tried'])
    // Gives a its first attempt, and that alone keeps it from expiring later.
    run('wechatLeaseNextTask', { bindingEpoch: 'e1', now: 10, leaseUntil: 20 })
    const expire = (taskIds: string[]) =>
      run('wechatCommitExpired', { bindingEpoch: 'e1', taskIds, now: 100, outbox: [chunk(0)] })
    // Message a is turned away because it has been leased. In the second call the last id carries
    // the answer, and b is merely marked as expired.
    expect([expire(['a']), expire(['b', 'tried'])]).toEqual([false, true])
    // An earlier try may have reached an agent.
    expect(begin(100)).toBe('a')
    // By 100 the lease of a, which ended at 20, had run out, so it could be taken again although
    // its own time was over as well.
    expect(statuses()).toEqual({ a: 'accepted_running', b: 'expired', tried: 'delivery_pending' })
  })

  test('is over when a session has it and nobody waits for an answer', () => {
    commit(['order', 'said yes', 'waiting'])
    begin()
    begin()
    // Only order has an open reply. That keeps it running, while the other accepted message ends.
    addReply('order')
    run('wechatEndUnawaited', { bindingEpoch: 'e1' })
    expect(statuses()).toEqual({ order: 'accepted_running', 'said yes': 'completed', waiting: 'pending' })
  })

  test('takes no step in an epoch that does not hold', () => {
    commit(['a', 'b'])
    begin()
    activate('e2', 'e1')
    const answer = { now: 10, outbox: [chunk(0)] }
    // The third call names the epoch that holds, but a belongs to e1, so no row matches. The lease
    // answers with null where the others say false.
    expect([
      run('wechatLeaseNextTask', { bindingEpoch: 'e1', now: 10, leaseUntil: 20 }),
      run('wechatCommitTerminal', { ...task('a'), ...answer }),
      run('wechatCommitTerminal', { ...task('a', 'e2'), ...answer }),
      run('wechatCommitNotice', { bindingEpoch: 'e1', peerId: 'ada', ...answer }),
      run('wechatCommitPollBatch', { ...emptyBatch, bindingEpoch: 'e1' }).committed,
    ]).toEqual([null, false, false, false, false])
    expect(statuses()).toEqual({ a: 'accepted_running', b: 'pending' })
  })
  // Stands below the test that uses it, which works because the test body runs only after the
  // whole describe block has been read.
  const emptyBatch = {
    ...{ expectedCursor: 'c1', nextCursor: 'c2', now: 10, maxQueuedTasks: 1, messages: [] },
  }

  test('is answered once, with parts of which each is another one', () => {
    commit(['a', 'b'])
    const id = begin()
    const fail = (outbox: TransactionArgs<'wechatCommitTerminal'>['outbox']) =>
      run('wechatCommitPreDispatchFailure', { ...task('b'), now: 10, errorCode: 'missing_auth', outbox })
    // Both bad outboxes throw before the message is looked at, so b is still pending for the next
    // call.
    expect(() => fail([])).toThrow('outbox must contain at least one chunk')
    expect(() => fail([chunk(1, 'x'), chunk(1, 'y')])).toThrow('outbox contains duplicate chunkIndex')
    // The parts are fine this time, but b was never leased, and this step starts only from
    // dispatching.
    expect(fail([chunk(0)])).toBe(false)
    // The parts are handed over in reverse, and below they are reported as sent in the other
    // order: completion depends on none being left, not on which was last.
    const answer = { ...task(id), now: 10, outbox: [chunk(1), chunk(0)] }
    // The second call finds the message in delivery_pending, which is no status to answer from, so
    // no part is stored twice.
    expect([run('wechatCommitTerminal', answer), run('wechatCommitTerminal', answer)]).toEqual([true, false])
    const sent = (outboxId: string) => run('wechatNoteSent', { bindingEpoch: 'e1', outboxId })
    // Reporting part-0 again changes nothing, and part-1 still holds the message open.
    expect([sent('part-0'), sent('part-0'), statuses().a]).toEqual([true, false, 'delivery_pending'])
    expect([sent('part-1'), statuses().a]).toEqual([true, 'completed'])
  })
})

test('a session has one conversation, and a conversation one session', () => {
  const bind = (userId: string, targetSessionId: string) =>
    run('im.replaceBinding', {
      ...{ channel: 'wechat', botContextId: 'bot', userId, scopeKey: '' },
      ...{ targetSessionId, attachedAt: 1, attachedViaCardMessageId: null },
    })
  const bound = () => connection.prepare('SELECT user_id, target_session_id FROM im_bindings ORDER BY 1').raw().all()
  bind('ada', 's1')
  bind('eve', 's2')
  // Eve already has s2 and ada has s1. This one binding replaces both, so a single row is left.
  bind('eve', 's1')
  expect(bound()).toEqual([['eve', 's1']])
  bind('ada', 's2')
  const ada = { channel: 'wechat', botContextId: 'bot', userId: 'ada', scopeKey: '' }
  const broken = { ...ada, userId: 1 as never }
  // The first identity is valid, and the error names the second by its index.
  expect(() => run('im.deleteBindings', { identities: [ada, broken] })).toThrow('identities.1.userId')
  // Eve is bound under an empty scope, so the identity with the scope thread doesn't match her
  // row, and only ada's goes.
  run('im.deleteBindings', { identities: [ada, { ...ada, userId: 'eve', scopeKey: 'thread' }] })
  expect(bound()).toEqual([['eve', 's1']])
})
