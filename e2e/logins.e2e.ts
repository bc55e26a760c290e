import fs from 'node:fs'
import path from 'node:path'
import type { HostBridge } from '@marnu/maker-shared/channels'
import { test } from 'vitest'
import { codexProgram } from '../src/main/agents/codex/testing'
import { freshHome, startApp, until } from './support/app'
import { say } from './support/conversation'
import { modelServer } from './support/modelServer'

/** Claude Code's own login, with a scripted model in Anthropic's place. */
function logIn(home: string, accessToken: string): void {
  const login = { accessToken, refreshToken: 'r', expiresAt: 4e12, scopes: ['user:inference'], subscriptionType: 'max' }
  fs.mkdirSync(path.join(home, '.claude'), { recursive: true })
  fs.writeFileSync(path.join(home, '.claude/.credentials.json'), JSON.stringify({ claudeAiOauth: login }))
}

test('a subscription that runs out is told beside the composer, and one that ended leads to a new login', async () => {
  const home = freshHome()
  logIn(home, 'first')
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
      when: ({ headers: { authorization } }) => authorization === 'Bearer first',
      answer: { status: 401, error: 'OAuth token has expired' },
    },
    { answer: { text: 'fine', headers } },
  ])
  fs.writeFileSync(
    path.join(home, '.claude/settings.json'),
    JSON.stringify({ env: { ANTHROPIC_BASE_URL: server.url } }),
  )
  const { page } = await startApp({ home, env: { CLAUDE_CODE_MAX_RETRIES: '0' } })
  fs.mkdirSync(path.join(home, 'project'))
  await page.evaluate(
    async (workingDir) => {
      const { maker } = (globalThis as unknown as { hostBridge: HostBridge }).hostBridge
      const { sessionId } = await maker.createSession({
        agentKind: 'claude-code',
        workingDir,
        workspaceKind: 'project',
        model: 'claude-haiku-4-5',
        providerId: 'anthropic',
        effort: null,
        permissionMode: 'ask',
      })
      location.hash = `#/cc-agent/${sessionId}`
    },
    path.join(home, 'project'),
  )
  await page.getByRole('log').waitFor()
  await say(page, 'ONE')
  const left = page.getByRole('button', { name: /^8% of limit left/ })
  await left.waitFor()
  await left.click()
  await page.getByText('8% left').waitFor()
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

  logIn(home, 'second')
  await page.goBack()
  await page.getByRole('alert').getByRole('button', { name: 'Try again' }).click()
  await until('the answer', async () => (await page.getByText('fine').count()) === 2)
  await server.close()
})

const encode = (value: unknown) => Buffer.from(JSON.stringify(value)).toString('base64url')

/** The real Codex, but for the login with a code: there a file stands for the user in the browser. */
function installCodex(home: string): string {
  const facts = { chatgpt_plan_type: 'plus', chatgpt_account_id: 'account' }
  const claims = { exp: 4_000_000_000, email: 'ada@example.com', sub: 'ada', 'https://api.openai.com/auth': facts }
  const token = [encode({ alg: 'none' }), encode(claims), 'signature'].join('.')
  const tokens = { id_token: token, access_token: token, refresh_token: 'refresh', account_id: 'account' }
  const login = { auth_mode: 'chatgpt', OPENAI_API_KEY: null, tokens, last_refresh: new Date().toISOString() }
  fs.writeFileSync(path.join(home, 'login.json'), JSON.stringify(login))
  const folder = path.join(home, 'programs')
  fs.mkdirSync(folder)
  const script = `#!/bin/sh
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
  const env = { PATH: `${installCodex(home)}:${path.dirname(process.execPath)}:/usr/bin:/bin` }
  const { page } = await startApp({ home, env })
  await page.evaluate(() => {
    location.hash = '#/settings?tab=providers'
  })
  await page.getByRole('button', { name: /ChatGPT/ }).click()
  await page.getByRole('button', { name: 'Use a code instead' }).click()
  await page.getByText('ABCD-EFGHI').waitFor()
  fs.writeFileSync(path.join(home, 'signed-in'), '')
  await page.getByRole('heading', { name: 'New session' }).waitFor()
  await page.evaluate(() => {
    location.hash = '#/settings?tab=providers&provider=openai'
  })
  await page.getByText('Signed in as ada@example.com').waitFor()
})
