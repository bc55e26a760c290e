/*
 * Tests the preparation of the environment and the recorded start against real tools: npm runs a
 * script to show what it adds, and git makes a repository whose commit the record must name. Each
 * test gets a directory of its own, which is deleted afterwards. The dispatch tests read the
 * record from disk at each stage, with a stub in place of the main module.
 */
import { execFileSync } from 'node:child_process'
import fs from 'node:fs'
import path from 'node:path'
import { afterEach, beforeEach, describe, expect, it, vi } from 'vitest'
import { makeTestDir } from '../testProcesses'
import { desktopDevInstanceOptions } from './devInstance'
import { dispatch } from './startDispatch'
import { ensureMacPackageManagerPath, ensureSystemBinPathForMachineId, removeNpmEnvironment } from './startEnvironment'

let directory: string
beforeEach(() => {
  directory = makeTestDir()
})
afterEach(() => fs.rmSync(directory, { recursive: true, force: true }))

it('adds to the PATH only what is missing', () => {
  // The last argument decides whether the package managers' directories count as existing, so the
  // result doesn't depend on the machine.
  const mac = (PATH?: string, exists = true) => {
    const env: Record<string, string | undefined> = { PATH }
    ensureMacPackageManagerPath(env, 'darwin', () => exists)
    return env.PATH
  }
  expect(mac('/usr/local/bin:/bin')).toBe('/usr/local/bin:/bin:/opt/homebrew/bin')
  expect(mac('')).toBe('/opt/homebrew/bin:/usr/local/bin')
  // With no entries at all PATH is left unset instead of becoming an empty string.
  expect(mac(undefined, false)).toBeUndefined()
  const env = { PATH: '/bin:/sbin' }
  ensureSystemBinPathForMachineId(env, 'linux')
  expect(env.PATH).toBe('/bin:/sbin:/usr/sbin')
})

it.skipIf(process.platform === 'win32')("leaves nothing of npm's own for the user's programs", () => {
  // The script prints the environment that npm gives it, using the same Node.js that runs the
  // test.
  const scripts = { tell: `"${process.execPath}" -p "JSON.stringify(process.env)"` }
  fs.writeFileSync(path.join(directory, 'package.json'), JSON.stringify({ scripts }))
  // Makes npm pass on a setting of the project, which must be gone after the cleaning.
  fs.writeFileSync(path.join(directory, '.npmrc'), 'save-exact=true\n')
  // The test itself may have been started by npm, whose folders would then already be in the PATH.
  const folders = (process.env.PATH ?? '').split(':').filter((folder) => !/node_modules|node-gyp/.test(folder))
  // Two things here look like npm's but are the user's and must survive: the .bin folder, which
  // comes after the entries npm puts in front, and the setting in capitals.
  const before = {
    PATH: ['/mine/node_modules/.bin', ...folders].join(':'),
    HOME: directory,
    EDITOR: 'vi',
    NPM_CONFIG_REGISTRY: 'http://own.test/',
  }
  const told = execFileSync('npm', ['run', '--silent', 'tell'], { cwd: directory, env: before, encoding: 'utf8' })
  const env: Record<string, string> = JSON.parse(told)
  // Proves that npm did add something; otherwise the comparison below would show nothing.
  expect(env).toMatchObject({ npm_config_save_exact: 'true' })
  removeNpmEnvironment(env, process.platform)
  // These can come from the shell in which npm runs the script, so they are left out of the
  // comparison.
  const { PWD: _, OLDPWD: __, SHLVL: ___, _: ____, ...left } = env
  expect(left).toEqual(before)
})

describe('dispatch', () => {
  it('records a development run until it quits', async () => {
    // Two levels below the repository, as the options expect of an app that isn't packaged.
    const appPath = path.join(directory, 'checkout', 'apps', 'desktop')
    fs.mkdirSync(appPath, { recursive: true })
    const git = (...args: string[]) => execFileSync('git', args, { cwd: path.join(directory, 'checkout') }).toString()
    git('init', '-q')
    // Name and address are given here because the machine may have none configured; the empty
    // commit is enough for HEAD to resolve.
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
          // The window is already marked, so the database is the last condition and the state
          // turns to ready.
          status.recordDesktopDevLocalDbStartupResult({ ready: true })
          expect(record().startup).toEqual({ state: 'ready' })
        },
      }),
    })
    // Runs each listener twice, since removing the record again must do no harm.
    for (const listener of [...quit, ...quit]) listener()
    expect(fs.existsSync(file)).toBe(false)
  })

  it('tells the developers why a start failed, and nothing that comes later', async () => {
    const profile = { kind: 'default', isolationIntent: false, passive: false } as const
    const start = dispatch({
      devInstance: () =>
        desktopDevInstanceOptions({ packaged: false, userDataDir: directory, appPath: directory, profile, env: {} }),
      onWillQuit: vi.fn(),
      loadMain: async () => ({
        async bootstrapHost(status) {
          // Null stands for an unknown renderer process; the window still counts as ready.
          status.markDesktopDevWindowReady(null)
          // This failure settles the status, so the error thrown next reaches the caller but
          // doesn't replace LOCKED in the record.
          status.recordDesktopDevLocalDbStartupResult({ ready: false, error: { code: 'LOCKED', message: 'in use' } })
          throw new Error('no window')
        },
      }),
    })
    await expect(start).rejects.toThrow('no window')
    // The file is still there because the mocked onWillQuit never calls its listener.
    const { startup } = JSON.parse(fs.readFileSync(path.join(directory, 'dev-instance.json'), 'utf8'))
    expect(startup).toEqual({ state: 'failed', code: 'LOCKED', message: 'in use' })
  })
})
