import fs from 'node:fs'
import path from 'node:path'
import type { SubscriptionAccount } from '@marnu/maker-shared/channels'
import { expect, it, test } from 'vitest'
import { freshHome } from '../../../../e2e/support/app'
import { closeAfterTest } from '../testing/conversation'
import { parseCodexDeviceCodeProgress } from './deviceCode'
import { startTestCodex } from './testing'

const encode = (value: unknown) => Buffer.from(JSON.stringify(value)).toString('base64url')

/** A token as ChatGPT's login leaves it, signed by nobody. */
function token(): string {
  const plan = { chatgpt_plan_type: 'pro', chatgpt_account_id: 'account' }
  const claims = { exp: 4_000_000_000, 'https://api.openai.com/auth': plan }
  return [encode({ alg: 'none' }), encode(claims), 'signature'].join('.')
}

it('says who is logged in with Codex, and forgets them with the logout', { timeout: 40_000 }, async () => {
  const home = freshHome()
  const accounts: (SubscriptionAccount | null)[] = []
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
  expect(await login.readLogin()).toBe('logged-in')
  // Who it is, ChatGPT alone could say.
  expect(accounts.at(-1)).toEqual({})

  // What OpenAI has refused is refused after the next start, too, until the user logs in anew.
  await login.noteRefused()
  expect([accounts.at(-1), await start().readLogin()]).toEqual([null, 'logged-out'])
  fs.writeFileSync(path.join(home, '.codex/auth.json'), JSON.stringify(auth, null, 2))
  expect(await start().readLogin()).toBe('logged-in')

  await login.signOut()
  expect(accounts.at(-1)).toBe(null)
  expect(await login.readLogin()).toBe('logged-out')
  await expect(login.renew?.()).rejects.toThrow('not logged in')
})

test.each([
  ['Open https://auth.openai.com/codex/device. Then enter ABCD-EFGHI', 'https://auth.openai.com/codex/device'],
  ['Open https://auth.openai.com.evil.test/codex/device and enter ABCD-EFGHI', undefined],
  ['Open https://auth.openai.com/codex/device', undefined],
])('finds the page and the code of a login: %s', (output, address) => {
  expect(parseCodexDeviceCodeProgress(output)).toEqual(address ? { address, userCode: 'ABCD-EFGHI' } : null)
})
