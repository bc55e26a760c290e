import fs from 'node:fs'
import os from 'node:os'
import path from 'node:path'
import { expect, onTestFinished, test, vi } from 'vitest'
import { createNativeLogins } from './nativeLogins'

test('on a Mac, the large file beside the settings of Claude Code is read again only when it has changed', () => {
  const homeDir = fs.mkdtempSync(path.join(os.tmpdir(), 'marnu-logins-'))
  const read = vi.spyOn(fs, 'readFileSync')
  onTestFinished(() => {
    read.mockRestore()
    fs.rmSync(homeDir, { recursive: true })
  })
  const file = path.join(homeDir, '.claude.json')
  const logins = createNativeLogins({
    homeDir,
    env: {},
    platform: 'darwin',
    now: Date.now,
    canRenewCodexLogin: () => false,
    askedCodexAccount: () => undefined,
  })
  const look = () => [logins.isLoggedIn('claude'), logins.isLoggedIn('claude')]
  expect(look()).toEqual([false, false])
  fs.writeFileSync(file, '{"projects":{},"oauthAccount":{"accountUuid":"a"}}')
  expect(look()).toEqual([true, true])
  fs.writeFileSync(file, '{"projects":{}}')
  expect(look()).toEqual([false, false])
  expect(read.mock.calls.filter(([name]) => name === file)).toHaveLength(2)
})
