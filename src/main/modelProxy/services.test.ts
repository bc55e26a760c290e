/*
 * Plays a tool loop of two requests through a running proxy and looks at what the service is sent.
 * `LOOPS` speaks as the agent, over HTTP to the proxy. The proxy's own request goes out through
 * the dispatcher that the `network` option hands it, a `MockAgent` that records the body and gives
 * a canned answer. The first test checks the end of the second request, where the call and its
 * result are. The second test reuses the loops against Copilot and needs only the first request.
 */
import type { AgentKind } from '@marnu/maker-shared/agentKinds'
import { MockAgent } from 'undici'
import { expect, onTestFinished, test } from 'vitest'
import { codexHeaders, model, provider, startProxy } from './testProxy'

// What single services refuse a tool loop for. Their addresses are answered here, so nothing leaves the computer.

const sse = (...frames: unknown[]) => frames.map((frame) => `data: ${JSON.stringify(frame)}\n\n`).join('')
const chat = (delta: unknown, finish_reason: string | null = null) => ({
  choices: [{ index: 0, delta, finish_reason }],
})
/**
 * The id has nine characters, but its hyphen isn't matched by `\w`. Passed on as it is, it would
 * fail the `/^\w{9}$/` that the Mistral entry expects, so that case passes only when the id has
 * been rewritten, in the call and in its result.
 */
const thinkingCall = sse(
  chat({ reasoning_content: 'hm' }),
  chat({ tool_calls: [{ index: 0, id: 'call-0001', function: { name: 'run', arguments: '{}' } }] }),
  chat({}, 'tool_calls'),
)
/**
 * Serves both as the service's answer and as what the next request must contain. The signature has
 * to survive the way through the agent, which speaks another protocol than the service.
 */
const signedCall = { functionCall: { id: 'a', name: 'run', args: {} }, thoughtSignature: 'signed' }

/**
 * The address ends in `/openai`, yet the path expected below is
 * `/v1beta/models/…:streamGenerateContent`, although the route is declared as `openai-chat`.
 */
const google = 'https://generativelanguage.googleapis.com/v1beta/openai'
/**
 * `loop` is matched against the last two messages of the second request, and `refused` against
 * everything sent. DeepSeek and Mistral give the same answer with opposite expectations:
 * `reasoning_content` has to go back to the one and must not reach the other.
 */
const SERVICES = [
  {
    address: google,
    path: /^\/v1beta\/models\/m1:streamGenerateContent/,
    answer: sse({ candidates: [{ content: { parts: [signedCall] }, finishReason: 'STOP' }] }),
    loop: [{ parts: [signedCall] }, { parts: [{ functionResponse: { id: 'a' } }] }],
  },
  {
    address: 'https://aiplatform.googleapis.com/v1/publishers/google',
    path: /^\/v1\/publishers\/google\/models\/m1:streamGenerateContent/,
    answer: sse({ candidates: [{ content: { parts: [signedCall] }, finishReason: 'STOP' }] }),
    loop: [{ parts: [signedCall] }, { parts: [{ functionResponse: { id: 'a' } }] }],
  },
  {
    address: 'https://api.deepseek.com',
    modelId: 'deepseek-flash',
    path: /^\/chat\/completions/,
    answer: thinkingCall,
    loop: [{ reasoning_content: 'hm' }, { role: 'tool' }],
  },
  {
    address: 'https://api.mistral.ai/v1',
    path: /^\/v1\/chat\/completions/,
    answer: thinkingCall,
    loop: [
      { tool_calls: [{ id: expect.stringMatching(/^\w{9}$/) }] },
      { tool_call_id: expect.stringMatching(/^\w{9}$/) },
    ],
    refused: /stream_options|reasoning_content/,
  },
]

test.each(SERVICES.flatMap((service) => (['claude-code', 'codex'] as const).map((agent) => ({ agent, ...service }))))(
  '$agent with $address',
  async ({ agent, address, path, answer, loop, refused, modelId = 'm1' }) => {
    const sent: Record<string, unknown>[] = []
    const dispatcher = new MockAgent()
    // A request to an origin or path that isn't intercepted below now fails, and the test with it.
    dispatcher.disableNetConnect()
    onTestFinished(() => dispatcher.close())
    const headers = { 'content-type': 'text/event-stream' }
    // An interceptor is used up by one request unless it persists, and a loop makes two.
    dispatcher
      .get(new URL(address).origin)
      .intercept({ path: (asked) => path.test(asked), method: 'POST' })
      .reply(
        200,
        ({ body }) => {
          sent.push(JSON.parse(String(body)))
          return answer
        },
        { headers },
      )
      .persist()
    const network = {
      dispatcherFor: async () => dispatcher,
      resolveProxy: async () => null,
      explainFailure: (_: string, failure: unknown) => failure,
    }
    const { proxy } = startProxy(
      [
        provider('p', agent, { upstream: address, wireProtocol: 'openai-chat' }, [
          model(modelId, { efforts: ['high'] }),
        ]),
      ],
      { network },
    )
    await LOOPS[agent](proxy, modelId)
    // Gemini's own request format keeps the conversation in `contents`, the Chat format in
    // `messages`; whichever is there gets checked.
    const { messages, contents = messages } = sent[1] ?? {}
    expect((contents as unknown[]).slice(-2)).toMatchObject(loop)
    if (refused) expect(JSON.stringify(sent)).not.toMatch(refused)
  },
)

