/*
 * Tests how the app uses logins that belong to other programs, Claude Code and Codex, and what it
 * does when such a login runs low, ends or is replaced. The tests write the programs' own login
 * files into a fresh home, point the programs at local servers with scripted answers, and create
 * the session through `hostBridge`. A recurring path leads from an answer to a refusal, over the
 * alert to the provider's settings, and back to `Try again`. Since the first answer stays on the
 * page, success is then counted as two answers with the same text.
 */
import fs from 'node:fs'
import http from 'node:http'
import type { AddressInfo } from 'node:net'
import path from 'node:path'
import { text as readText } from 'node:stream/consumers'
import type { AgentKind } from '@marnu/maker-shared/agentKinds'
import type { HostBridge } from '@marnu/maker-shared/channels'
import { onTestFinished, test } from 'vitest'
import { codexProgram } from '../src/main/agents/codex/testing'
import { freshHome, type RunningApp, startApp, until } from './support/app'
import { idle, openConversation, say } from './support/conversation'
import { pathWith } from './support/host'
import { modelServer } from './support/modelServer'

/** Claude Code's own login, with a scripted model in Anthropic's place. */
function logIn(home: string, accessToken: string): void {
  // `expiresAt` is in milliseconds and lies in the year 2096, so the login never looks too old by
  // its date; whether it still counts is left to the server. A second call with another token
  // overwrites the file, which is how the tests play a login made outside the app.
  const login = { accessToken, refreshToken: 'r', expiresAt: 4e12, scopes: ['user:inference'], subscriptionType: 'max' }
  fs.mkdirSync(path.join(home, '.claude'), { recursive: true })
  fs.writeFileSync(path.join(home, '.claude/.credentials.json'), JSON.stringify({ claudeAiOauth: login }))
}

/** Answers where its conversation is. */
async function createSession(
  page: RunningApp['page'],
  home: string,
  session: { readonly agentKind: AgentKind; readonly model: string; readonly providerId: string },
): Promise<string> {
  const workingDir = path.join(home, 'project')
  // Throws if the folder exists, so this can be called once for each home.
  fs.mkdirSync(workingDir)
  const options = { ...session, workingDir, workspaceKind: 'project', effort: null, permissionMode: 'ask' } as const
  const id = await page.evaluate(async (asked) => {
    const { maker } = (globalThis as unknown as { hostBridge: HostBridge }).hostBridge
    return (await maker.createSession(asked)).sessionId
  }, options)
  return `#/cc-agent/${id}`
}

test('a subscription that runs out is told beside the composer, and one that ended leads to a new login', async () => {
  const home = freshHome()
  logIn(home, 'first')
  // The numbers come back in the page: a utilization of 0.92 leaves 8% of the limit. The reset
  // time is in seconds, two days of 86,400 seconds from now.
  const headers = {
    'anthropic-ratelimit-unified-status': 'allowed_warning',
    'anthropic-ratelimit-unified-representative-claim': 'seven_day',
    'anthropic-ratelimit-unified-7d-utilization': '0.92',
    'anthropic-ratelimit-unified-7d-reset': String(Math.floor(Date.now() / 1000) + 2 * 86_400),
    'anthropic-ratelimit-unified-7d-surpassed-threshold': '0.9',
    'anthropic-ratelimit-unified-reset': String(Math.floor(Date.now() / 1000) + 2 * 86_400),
  }
  const server = await modelServer([
    {
      user: 'TWO',
      // The refusal needs both the message TWO and the first token. Once the file holds the second
      // token, the same message falls through to the general answer, so `Try again` can succeed
      // without a change to the server.
      when: ({ headers: { authorization } }) => authorization === 'Bearer first',
      answer: { status: 401, error: 'OAuth token has expired' },
    },
    { answer: { text: 'fine', headers } },
  ])
  fs.writeFileSync(
    path.join(home, '.claude/settings.json'),
    JSON.stringify({ env: { ANTHROPIC_BASE_URL: server.url } }),
  )
  // With no retries, Claude Code reports the refusal of TWO at once instead of repeating the
  // request.
  const { page } = await startApp({ home, env: { CLAUDE_CODE_MAX_RETRIES: '0' } })
  const session = { agentKind: 'claude-code', model: 'claude-haiku-4-5', providerId: 'anthropic' } as const
  await openConversation(page, await createSession(page, home, session))
  await say(page, 'ONE')
  const left = page.getByRole('button', { name: /^8% of limit left/ })
  await left.waitFor()
  await left.click()
  await page.getByText('8% left').waitFor()
  // A little time has passed since the headers were made, so the remainder is slightly under two
  // days and may be shown as `1d 23h`.
  await page.getByText(/Resets .+, in (2d|1d 23h)/).waitFor()
  await page.getByRole('tab', { name: 'Usage' }).click()
  await page.getByRole('region', { name: 'Subscriptions' }).getByText('8% left').waitFor()
  await page.keyboard.press('Escape')
  await page.getByRole('button', { name: /^Model: / }).click()
  await page.getByRole('group', { name: 'Anthropic' }).getByText('8% left').waitFor()
  await page.keyboard.press('Escape')

  await say(page, 'TWO')
  await page
    .getByRole('alert')
    .getByRole('button', { name: /provider/i })
    .click()
  await page.getByText('The login with Claude Code has ended').waitFor()
  await page.getByRole('button', { name: 'Sign in' }).click()
  // Nobody can finish it here.
  await page.getByRole('button', { name: 'Open the page again' }).waitFor()
  await page.getByRole('button', { name: 'Cancel' }).click()
  await page.getByRole('button', { name: 'Sign in' }).waitFor()

  // The new login must be on disk before `Try again`, because the retry would otherwise be refused
  // with the first token again.
  logIn(home, 'second')
  await page.goBack()
  await page.getByRole('alert').getByRole('button', { name: 'Try again' }).click()
  // Waiting for the text alone would prove nothing, as the answer to ONE already shows it.
  await until('the answer', async () => (await page.getByText('fine').count()) === 2)
  await server.close()
})

