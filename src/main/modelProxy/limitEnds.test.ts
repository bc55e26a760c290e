/*
 * Checks over HTTP that a 429 which an agent can't wait out ends its turn, and that the session's
 * error gets back the time at which the limit ends. Each test puts the proxy before an upstream
 * that refuses, and asks through the address that prepareClaudeCode gave. The steps of the first
 * test depend on their order: its first request notes the end that addLimitEnd reads until a
 * success clears it.
 */
import { expect, test } from 'vitest'
import { readLimit } from './limitEnds'
import { model, provider, startProxy, startUpstream } from './testProxy'

test.each([
  ['its head', { 'retry-after': '3600' }, {}],
  ['its words', {}, { resets_in_seconds: 3600 }],
  ['only the account of the subscription', {}, {}],
])('a long limit that %s tells of ends the turn at once, and the error knows how long', async (_, headers, words) => {
  const refusal = JSON.stringify({ error: { type: 'rate_limit_error', message: 'Too many requests', ...words } })
  let isLimited = true
  const upstream = await startUpstream((res) => {
    if (isLimited) res.writeHead(429, { 'content-type': 'application/json', ...headers }).end(refusal)
    else res.writeHead(200, { 'content-type': 'application/json' }).end('{"type":"message"}')
  })
  const { proxy } = startProxy([provider('one', 'claude-code', { upstream: upstream.url }, [model('m1')])], {
    // Asked only in the third case: an end that the refusal itself tells goes before this one.
    usageLimitEnd: (...about) => (String(about) === 'one,m1' ? Date.now() + 3_600_000 : null),
  })
  const { env } = await proxy.prepareClaudeCode({ sessionId: 's', providerId: 'one', model: 'm1' })
  const ask = () =>
    fetch(`${env.ANTHROPIC_BASE_URL}/v1/messages`, {
      method: 'POST',
      headers: { 'content-type': 'application/json' },
      body: JSON.stringify({ model: 'm1', max_tokens: 9, messages: [{ role: 'user', content: 'x' }] }),
    })
  const answer = await ask()
  // The retry-after is gone even where the upstream sent 3600, or the agent might sleep for that
  // hour within its turn.
  expect([answer.status, answer.headers.get('retry-after'), answer.headers.get('x-should-retry')]).toEqual([
    429,
    null,
    'false',
  ])
  const error = { message: 'exceeded retry limit, last status: 429 Too Many Requests', errorStatus: 429 }
  const { resetAtMs = 0 } = proxy.addLimitEnd(error, 's')
  // A missing time becomes 0 and fails here.
  expect(Math.abs(resetAtMs - Date.now() - 3_600_000)).toBeLessThan(60_000)
  const other = { message: 'The agent ended unexpectedly' }
  expect([proxy.addLimitEnd(error, 'other'), proxy.addLimitEnd(other, 's')]).toEqual([error, other])

  // Another computer has stand-ins of its own, which it asks by this.
  const body = Buffer.from(JSON.stringify({ model: 'm1', messages: [] }))
  const asked = { agent: 'claude-code', sessionId: 'away', providerId: 'one', model: 'm1' } as const
  const about = { path: '/v1/messages', headers: {}, body, signal: new AbortController().signal, noteUse() {} }
  const told = await proxy.answerOthers({ ...asked, ...about })
  // To a caller from afar the refusal keeps its time. In the third case it gains a retry-after,
  // made from the known end and rounded up to whole seconds.
  const { resetAtMs: endThere } = await readLimit({ ...told, hideCredentials: (text) => text, discard() {} })
  expect(Math.abs((endThere ?? 0) - Date.now() - 3_600_000)).toBeLessThan(60_000)

  // A status below 300 deletes the noted end, so the same error then comes back as it was.
  isLimited = false
  await ask()
  expect(proxy.addLimitEnd(error, 's')).toEqual(error)
})

test.each(['anthropic-messages', 'openai-responses', 'openai-chat'] as const)(
  'without credit, waiting is in vain: %s',
  async (wireProtocol) => {
    const message = 'You exceeded your current quota, please check your plan and billing details.'
    const refusal = JSON.stringify({ error: { message, type: 'insufficient_quota', code: 'insufficient_quota' } })
    // The upstream itself invites a retry. No end is known, so the words about the quota alone
    // have to overrule it.
    const upstream = await startUpstream((res) =>
      res.writeHead(429, { 'content-type': 'application/json', 'x-should-retry': 'true' }).end(refusal),
    )
    const { proxy } = startProxy([provider('one', 'claude-code', { upstream: upstream.url, wireProtocol })])
    const { env } = await proxy.prepareClaudeCode({ sessionId: 's', providerId: 'one', model: 'm1' })
    const answer = await fetch(`${env.ANTHROPIC_BASE_URL}/v1/messages`, {
      method: 'POST',
      headers: { 'content-type': 'application/json' },
      body: JSON.stringify({ model: 'm1', max_tokens: 9, messages: [{ role: 'user', content: 'x' }] }),
    })
    expect([answer.status, answer.headers.get('x-should-retry')]).toEqual([429, 'false'])
    expect(await answer.text()).toContain(message)
  },
)
