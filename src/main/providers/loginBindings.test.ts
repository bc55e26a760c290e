import fs from 'node:fs'
import path from 'node:path'
import { expect, test, vi } from 'vitest'
import { makeUserData } from '../accounts/testAccounts'
import type { AppSession } from '../accounts/types'
import { createLoginBindings } from './loginBindings'

test('a login is its first owner’s alone, until it is given up, and then whose who asks for it', async () => {
  const userDataDir = makeUserData()
  const log = { debug() {}, info: vi.fn(), warn: vi.fn(), error() {}, fatal() {} }
  let owner = 'local'
  const getActiveAppSession = () => ({ dataOwnerId: owner }) as AppSession
  const bindings = createLoginBindings({
    userDataDir,
    accounts: { getActiveAppSession, isAppSessionBoundaryPending: () => false },
    log,
  })
  const as = (next: string) => {
    owner = next
    return bindings
  }
  expect(as('local').mayUse('openai')).toBe(true)
  const file = path.join(userDataDir, 'native-login-bindings.json')
  await vi.waitFor(() => expect(fs.existsSync(file)).toBe(true))
  // Then there is an account, and after it another one.
  await as('ada').takeFromLocalOwner()
  await as('bob').takeFromLocalOwner()
  expect(log.info).toHaveBeenCalledTimes(1)
  expect([as('local').mayUse('openai'), as('ada').mayUse('openai')]).toEqual([false, true])
  expect(as('bob').mayUse('openai')).toBe(false)
  expect(await as('bob').claim('openai', 'explicit-provider-oauth')).toBe(false)
  await as('bob').revoke('openai')
  expect(as('ada').mayUse('openai')).toBe(true)

  await as('ada').revoke('openai')
  // Somebody signs in again in a terminal.
  expect([as('ada').mayUse('openai'), as('bob').mayUse('openai')]).toEqual([false, false])
  expect(await as('bob').claim('openai', 'explicit-provider-oauth')).toBe(true)
  expect([as('ada').mayUse('openai'), as('bob').mayUse('openai')]).toEqual([false, true])

  fs.writeFileSync(file, 'broken')
  expect(as('bob').mayUse('openai')).toBe(false)
  expect(log.warn).not.toHaveBeenCalled()
})