type Proxy = ReturnType<typeof startProxy>['proxy']

/**
 * Neither loop asks for a stream, so the proxy has to answer in plain JSON even where the service
 * has sent events. The status isn't looked at: a refusal shows by its lack of `content` or
 * `output`.
 */
async function post(address: string, body: unknown, headers: Record<string, string> = {}) {
  const init = {
    method: 'POST',
    headers: { 'content-type': 'application/json', ...headers },
    body: JSON.stringify(body),
  }
  return (await fetch(address, init)).json() as Promise<Record<'content' | 'output', { type: string }[]>>
}

/** Asks, and asks again with the result of the call. */
const LOOPS: Readonly<Record<Exclude<AgentKind, 'pi'>, (proxy: Proxy, model: string) => Promise<void>>> = {
  async 'claude-code'(proxy, id) {
    const { env } = await proxy.prepareClaudeCode({ sessionId: 's', providerId: 'p', model: id })
    const address = `${env.ANTHROPIC_BASE_URL}/v1/messages`
    const request = { model: id, max_tokens: 9, tools: [{ name: 'run', input_schema: { type: 'object' } }] }
    const messages: unknown[] = [{ role: 'user', content: 'go' }]
    const { content } = await post(address, { ...request, messages })
    const use = content.find(({ type }) => type === 'tool_use') as { id?: string } | undefined
    const result = { role: 'user', content: [{ type: 'tool_result', tool_use_id: use?.id, content: 'ok' }] }
    // The assistant's content goes back exactly as it came, so whatever the proxy needs to find
    // again in the second request has to be in there or be remembered by the proxy.
    await post(address, { ...request, messages: [...messages, { role: 'assistant', content }, result] })
  },
  async codex(proxy, id) {
    const { config } = await proxy.prepareCodex({ sessionId: 's', providerId: 'p', model: id })
    const address = `${new URL(proxy.getClaudeEndpoint()).origin}/codex/responses`
    const headers = codexHeaders(config)
    const request = { model: id, tools: [{ type: 'function', name: 'run', parameters: { type: 'object' } }] }
    const input: unknown[] = [{ type: 'message', role: 'user', content: 'go' }]
    const { output } = await post(address, { ...request, input }, headers)
    const call = output.find(({ type }) => type === 'function_call') as { call_id?: string } | undefined
    const result = { type: 'function_call_output', call_id: call?.call_id, output: 'ok' }
    // Output items join the input as they are, next to the result, which refers to its call by
    // `call_id`.
    await post(address, { ...request, input: [...input, ...output, result] }, headers)
  },
}

// The route below names Chat and `/chat/completions` in each case, but the path expected depends
// on the model: only the Gemini id stays there.
test.each<[Exclude<AgentKind, 'pi'>, string, string]>([
  ['claude-code', 'claude-opus-5.5', '/v1/messages'],
  ['claude-code', 'gpt-6-sol', '/responses'],
  ['claude-code', 'gemini-4-neon', '/chat/completions'],
  ['codex', 'claude-opus-5.5', '/v1/messages'],
  ['codex', 'gpt-6-sol', '/responses'],
])('Copilot serves %s with %s at %s', async (agent, id, path) => {
  const sent: (readonly [string, unknown])[] = []
  const dispatcher = new MockAgent()
  dispatcher.disableNetConnect()
  onTestFinished(() => dispatcher.close())
  const upstream = 'https://api.business.githubcopilot.com'
  const answer = { error: { type: 'invalid_request_error', message: 'no' } }
  dispatcher
    .get(upstream)
    .intercept({ path: () => true, method: 'POST' })
    .reply(400, ({ path: asked, headers }) => {
      sent.push([asked, new Headers(headers as Record<string, string>).get('x-initiator')])
      return answer
    })
    .persist()
  const routing = { upstream, wireProtocol: 'openai-chat', requestPath: '/chat/completions' } as const
  const { proxy } = startProxy([provider('p', agent, routing, [model(id)])], {
    network: {
      dispatcherFor: async () => dispatcher,
      resolveProxy: async () => null,
      explainFailure: (_: string, failure: unknown) => failure,
    },
  })
  await LOOPS[agent](proxy, id).catch(() => {}) // There is no call in a refusal.
  // The first request holds nothing but the user's message, so it has to be marked as started by
  // the user.
  expect(sent[0]).toEqual([path, 'user'])
})
