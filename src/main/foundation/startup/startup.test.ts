import { execFileSync } from 'node:child_process'
import fs from 'node:fs'
import path from 'node:path'
import { afterEach, beforeEach, describe, expect, it, vi } from 'vitest'
import { makeTestDir } from '../testProcesses'
import { defaultCanonicalizePath, type PathFacts } from './canonicalPath'
import { desktopDevInstanceOptions } from './devInstance'
import { dispatch } from './dispatch'
import {
  configureLinuxPasswordStore,
  ensureMacPackageManagerPath,
  ensureSystemBinPathForMachineId,
} from './environment'
import { createKeychainProfile, resolveDevKeychainDecision } from './keychainIdentity'
import { createDesktopStartupStatus } from './startupStatus'

let directory: string
beforeEach(() => {
  directory = makeTestDir()
})
afterEach(() => fs.rmSync(directory, { recursive: true, force: true }))

describe('the name under which secrets lie', () => {
  const marker = () => path.join(directory, 'keychain-identity')
  const decide = (isolated: boolean, packaged = false) =>
    resolveDevKeychainDecision({ packaged, isolated, profile: createKeychainProfile(directory) })

  it('is claimed once by a new profile and kept', () => {
    fs.mkdirSync(path.join(directory, 'logs'))
    expect(decide(true)).toEqual({ kind: 'rename', appName: 'MarnuDev' })
    expect(fs.readFileSync(marker(), 'utf8')).toBe('MarnuDev\n')
    expect(decide(false)).toEqual({ kind: 'rename', appName: 'MarnuDev' })
    expect(decide(true, true)).toEqual({ kind: 'keep-default' })
  })

  it('stays the default for a profile that holds data', () => {
    fs.writeFileSync(path.join(directory, 'marnu.db'), '')
    expect(decide(true)).toEqual({ kind: 'keep-default' })
    expect(fs.existsSync(marker())).toBe(false)
  })

  it.each([
    ['Marnu\r\n', { kind: 'keep-default' }],
    ['MarnuDev', { kind: 'abort', reason: '身份标记内容不可识别(8 字节,无终止换行)' }],
    ['é\n', { kind: 'abort', reason: '身份标记内容不可识别(3 字节,有终止换行)' }],
  ])('with the marker %j', (text, decision) => {
    fs.writeFileSync(marker(), text)
    expect(decide(true)).toEqual(decision)
  })
})

it('spells a path in one way on a volume that ignores case', () => {
  const entries = new Map([
    ['/', '/'],
    ['/vol', '/vol'],
    ['/vol/work', '/vol/Work'],
    ['/vol/work/app', '/vol/Work/App'],
  ])
  const facts: PathFacts = {
    realpath(file) {
      const real = entries.get(file.toLowerCase())
      if (!real) throw new Error('ENOENT')
      return real
    },
    deviceOf: () => 1,
  }
  expect(defaultCanonicalizePath('/vol/WORK/app/New/File', facts)).toBe('/vol/work/app/new/file')
  const link = path.join(directory, 'Link')
  fs.mkdirSync(path.join(directory, 'Real'))
  fs.symlinkSync(path.join(directory, 'Real'), link)
  const real = path.join(fs.realpathSync(directory), 'Real', 'New')
  if (process.platform === 'linux') expect(defaultCanonicalizePath(path.join(link, 'New'))).toBe(real)
})

it('adds to the PATH only what is missing', () => {
  const mac = (PATH?: string, exists = true) => {
    const env: Record<string, string | undefined> = { PATH }
    ensureMacPackageManagerPath(env, 'darwin', () => exists)
    return env.PATH
  }
  expect(mac('/usr/local/bin:/bin')).toBe('/usr/local/bin:/bin:/opt/homebrew/bin')
  expect(mac('')).toBe('/opt/homebrew/bin:/usr/local/bin')
  expect(mac(undefined, false)).toBeUndefined()
  const env = { PATH: '/bin:/sbin' }
  ensureSystemBinPathForMachineId(env, 'linux')
  expect(env.PATH).toBe('/bin:/sbin:/usr/sbin')
})

it('names the password store on Hyprland only', () => {
  const stores = ['GNOME', 'wlroots: Hyprland '].map((desktop) => {
    const appendSwitch = vi.fn()
    const env = { XDG_CURRENT_DESKTOP: ' ', XDG_SESSION_DESKTOP: desktop }
    configureLinuxPasswordStore({ platform: 'linux', env, commandLine: { hasSwitch: () => false, appendSwitch } })
    return appendSwitch.mock.calls
  })
  expect(stores).toEqual([[], [['password-store', 'gnome-libsecret']]])
})

describe('dispatch', () => {
  it('loads nothing when a personal version takes over', async () => {
    const loadMain = vi.fn()
    const dispatchMarnuVersionStartup = async () => true
    expect(await dispatch({ dispatchMarnuVersionStartup, loadMain, onWillQuit: vi.fn() })).toBe(false)
    expect(loadMain).not.toHaveBeenCalled()
  })

  it('records a development run until it quits', async () => {
    const appPath = path.join(directory, 'checkout', 'apps', 'desktop')
    fs.mkdirSync(appPath, { recursive: true })
    const git = (...args: string[]) => execFileSync('git', args, { cwd: path.join(directory, 'checkout') }).toString()
    git('init', '-q')
    git('-c', 'user.name=t', '-c', 'user.email=t@t', 'commit', '-q', '--allow-empty', '-m', 'x')
    const file = path.join(directory, 'dev-instance.json')
    const record = () => JSON.parse(fs.readFileSync(file, 'utf8'))
    const quit: (() => void)[] = []
    const profile = { kind: 'isolated-sandbox', isolationIntent: true, passive: false }
    const env = { TOVRA_DESKTOP_DEV_MODE: 'remote' }
    await dispatch({
      devInstance: () => desktopDevInstanceOptions({ packaged: false, userDataDir: directory, appPath, profile, env }),
      onWillQuit: (listener) => quit.push(listener),
      loadMain: async () => ({
        async bootstrapHost(status) {
          const commit = git('rev-parse', 'HEAD').trim()
          expect(record()).toMatchObject({ commit, mode: 'remote', isolated: true, startup: { state: 'starting' } })
          status.markDesktopDevWindowReady(4711)
          expect(record()).toMatchObject({ rendererPid: 4711, startup: { state: 'window-ready' } })
          status.recordDesktopDevLocalDbStartupResult({ ready: true })
          expect(record().startup).toEqual({ state: 'ready' })
        },
      }),
    })
    for (const listener of [...quit, ...quit]) listener()
    expect(fs.existsSync(file)).toBe(false)
  })
})

it('settles the start once, with a late failure of the sign-in', async () => {
  const results: boolean[] = []
  const signedOut = { isAuthenticated: false, user: null }
  const status = createDesktopStartupStatus()
  status.observeDesktopStartupResult((ready) => results.push(ready))
  status.markDesktopDevWindowReady(null)
  await status.recordDesktopDevAuthStartupResult(signedOut, Promise.reject(new Error('offline')), () => signedOut)
  status.recordDesktopDevLocalDbStartupResult({ ready: true })
  status.observeDesktopStartupResult((ready) => results.push(ready))
  expect(results).toEqual([false, false])
})