test('who has signed out is asked before another login of the same program is used', async () => {
  const home = freshHome()
  logIn(home, 'first')
  const server = await modelServer([{ answer: { text: 'fine' } }])
  const settings = { env: { ANTHROPIC_BASE_URL: server.url } }
  fs.writeFileSync(path.join(home, '.claude/settings.json'), JSON.stringify(settings))
  const { page } = await startApp({ home })
  const session = { agentKind: 'claude-code', model: 'claude-haiku-4-5', providerId: 'anthropic' } as const
  await openConversation(page, await createSession(page, home, session))
  await say(page, 'ONE')
  await page.getByText('fine').waitFor()
  await idle(page)
  await page.evaluate(() => {
    location.hash = '#/settings?tab=providers&provider=anthropic'
  })
  await page.getByText(/^Signed in with Claude Code/).waitFor()
  await page.getByRole('button', { name: 'More', exact: true }).click()
  await page.getByRole('menuitem', { name: 'Sign out' }).click()
  // The menu item alone doesn't sign out; a button with the same name has to be pressed after it.
  await page.getByRole('button', { name: 'Sign out' }).click()
  await page.getByText('Sign in with Claude Code').waitFor()

  // The program has a login again, but not one that the user gave to this app. TWO must therefore
  // end in an alert, and the login counts only after `Use this login`.
  logIn(home, 'in a terminal')
  await page.goBack()
  await say(page, 'TWO')
  await page.getByRole('alert').getByRole('button', { name: 'Check provider' }).click()
  await page.getByRole('button', { name: 'Use this login' }).click()
  await page.getByText(/^Signed in with Claude Code/).waitFor()
  await page.goBack()
  await page.getByRole('alert').getByRole('button', { name: 'Try again' }).click()
  await until('the answer', async () => (await page.getByText('fine').count()) === 2)
  await server.close()
})

/**
 * The encoding of the parts of a JSON Web Token: base64 with an alphabet that suits addresses, and
 * without padding.
 */
const encode = (value: unknown) => Buffer.from(JSON.stringify(value)).toString('base64url')

/** The real Codex, but for the login with a code: there a file stands for the user in the browser. */
function installCodex(home: string, openAi = 'http://127.0.0.1:9'): string {
  const facts = { chatgpt_plan_type: 'plus', chatgpt_account_id: 'account' }
  // `exp` is in seconds and far in the future, so the token doesn't expire during a test. The
  // email is what the settings later show as the signed-in user.
  const claims = { exp: 4_000_000_000, email: 'ada@example.com', sub: 'ada', 'https://api.openai.com/auth': facts }
  // Has the three parts of a JSON Web Token, but the last is a plain word. That is enough for
  // programs that read the claims without checking the signature.
  const token = [encode({ alg: 'none' }), encode(claims), 'signature'].join('.')
  const tokens = { id_token: token, access_token: token, refresh_token: 'refresh', account_id: 'account' }
  const login = { auth_mode: 'chatgpt', OPENAI_API_KEY: null, tokens, last_refresh: new Date().toISOString() }
  // The login waits outside `.codex`, so Codex is signed out until the script below or a test
  // copies it there.
  fs.writeFileSync(path.join(home, 'login.json'), JSON.stringify(login))
  const folder = path.join(home, 'programs')
  fs.mkdirSync(folder)
  // All calls except `login --device-auth` go on to the real program. For that one the script
  // prints a link and a code in colour, looks every 0.1 seconds for the file `signed-in`, and then
  // puts the prepared login in place. The backslashes are doubled so that they survive the
  // template string and are read by `printf`.
  const script = `#!/bin/sh
export CODEX_REFRESH_TOKEN_URL_OVERRIDE=${openAi}/refresh
[ "$1 $2" = "login --device-auth" ] || exec "${codexProgram}" "$@"
printf '1. Open this link\\n   \\033[94mhttps://auth.openai.com/codex/device\\033[0m\\n2. Enter this code\\n   \\033[94mABCD-EFGHI\\033[0m\\n'
while [ ! -f "${home}/signed-in" ]; do sleep 0.1; done
mkdir -p "${home}/.codex" && cp "${home}/login.json" "${home}/.codex/auth.json"
`
  fs.writeFileSync(path.join(folder, 'codex'), script, { mode: 0o755 })
  return folder
}

