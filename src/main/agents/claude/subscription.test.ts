/*
 * Checks how the use of a subscription is read and how a conversation gets over a login that is
 * refused. The first test plays three turns against a scripted model server and gathers what the
 * subscription callbacks are told. The others call the two parsers directly, which differ in how
 * they read a utilization of 1 or less.
 */
import fs from 'node:fs'
import path from 'node:path'
import { expect, it, test } from 'vitest'
import { freshHome } from '../../../../e2e/support/app'
import { modelServer } from '../../../../e2e/support/modelServer'
import { closeAfterTest, ReadConversation } from '../testing/conversation'
import { parseClaudeSdkRateLimitInfo, parseClaudeUsage } from './subscriptionUsage'
import { claudeTestStart, startTestClaude } from './testing'

it('tells what the subscription has left, and goes on with a new login', { timeout: 60_000 }, async () => {
  const home = freshHome()
  const workingDir = path.join(home, 'work')
  fs.mkdirSync(workingDir)
  fs.mkdirSync(path.join(home, '.claude'))
  // The expiry lies decades ahead, so the first login ends by the server's 401 and not by its
  // date.
  const logIn = (accessToken: string) => {
    const login = {
      accessToken,
      refreshToken: 'r',
      expiresAt: 4e12,
      scopes: ['user:inference'],
      subscriptionType: 'max',
    }
    fs.writeFileSync(path.join(home, '.claude/.credentials.json'), JSON.stringify({ claudeAiOauth: login }))
  }
  logIn('first')
  const headers = {
    'anthropic-ratelimit-unified-status': 'allowed_warning',
    'anthropic-ratelimit-unified-representative-claim': 'five_hour',
    'anthropic-ratelimit-unified-5h-utilization': '0.91',
    'anthropic-ratelimit-unified-5h-reset': '4000000000',
    'anthropic-ratelimit-unified-5h-surpassed-threshold': '0.9',
    'anthropic-ratelimit-unified-reset': '4000000000',
  }
  const isFirst = {
    when: ({ headers: { authorization } }: { headers: Record<string, unknown> }) => authorization === 'Bearer first',
  }
  // The first login is answered once and refused from then on. No rule matches the second one, so
  // it gets the server's ordinary answer.
  const server = await modelServer([
    { ...isFirst, times: 1, answer: { text: 'ok', headers } },
    { ...isFirst, answer: { status: 401, error: 'OAuth token has expired' } },
  ])
  closeAfterTest(() => server.close())
  const said: unknown[] = []
  const { adapter } = startTestClaude(home, server, {
    env: { ANTHROPIC_BASE_URL: server.url },
    modelRoute: {
      prepareClaudeCode: async ({ model }) => ({
        env: {},
        model,
        usesOwnLogin: true,
        changeRoute: () => true,
        release: () => undefined,
      }),
    },
    subscription: {
      noteUsage: ({ windows }) => said.push(windows),
      onRefused: () => said.push('refused'),
      onAccepted: () => said.push('accepted'),
    },
  })
  const conversation = new ReadConversation(await adapter.startSession(claudeTestStart(workingDir)))
  const turn = (text: string) => conversation.turn(text)
  expect((await turn('one')).at(-1)).toMatchObject({ type: 'done' })
  expect((await turn('two')).at(-1)).toMatchObject({ data: { sdkError: 'authentication_failed' } })
  // Only the file changes here; the conversation goes on and has to pick up the new token by
  // itself.
  logIn('second')
  expect((await turn('three')).at(-1)).toMatchObject({ type: 'done' })
  // The headers give a share and seconds: 0.91 becomes 91 percent, and 4000000000 seconds become
  // 4e12 milliseconds.
  const used = [{ id: 'five_hour', minutes: 300, usedPercent: 91, resetsAtMs: 4e12 }]
  // Order and repeats don't matter here, as the same window may be told more than once. The next
  // check covers the order: the last word has to be that the new login was accepted.
  expect(said).toEqual(expect.arrayContaining([used, 'accepted', 'refused']))
  expect(said.at(-1)).toBe('accepted')
})

// Both units are covered: 0.85 is at most 1 and becomes 85, while 85 stays as it is; 1.7e12 is
// taken as milliseconds, 1.7e9 as seconds. A rejected limit counts as 100 even without a number,
// and one without a type yields no window.
test.each([
  [
    { rateLimitType: 'five_hour', utilization: 0.85, resetsAt: 1.7e12 },
    { usedPercent: 85, resetsAtMs: 1.7e12 },
  ],
  [
    { rateLimitType: 'seven_day_opus', utilization: 85, resetsAt: 1.7e9 },
    { usedPercent: 85, resetsAtMs: 1.7e12 },
  ],
  [{ rateLimitType: 'seven_day', status: 'rejected' }, { usedPercent: 100 }],
  [{ status: 'allowed' }, undefined],
])('reads the limit that came with an answer: %j', (info, window) => {
  const [found] = parseClaudeSdkRateLimitInfo(info).windows
  if (window) expect(found).toMatchObject(window)
  else expect(found).toBe(undefined)
})

test('reads all limits at once, where one percent is a whole number', () => {
  const answer = {
    rate_limits: {
      five_hour: { utilization: 1, resets_at: '2027-01-01T00:00:00Z' },
      seven_day: null,
      seven_day_opus: { utilization: 40, resets_at: null },
      model_scoped: [
        { display_name: 'Opus', utilization: 40, resets_at: null },
        { display_name: 'New', utilization: 7 },
      ],
    },
  }
  // A utilization of 1 stays 1 percent here and isn't scaled to 100. The null window is dropped,
  // the scoped Opus is skipped because seven_day_opus already stands for it, and New gets a window
  // of its own though it has no reset time.
  expect(parseClaudeUsage(answer)?.windows.map(({ models, usedPercent }) => [models, usedPercent])).toEqual([
    [undefined, 1],
    ['Opus', 40],
    ['New', 7],
  ])
  // Without limits the answer is null, which differs from a report with no windows.
  expect(parseClaudeUsage({ rate_limits: null })).toBe(null)
})
