import type { InteractionDecision, InteractionRequest } from '@marnu/maker-shared/interactions'
import { expect, it } from 'vitest'
import { PendingInteractions } from '../shared/pendingInteractions'
import { leaveToUser } from '../shared/reviewedQuestions'
import { ServerRequests } from './serverRequests'

function answering(decision: InteractionDecision, { refusesAll = false, mode = 'ask' } = {}) {
  const opened: string[] = []
  const asked: InteractionRequest[] = []
  const interactions = new PendingInteractions({ log: { warn() {} }, onDismissed() {} })
  interactions.setResolver(async (request) => {
    asked.push(request)
    return decision
  })
  const requests = new ServerRequests({
    interactions,
    refusesAll: () => refusesAll,
    mode: () => mode,
    review: leaveToUser,
    note() {},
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
    answer: (method: string, params: object) => requests.answer(method, { turnId: 't', ...params }, 1),
  }
}

const allow: InteractionDecision = { kind: 'permission', behavior: 'allow' }
const always: InteractionDecision = { ...allow, permissionUpdates: [{ type: 'addRules' }] }
const permissions = { network: { enabled: true } }

it.each([
  { method: 'item/permissions/requestApproval', decision: allow, answer: { permissions, scope: 'turn' } },
  { method: 'item/permissions/requestApproval', decision: always, answer: { permissions, scope: 'session' } },
  { method: 'item/fileChange/requestApproval', decision: always, answer: { decision: 'acceptForSession' } },
  { method: 'mcpServer/elicitation/request', decision: allow, answer: { action: 'accept', content: {}, _meta: null } },
])('a permission goes back as $method expects it', async ({ method, decision, answer }) => {
  const params = { itemId: 'i', serverName: 'files', message: 'May I?', permissions }
  expect(await answering(decision).answer(method, params)).toEqual(answer)
  const refused = answering(decision, { refusesAll: true })
  expect(JSON.stringify(await refused.answer(method, params))).toMatch(/decline|"permissions":\{\}/)
  expect(refused.asked).toEqual([])
})

it('a server of tools gets the values that it asks for, each in its type', async () => {
  const requestedSchema = {
    properties: {
      name: { type: 'string', description: 'Which name?' },
      count: { type: 'integer', title: 'How many?' },
      isPublic: { type: 'boolean', title: 'For all?' },
      note: { type: 'string', title: 'Anything else?' },
    },
  }
  const answers = { 'Which name?': 'Ann', 'How many?': '3', 'For all?': 'false' }
  const { asked, answer } = answering({ kind: 'ask_user_question', answers })
  expect(await answer('mcpServer/elicitation/request', { serverName: 'files', requestedSchema })).toEqual({
    action: 'accept',
    content: { name: 'Ann', count: 3, isPublic: false },
    _meta: null,
  })
  expect(asked).toHaveLength(1)
})

const titled = [
  { const: 'r', title: 'Red, or so' },
  { const: 'b', title: 'Blue' },
]
it.each([
  { field: { type: 'string', oneOf: titled }, labels: ['Red, or so', 'Blue'], answer: 'Blue', value: 'b' },
  { field: { type: 'string', enum: ['r'], enumNames: ['Red'] }, labels: ['Red'], answer: 'Red', value: 'r' },
  { field: { type: 'array', items: { enum: ['r', 'b'] } }, labels: ['r', 'b'], answer: 'r', value: ['r'] },
  {
    field: { type: 'array', items: { anyOf: titled } },
    labels: ['Red, or so', 'Blue'],
    answer: 'Red, or so, Blue, none',
    value: ['r', 'b', 'none'],
  },
])('a server offers $labels and gets $value', async ({ field, labels, answer: said, value }) => {
  const { asked, answer } = answering({ kind: 'ask_user_question', answers: { colour: said } })
  const requestedSchema = { properties: { colour: field } }
  const { content } = (await answer('mcpServer/elicitation/request', { requestedSchema })) as { content: unknown }
  expect(content).toEqual({ colour: value })
  const isSeveral = field.type === 'array' && { multiSelect: true }
  expect(asked).toMatchObject([{ questions: [{ options: labels.map((label) => ({ label })), ...isSeveral }] }])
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
