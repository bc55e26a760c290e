import type { InteractionDecision, InteractionRequest } from '@marnu/maker-shared/interactions'
import { expect, it } from 'vitest'
import { PendingInteractions } from '../shared/pendingInteractions'
import { leaveToUser } from '../shared/reviewedQuestions'
import { ServerRequests } from './serverRequests'

function answering(decision: InteractionDecision, refusesAll = false) {
  const asked: InteractionRequest[] = []
  const interactions = new PendingInteractions({ log: { warn() {} }, onDismissed() {} })
  interactions.setResolver(async (request) => {
    asked.push(request)
    return decision
  })
  const requests = new ServerRequests({
    interactions,
    refusesAll: () => refusesAll,
    mode: () => 'ask',
    review: leaveToUser,
    note() {},
    ownReviewer: () => undefined,
    describeSession: () => ({ sessionId: 's', agentKind: 'codex', workingDir: '/', extraDirs: [], writableDirs: [] }),
    changesOf: () => [],
    onReason() {},
  })
  return { asked, answer: (method: string, params: object) => requests.answer(method, { turnId: 't', ...params }, 1) }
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
  const refused = answering(decision, true)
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