test('who has the browser elsewhere signs in to ChatGPT with a code', async () => {
  const home = freshHome()
  const env = { PATH: pathWith(installCodex(home)) }
  const { page } = await startApp({ home, env })
  await page.evaluate(() => {
    location.hash = '#/settings?tab=providers'
  })
  await page.getByRole('button', { name: /ChatGPT/ }).click()
  await page.getByRole('button', { name: 'Use a code instead' }).click()
  await page.getByText('ABCD-EFGHI').waitFor()
  // Ends the waiting loop of the script. It comes after the code was seen, since the login could
  // otherwise be over before the page shows it.
  fs.writeFileSync(path.join(home, 'signed-in'), '')
  await page.getByRole('heading', { name: 'New session' }).waitFor()
  await page.evaluate(() => {
    location.hash = '#/settings?tab=providers&provider=openai'
  })
  await page.getByText('Signed in as ada@example.com').waitFor()
})

/** ChatGPT, as far as Codex needs it, with a scripted model. It takes a login until that has ended. */
async function startChatGpt(home: string) {
  const model = await modelServer([{ answer: { text: 'fine' } }])
  // Shared with the test, which flips `hasEnded` while the server runs; the handler reads it anew
  // at each model request. The address is filled in once the port is known.
  const chatGpt = { url: '', hasEnded: false }
  const account = { account_id: 'account', account_user_id: 'ada', plan_type: 'plus', structure: 'personal' }
  const accounts = { accounts: { account: { account, features: [] } }, account_ordering: ['account'] }
  const server = http.createServer(async (req, res) => {
    const answer = (status: number, body: unknown) =>
      void res.writeHead(status, { 'content-type': 'application/json' }).end(JSON.stringify(body))
    const body = await readText(req)
    // Renewal is refused whatever the state, so when the access token is turned down Codex can't
    // quietly get another one.
    if (req.url === '/refresh') return answer(401, { error: { code: 'refresh_token_reused' } })
    if (req.url?.endsWith('/accounts/check')) return answer(200, { ...accounts, default_account_id: 'account' })
    if (req.url !== '/v1/responses' || req.method !== 'POST') return answer(404, {})
    if (chatGpt.hasEnded) return answer(401, { error: { message: 'No.', code: 'token_invalidated' } })
    // Just the body is passed on, so the scripted model sees nothing of the login. The answer is
    // read to its end before it is sent, and so reaches Codex in one piece.
    const said = await fetch(`${model.url}/v1/responses`, { method: 'POST', body })
    res.writeHead(said.status, { 'content-type': said.headers.get('content-type') ?? '' }).end(await said.text())
  })
  // Port 0 lets the system choose a free one, which can be read only after the server listens.
  await new Promise<void>((resolve) => server.listen(0, '127.0.0.1', resolve))
  onTestFinished(async () => {
    server.close()
    // `close` stops new connections but leaves open ones alone; this ends them too.
    server.closeAllConnections()
    await model.close()
  })
  chatGpt.url = `http://127.0.0.1:${(server.address() as AddressInfo).port}`
  const settings = [`openai_base_url = "${chatGpt.url}/v1"`, `chatgpt_base_url = "${chatGpt.url}/backend-api"`]
  fs.mkdirSync(path.join(home, '.codex'))
  // Must come after the two addresses: in TOML, keys below `[features]` belong to that table.
  // Compression is off because the handler reads the request body as plain text.
  const plain = '[features]\nenable_request_compression = false\n'
  fs.writeFileSync(path.join(home, '.codex/config.toml'), [...settings, plain].join('\n'))
  return chatGpt
}

test('Codex works on a ChatGPT subscription until its login ends, and goes on with the next one', async () => {
  const home = freshHome()
  // Runs before `installCodex`, which needs the address, and creates the `.codex` folder into
  // which the login is written below.
  const chatGpt = await startChatGpt(home)
  const env = { PATH: pathWith(installCodex(home, chatGpt.url)) }
  const login = fs.readFileSync(path.join(home, 'login.json'), 'utf8')
  fs.writeFileSync(path.join(home, '.codex/auth.json'), login)
  const { page } = await startApp({ home, env })
  await openConversation(
    page,
    await createSession(page, home, { agentKind: 'codex', model: 'gpt-6-sol', providerId: 'openai' }),
  )
  await say(page, 'ONE')
  await page.getByText('fine').waitFor()
  await idle(page)

  chatGpt.hasEnded = true
  await say(page, 'TWO')
  await page.getByRole('alert').getByRole('button', { name: 'Check provider' }).click()
  await page.getByText('The login with Codex has ended').waitFor()

  chatGpt.hasEnded = false
  // The tokens are the same as before, but the added line break makes the file differ from the one
  // that was refused.
  fs.writeFileSync(path.join(home, '.codex/auth.json'), `${login}\n`)
  await page.goBack()
  await page.getByRole('alert').getByRole('button', { name: 'Try again' }).click()
  await until('the answer', async () => (await page.getByText('fine').count()) === 2)
})
