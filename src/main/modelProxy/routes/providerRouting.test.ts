/*
 * Checks, for one agent and upstream at a time, which protocol and address come out when a
 * provider's routing is resolved for a model and its protocol is then derived. Only pi gets
 * another address: its Google row loses the trailing /openai.
 */
import type { AgentKind } from '@marnu/maker-shared/agentKinds'
import type { WireProtocol } from '@marnu/maker-shared/modelCatalog'
import { expect, test } from 'vitest'
import { model, provider } from '../testProxy'
import { providerRoutingForModel, upstreamProtocol } from './providerRouting'

const google = 'https://generativelanguage.googleapis.com/v1beta/openai'

test.each<[AgentKind, string, WireProtocol, string]>([
  // Its own API is the one that shows what the model thinks.
  ['claude-code', google, 'google-generative-ai', google],
  ['codex', google, 'google-generative-ai', google],
  ['pi', google, 'google-generative-ai', 'https://generativelanguage.googleapis.com/v1beta'],
  // Its newer models refuse tools in Chat Completions.
  ['codex', 'https://api.openai.com/v1', 'openai-responses', 'https://api.openai.com/v1'],
  ['claude-code', 'https://api.mistral.ai/v1', 'openai-chat', 'https://api.mistral.ai/v1'],
])('%s at %s, set to Chat Completions, speaks %s', (agent, upstream, protocol, address) => {
  const own = provider('p', agent, { upstream, wireProtocol: 'openai-chat' }, [model('m')])
  const routing = providerRoutingForModel(own, agent, 'm')
  // Without a routing the left side is undefined and the comparison fails, so a lost route can't
  // pass unnoticed.
  expect(routing && [upstreamProtocol(agent, routing), routing.upstream]).toEqual([protocol, address])
})
