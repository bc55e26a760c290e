/*
 * Checks what is known of the user's ChatGPT login in two ways. The first test runs Codex in a
 * fresh home and writes its auth file by hand, the second puts a fake host with prepared answers
 * in its place, for a login that lies in no file. Both follow a login through being accepted,
 * refused, replaced and ended, and compare the answer of readLogin with the last account that was
 * reported. The last test covers the parsing of what a login with a code prints.
 */
import fs from 'node:fs'
import path from 'node:path'
import type { SubscriptionAccount } from '@marnu/maker-shared/channels'
import { expect, it, test } from 'vitest'
import { freshHome } from '../../../../e2e/support/app'
import { createLogger } from '../../foundation/logger'
import { closeAfterTest } from '../testing/conversation'
import type { AppServerHost } from './appServer/appServerHost'
import type { HostLease } from './appServer/hosts'
import { parseCodexDeviceCodeProgress } from './deviceCode'
import { createCodexLogin } from './login'
import { startTestCodex } from './testing'

const encode = (value: unknown) => Buffer.from(JSON.stringify(value)).toString('base64url')

/** A token as ChatGPT's login leaves it, signed by nobody. */
function token(): string {
  const plan = { chatgpt_plan_type: 'pro', chatgpt_account_id: 'account' }
  // The expiry lies far ahead, in the year 2096, so the token doesn't count as run out during the
  // test.
  const claims = { exp: 4_000_000_000, 'https://api.openai.com/auth': plan }
  return [encode({ alg: 'none' }), encode(claims), 'signature'].join('.')
}

it('says who is logged in with Codex, and forgets them with the logout', { timeout: 40_000 }, async () => {
  const home = freshHome()
  const accounts: (SubscriptionAccount | null)[] = []
  // Each call makes a new adapter and login over the same home and the same list of accounts, as a
  // restart of the app would.
  const start = () => {
    const { adapter, login } = startTestCodex(home, { url: 'http://127.0.0.1:9' }, (account) => accounts.push(account))
    closeAfterTest(async () => adapter.dispose?.())
    return login
  }
  const login = start()
  expect(await login.readLogin()).toBe('logged-out')
  // Looking alone leaves nothing behind.
  expect(fs.existsSync(path.join(home, '.codex'))).toBe(false)

  const tokens = { id_token: token(), access_token: token(), refresh_token: 'refresh', account_id: 'account' }
  const auth = { auth_mode: 'chatgpt', OPENAI_API_KEY: null, tokens, last_refresh: new Date().toISOString() }
  fs.mkdirSync(path.join(home, '.codex'))
  fs.writeFileSync(path.join(home, '.codex/auth.json'), JSON.stringify(auth))
  // The file is read anew with each call: the same `login` said 'logged-out' before it was
  // written.
  expect(await login.readLogin()).toBe('logged-in')
  // Who it is, ChatGPT alone could say.
  expect(accounts.at(-1)).toEqual({})

  // What OpenAI has refused is refused after the next start, too, until the user logs in anew.
  await login.noteRefused()
  // The second login has never seen the refusal itself. It can only know of it from what the first
  // one stored in the home.
  expect([accounts.at(-1), await start().readLogin()]).toEqual([null, 'logged-out'])
  // The tokens are the same and only the indentation differs. Even so the rewritten file counts as
  // another login.
  fs.writeFileSync(path.join(home, '.codex/auth.json'), JSON.stringify(auth, null, 2))
  expect(await start().readLogin()).toBe('logged-in')

  await login.signOut()
  expect(accounts.at(-1)).toBe(null)
  expect(await login.readLogin()).toBe('logged-out')
  // After the logout there is no ChatGPT login to renew, which is another error than that of a
  // login that has ended.
  await expect(login.renew?.()).rejects.toThrow('not logged in')
})

/** A Codex that keeps a ChatGPT login in the system's keyring, and answers like this. */
function loginInKeyring(answers: Readonly<Record<string, unknown>>) {
  const userDataDir = freshHome()
  const accounts: (SubscriptionAccount | null)[] = []
  // Answers are looked up when asked for, so a test changes what Codex says by changing the object
  // between two calls.
  const host = { request: async (method: string) => answers[method] } as unknown as AppServerHost
  const login = createCodexLogin({
    binaries: { ensure: async () => '' },
    environment: async () => ({}),
    networkEnvironment: async () => ({}),
    hosts: {
      lease: async () => ({ host, release() {} }) as unknown as HostLease,
      // A fresh folder without an auth file, so the token from getAuthStatus has to stand for the
      // stored login.
      userHome: async () => userDataDir,
      hasHome: async () => true,
      replaceLogin() {},
    },
    userDataDir,
    log: createLogger('codex'),
    onAccount: (account) => accounts.push(account),
    onRefused: () => {},
  })
  return { login, accounts }
}

it('knows that a login has ended when Codex could not renew it, also one in the keyring', async () => {
  const status = { authMethod: 'chatgpt', authToken: 'token' }
  const answers: Record<string, unknown> = {
    getAuthStatus: status,
    'account/read': { account: { email: 'ada@example.com' }, requiresOpenaiAuth: true },
  }
  const { login, accounts } = loginInKeyring(answers)
  // The list holds one account after both calls: reading the login reports it, and renewing
  // reports nothing.
  expect([await login.readLogin(), await login.renew?.(), accounts]).toEqual([
    'logged-in',
    'token',
    [{ email: 'ada@example.com' }],
  ])
  const known = answers['account/read']
  // No account although one is required: that means the login is lost for good, and 'token' is
  // remembered as refused.
  answers['account/read'] = { account: null, requiresOpenaiAuth: true }
  expect([await login.readLogin(), accounts.at(-1)]).toEqual(['logged-out', null])
  // Another process has not tried it yet.
  answers['account/read'] = known
  // The account is answered again, but the token is still the refused one, so it isn't even asked
  // for.
  expect(await login.readLogin()).toBe('logged-out')
  // Another token is another login, and the earlier refusal doesn't touch it.
  answers.getAuthStatus = { ...status, authToken: 'new' }
  expect(await login.readLogin()).toBe('logged-in')
  // Still a ChatGPT login by its method, but without a token after the attempt to renew it: so it
  // has ended.
  answers.getAuthStatus = { ...status, authToken: null }
  await expect(login.renew?.()).rejects.toThrow('has ended')
  expect(accounts.at(-1)).toBe(null)
})

test.each([
  ['Open https://auth.openai.com/codex/device. Then enter ABCD-EFGHI', 'https://auth.openai.com/codex/device'],
  ['Open https://auth.openai.com.evil.test/codex/device and enter ABCD-EFGHI', undefined],
  ['Open https://auth.openai.com/codex/device', undefined],
])('finds the page and the code of a login: %s', (output, address) => {
  // The host has to match to its end: a longer name that only begins like it gives null, and so
  // does the right page without a code.
  expect(parseCodexDeviceCodeProgress(output)).toEqual(address ? { address, userCode: 'ABCD-EFGHI' } : null)
})
