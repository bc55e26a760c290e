import type { InteractionDecision, InteractionRequest, UserQuestionRequest } from '@marnu/maker-shared/interactions'
import { expect, it } from 'vitest'
import { PendingInteractions } from '../shared/pendingInteractions'
import { leaveToUser } from '../shared/reviewedQuestions'
import { ServerRequests } from './serverRequests'

type Answered = Partial<Pick<UserQuestionRequest, 'questions'>>

function answering(
  decision: InteractionDecision | ((request: Answered) => InteractionDecision),
  { refusesAll = false, mode = 'ask' } = {},
) {
  const opened: string[] = []
  const asked: InteractionRequest[] = []
  const interactions = new PendingInteractions({ log: { warn() {} }, onDismissed() {} })
  interactions.setResolver(async (request) => {
    asked.push(request)
    return typeof decision === 'function' ? decision(request as Answered) : decision
  })
  const requests = new ServerRequests({
    interactions,
    refusesAll: () => refusesAll,
    mode: () => mode,
    review: leaveToUser,
    trust: () => 'own',
    note() {},
    isAllowed: () => false,
    ownReviewer: () => undefined,
    describeSession: () => ({ sessionId: 's', agentKind: 'codex', workingDir: '/', extraDirs: [], writableDirs: [] }),
    changesOf: () => [],
    onReason() {},
    openAddress: async (address) => {
      opened.push(address)
      return !address.startsWith('file:')
    },
  })
  return {
    asked,
    opened,
    requests,
    answer: (method: string, params: object) => requests.answer(method, { turnId: 't', ...params }, 1),
  }
}

const allow: InteractionDecision = { kind: 'permission', behavior: 'allow' }
const always: InteractionDecision = { ...allow, permissionUpdates: [{ type: 'addRules' }] }
const permissions = { network: { enabled: true } }

it.each([
  { method: 'item/permissions/requestApproval', decision: allow, answer: { permissions, scope: 'turn' } },
  { method: 'item/permissions/requestApproval', decision: always, answer: { permissions, scope: 'turn' } },
  { method: 'item/fileChange/requestApproval', decision: always, answer: { decision: 'accept' } },
  { method: 'mcpServer/elicitation/request', decision: allow, answer: { action: 'accept', content: {}, _meta: null } },
])('a permission goes back as $method expects it', async ({ method, decision, answer }) => {
  const params = { itemId: 'i', serverName: 'files', message: 'May I?', permissions }
  expect(await answering(decision).answer(method, params)).toEqual(answer)
  const refused = answering(decision, { refusesAll: true })
  expect(JSON.stringify(await refused.answer(method, params))).toMatch(/decline|"permissions":\{\}/)
  expect(refused.asked).toEqual([])
})

it('what is allowed for the session counts in the same place, and until the user allows less', async () => {
  const { asked, answer, requests } = answering(always)
  const command = (cwd: string) =>
    answer('item/commandExecution/requestApproval', { itemId: 'i', command: 'npm test', cwd })
  for (const cwd of ['/a', '/a', '/b']) expect(await command(cwd)).toEqual({ decision: 'accept' })
  expect(asked).toHaveLength(2)
  requests.forgetGrants()
  await command('/a')
  expect(asked).toHaveLength(3)
})

const titled = [
  { const: 'r', title: 'Red, or so' },
  { const: 'b', title: 'Blue' },
]
const red = { type: 'string', enum: ['r'], enumNames: ['Red'] }

// What the user answers, one round after the other, and what the server gets.
it.each([
  { field: { type: 'string', oneOf: titled }, options: ['Red, or so', 'Blue'], said: ['Blue'], value: 'b' },
  { field: red, options: ['Red'], said: ['green', 'Red'], value: 'r' },
  { field: { type: 'array', items: { enum: ['r', 'b'] } }, options: ['r', 'b'], said: ['r'], value: ['r'] },
  {
    field: { type: 'array', items: { anyOf: titled } },
    options: ['Red, or so', 'Blue'],
    said: ['Red, or so, Blue'],
    value: ['r', 'b'],
  },
  { field: { type: 'integer' }, said: ['many', '2.5', '3'], value: 3 },
  { field: { type: 'number' }, said: ['2.5'], value: 2.5 },
  { field: { type: 'boolean' }, options: ['true', 'false'], said: ['false'], value: false },
  { field: { type: 'string' }, isRequired: true, said: [undefined, 'Ann'], value: 'Ann' },
  { field: { type: 'integer', default: 7 }, options: ['7'], said: [undefined], value: 7 },
  { field: { type: 'string' }, said: [undefined], value: undefined },
  { field: { type: 'integer' }, said: ['many', 'many', 'many'], action: 'decline' },
])('a server that asks for $field gets $value for $said', async ({ field, options, isRequired, said, ...expected }) => {
  const rounds = [...said]
  const { asked, answer } = answering(({ questions = [] }) => {
    const answered = rounds.shift()
    const answers = answered === undefined ? {} : { [questions[0]?.question ?? '']: answered }
    return { kind: 'ask_user_question', answers }
  })
  const requestedSchema = { properties: { it: field }, required: isRequired ? ['it'] : [] }
  const params = { serverName: 'paint', message: 'Which one?', requestedSchema }
  const { action = 'accept', value } = expected
  const content = value === undefined ? {} : { it: value }
  expect(await answer('mcpServer/elicitation/request', params)).toEqual({ action, content, _meta: null })
  expect([rounds, asked.length]).toEqual([[], said.length])
  const [question] = (asked[0] as UserQuestionRequest).questions
  expect(question?.question).toMatch(/^paint: Which one\?\n\nit/)
  expect(question?.options?.map(({ label }) => label)).toEqual(options)
})

it('two fields with the same words get an answer each', async () => {
  const { answer } = answering(({ questions = [] }) => ({
    kind: 'ask_user_question',
    answers: Object.fromEntries(questions.map(({ question, id }) => [question, `the ${id}`])),
  }))
  const name = { type: 'string', title: 'Name', description: 'As on the card' }
  const { content } = (await answer('mcpServer/elicitation/request', {
    requestedSchema: { properties: { first: name, last: name } },
  })) as { content: unknown }
  expect(content).toEqual({ first: 'the first', last: 'the last' })
})

it.each([
  { decision: allow, url: 'https://files.test/login', action: 'accept' },
  { decision: allow, url: 'file:///etc/passwd', action: 'cancel' },
  { decision: { kind: 'permission', behavior: 'deny' } as const, url: 'https://files.test', action: 'decline' },
])('the page of a server is opened only when the user wants it: $action', async ({ decision, url, action }) => {
  const { asked, opened, answer } = answering(decision, { mode: 'bypassPermissions' })
  const params = { serverName: 'files', message: 'Log in', mode: 'url', url }
  expect(await answer('mcpServer/elicitation/request', params)).toEqual({ action, content: null, _meta: null })
  expect(asked).toMatchObject([{ kind: 'permission', input: { url }, description: 'Log in' }])
  expect(opened).toEqual(action === 'decline' ? [] : [url])
})
