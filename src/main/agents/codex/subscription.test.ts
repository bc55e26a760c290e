/*
 * Runs conversations on a login file written into a temporary home and checks how they deal with
 * usage limits, a revoked token and a change of account. The scripted server answers with the
 * statuses and headers under test, and its recorded requests tell which account each one was sent
 * for. The last test instead goes to ChatGPT itself and expects to fail there.
 */
import fs from 'node:fs'
import path from 'node:path'
import { describe, expect, it } from 'vitest'
import { until } from '../../../../e2e/support/app'
import { dataOf } from '../testing/conversation'
import { begin } from './testing'

const encode = (value: unknown) => Buffer.from(JSON.stringify(value)).toString('base64url')

/** A ChatGPT login as Codex stores it, signed by nobody. */
function logIn(home: string, account: string): void {
  const facts = { chatgpt_plan_type: 'pro', chatgpt_account_id: account, chatgpt_user_id: account }
  // `exp` is in seconds and lies in the year 2096, so the token does not count as expired.
  const claims = { exp: 4_000_000_000, sub: account, 'https://api.openai.com/auth': facts }
  const token = [encode({ alg: 'none' }), encode(claims), 'signature'].join('.')
  const tokens = { id_token: token, access_token: token, refresh_token: 'refresh', account_id: account }
  const login = { auth_mode: 'chatgpt', OPENAI_API_KEY: null, tokens, last_refresh: new Date().toISOString() }
  fs.mkdirSync(path.join(home, '.codex'), { recursive: true })
  fs.writeFileSync(path.join(home, '.codex/auth.json'), JSON.stringify(login))
}

describe("the user's own login with Codex", { timeout: 60_000 }, () => {
  it('tells what the subscription has left, and when it can be used again', async () => {
    const used = (percent: number) => ({
      'x-codex-primary-used-percent': String(percent),
      'x-codex-primary-window-minutes': '300',
      'x-codex-primary-reset-at': '4000000000',
    })
    const limit = { type: 'usage_limit_reached', plan_type: 'pro' }
    // The first rule answers only `MORE`; `hello` falls through to the second, which reports 42
    // percent.
    const { home, converse, usages } = await begin([
      {
        user: 'MORE',
        answer: { status: 429, error: 'The usage limit has been reached', errorAbout: limit, headers: used(100) },
      },
      { answer: { text: 'ok', headers: used(42) } },
    ])
    logIn(home, 'first')
    const conversation = await converse({ providerId: 'own-login' })
    await conversation.turn('hello')
    // The header gives the reset in seconds, the result in milliseconds: 4000000000 × 1000 = 4e12.
    const window = { id: 'codex:primary', minutes: 300, resetsAtMs: 4e12 }
    expect(usages.at(-1)?.windows).toEqual([{ ...window, usedPercent: 42 }])
    const end = (await conversation.turn('MORE')).at(-1)
    expect(end).toMatchObject({ type: 'error', data: { sdkError: 'rate_limit', resetAtMs: 4e12 } })
  })

  it('has ended when OpenAI says so in the middle of a turn', async () => {
    const ended = {
      status: 401,
      error: 'Your authentication token has been revoked.',
      errorAbout: { code: 'token_revoked' },
    }
    const { home, converse } = await begin([{ answer: ended }])
    fs.mkdirSync(path.join(home, '.codex'))
    // With a ChatGPT login Codex would first go out for a new token.
    const login = { auth_mode: 'apikey', OPENAI_API_KEY: 'dummy-key' }
    fs.writeFileSync(path.join(home, '.codex/auth.json'), JSON.stringify(login))
    const end = (await (await converse({ providerId: 'own-login' })).turn('hello')).at(-1)
    expect(end).toMatchObject({ type: 'error', data: { sdkError: 'authentication_failed' } })
    // Polled, since the file need not be there yet when the turn ends.
    await until('the note', async () => fs.existsSync(path.join(home, 'data/codex-refused-login.json')))
  })

  it('lets a turn finish when the login changes, and takes the new one for the next', async () => {
    // The running turn needs two requests, one for `RUN` and one with the result of the command.
    // The 2 s sleep leaves room to change the login between them.
    const { home, converse, login, server } = await begin([
      { toolResult: /^/, times: 1, answer: { text: 'done' } },
      { user: 'RUN', times: 1, answer: { toolCalls: [{ name: 'exec_command', input: { cmd: 'sleep 2' } }] } },
    ])
    logIn(home, 'first')
    const conversation = await converse({ providerId: 'own-login', permissionMode: 'bypassPermissions' })
    await conversation.session.send({ type: 'user', content: 'RUN' })
    // Signing out before the command has begun could hit the first request instead of the gap
    // between the two.
    await until('the command', async () => dataOf(conversation.events, 'tool_use').length)
    await login.signOut()
    logIn(home, 'second')
    expect((await conversation.ended(0)).at(-1)).toMatchObject({ type: 'done', data: { status: 'completed' } })
    expect((await conversation.turn('next')).at(-1)).toMatchObject({ type: 'done' })
    // The first two belong to the turn that was running, and the second of them left after the new
    // login was written; only `next` may use the new account.
    expect(server.requests.map(({ headers }) => headers['chatgpt-account-id'])).toEqual(['first', 'first', 'second'])
  })

  it('can be another account than the one that the conversation began with', async () => {
    const { home, converse, lastRequest } = await begin([
      {
        // Refuses the first request of the second account, once. The turn has to recover by
        // itself, as the test expects it to end with `done`.
        when: ({ headers }) => headers['chatgpt-account-id'] === 'second',
        times: 1,
        answer: { status: 400, error: 'No.', errorAbout: { code: 'invalid_encrypted_content' } },
      },
    ])
    logIn(home, 'first')
    const conversation = await converse({ providerId: 'own-login' })
    await conversation.turn('the word is cherry')
    logIn(home, 'second')
    expect((await conversation.turn('which word?')).at(-1)).toMatchObject({ type: 'done' })
    // Splitting gives two parts when the text occurs exactly once: one part would mean that the
    // history was lost, three that it was sent twice.
    for (const said of ['the word is cherry', 'which word?']) expect(lastRequest().split(said)).toHaveLength(2)
  })

  it.each(['ask', 'auto'])('gets as far as ChatGPT, which nobody reaches here: %s', async (permissionMode) => {
    const { home, converse } = await begin([])
    logIn(home, 'first')
    const { session, events } = await converse({ providerId: 'chatgpt', permissionMode })
    // Not awaited, because the turn keeps retrying; the error event is what shows that the attempt
    // was made.
    const sent = session.send({ type: 'user', content: 'hello' })
    const isFromChatGpt = ({ message = '' }) => message.includes('routing discovery failed')
    const notice = await until('the first attempt', async () => dataOf(events, 'error').find(isFromChatGpt), 30_000)
    expect(notice).toMatchObject({ willRetry: true })
    await session.abort()
    // The aborted send may reject, which is no failure here, but it has to settle before the test
    // ends.
    await sent.catch(() => undefined)
  })
})
