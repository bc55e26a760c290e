/*
 * Runs the host settings with their actual configuration, pool and preference store on a temporary
 * home directory. Requests go through the router as if a window had sent them, and the tests look
 * at the answers, the error codes and the files left behind. The session database alone is
 * imitated, by `sessionOf` and `queryOne`, which tests reassign to have a host in use or the query
 * fail. `beforeEach` builds everything anew, so no test sees the hosts of another.
 */
import fs from 'node:fs'
import path from 'node:path'
import { IpcError } from '@marnu/maker-shared/ipcErrors'
import type { RemoteHostInput, RemoteHostList } from '@marnu/maker-shared/remoteHosts/hosts'
import { beforeEach, expect, it, vi } from 'vitest'
import { createLogger } from '../../foundation/logger'
import type { OwnerWork } from '../../foundation/ownerWork'
import { createRouter } from '../../foundation/router'
import { askProgramHere } from '../../foundation/shortPrograms'
import { makeTestDir } from '../../foundation/testProcesses'
import { createHostConfigs } from '../config'
import { createHostKeys, createSshPool } from '../connection'
import { createLocalKeys } from '../keys'
import { createAgentProxies, createHostPreferences, serveHostSettings } from './index'

const log = createLogger('test')
let home: string
let sessionOf: string | undefined
let queryOne: (sql: string, params?: readonly unknown[]) => Promise<unknown>
let ask: (request: string, ...args: readonly unknown[]) => Promise<RemoteHostList>

beforeEach(() => {
  home = makeTestDir()
  // Has to come before the configuration and the keys are set up, since both receive
  // `process.env`.
  vi.stubEnv('HOME', home)
  fs.mkdirSync(path.join(home, '.ssh'))
  // A host in the user's own file, which the app does not manage. Its name is also that of a
  // property every object inherits.
  write('config', 'Host constructor\n  User me\n')
  sessionOf = undefined
  queryOne = async (_sql, [id] = []) => (id === sessionOf ? { id } : undefined)
  // The bridge never delivers a call and there are no windows to push to: `ask` dispatches to the
  // router directly.
  const router = createRouter({ bridge: { onCall: () => () => {} }, windows: { all: () => [] } } as never)
  const configs = createHostConfigs({ env: process.env, ask: askProgramHere, log })
  const pool = createSshPool({
    readConfigs: configs.readHosts,
    hostKeys: createHostKeys(path.join(home, 'known')),
    confirmFirstKey: async () => false,
    log,
  })
  const preferences = createHostPreferences(home, log)
  serveHostSettings({
    ...{ router, configs, pool, preferences, log },
    // The arrow function looks up `queryOne` at each call, so a test can replace it after the
    // setup.
    captureOwner: () =>
      ({ db: { queryOne: (...args: Parameters<typeof queryOne>) => queryOne(...args) } }) as OwnerWork,
    keys: createLocalKeys({ env: process.env, ask: askProgramHere }),
    proxies: createAgentProxies(preferences, pool, log),
    confirmHostKeyChange: pool.confirmHostKeyChange,
    installLogOf: () => [],
    onUsed: () => {},
  })
  const window = { isAlive: () => true } as never
  // The cast suits the requests that return the list; others, such as `add-key-to-agent`, answer
  // with something else.
  ask = async (request, ...args) =>
    (await router.dispatch({ kind: 'window', window }, `remote-ssh:${request}`, args)) as RemoteHostList
})

const write = (name: string, text: string) => fs.writeFileSync(path.join(home, '.ssh', name), text)
const build: RemoteHostInput = { hostname: 'build.example.com', port: 22, user: 'me', authMethod: 'agent' }
/**
 * An error that is no `IpcError` comes back whole, so a failed expectation shows it.
 */
const codeOf = (asked: Promise<unknown>) =>
  asked.then(
    () => 'done',
    (error) => (error instanceof IpcError ? error.code : error),
  )

it('a host that a session works on stays where it leads, and everything else about it can change', async () => {
  await ask('add-host', 'build', build)
  sessionOf = 'build'
  expect(await codeOf(ask('update-host', 'build', { ...build, hostname: 'other' }))).toBe('PRECONDITION_FAILED')
  expect(await codeOf(ask('remove-host', 'build'))).toBe('PRECONDITION_FAILED')
  // Space and quotes in the name check that the path survives being written to the configuration
  // and read again.
  const key = path.join(home, '.ssh/id "work"')
  await ask('update-host', 'build', { ...build, authMethod: 'key', identityFile: key })
  // This update leaves out `identityFile`, yet the name is still expected below. The page never
  // learns the full path, so leaving it out must keep the present one.
  const { hosts } = await ask('update-host', 'build', { ...build, authMethod: 'key' })
  expect(hosts.find(({ id }) => id === 'build')).toMatchObject({ authMethod: 'key', identityFileName: 'id "work"' })
  // In JSON the quotes of the path are escaped. The search has to use the same escaped form,
  // without the outer quotes, or it could never find a leaked path.
  expect(JSON.stringify(hosts)).not.toContain(JSON.stringify(key).slice(1, -1))
  // When the database can't answer, the host must not count as unused: the removal fails, and the
  // host is still there for the last step.
  queryOne = () => Promise.reject(new Error('no database'))
  expect(await codeOf(ask('remove-host', 'build'))).toBe('INTERNAL')
  queryOne = async () => undefined
  expect((await ask('remove-host', 'build')).hosts.map(({ id }) => id)).toEqual(['constructor'])
})

it.each([
  ['the name of a host that the user has', ['add-host', 'constructor', build], 'ALREADY_EXISTS'],
  ['a host of the user’s own file', ['remove-host', 'constructor'], 'PERMISSION_DENIED'],
  ['an option in place of a name', ['add-host', '-oProxyCommand=x', build], 'INVALID_PARAMS'],
  ['a line in place of an address', ['add-host', 'x', { ...build, hostname: 'a\n  ProxyCommand x' }], 'INVALID_PARAMS'],
  ['a variable in a path', ['add-host', 'x', { ...build, identityFile: '/${HOME}/k' }], 'INVALID_PARAMS'],
  ['a key of somebody else', ['add-key-to-agent', '/etc/ssh/key', ''], 'done'],
] as const)('refuses %s', async (_what, [request, ...args], code) => {
  const before = fs.readdirSync(path.join(home, '.ssh'))
  expect(await codeOf(ask(request, ...args))).toBe(code)
  // Compares file names only: a refused request must not leave a new file behind.
  expect(fs.readdirSync(path.join(home, '.ssh'))).toEqual(before)
})

it('nothing is written beside a configuration that can’t be read', async () => {
  // The quote is never closed, so the file can't be parsed. Adding is refused, while listing still
  // answers and reports the problem.
  write('config', 'Host "x\n')
  expect(await codeOf(ask('add-host', 'build', build))).toBe('SSH_CONFIG_IO_FAILED')
  expect((await ask('list-hosts')).problem).toMatchObject({ kind: 'syntax' })
})

it('wishes for a host outlast a broken file beside them, whatever the host is called', async () => {
  const file = path.join(home, 'ssh-host-prefs.json')
  // Broken JSON must not stop the list: the host appears with the default wishes.
  fs.writeFileSync(file, '{"constructor":')
  expect((await ask('list-hosts')).hosts).toMatchObject([{ id: 'constructor', autoConnect: false }])
  const agentProxy = { enabled: true, mode: 'env', proxyUrl: 'http://proxy:3128' }
  await ask('set-preferences', 'constructor', { displayName: ' Mine ', agentProxy })
  // Sends `autoConnect` alone; the name and proxy from the request before must still be there, the
  // name trimmed from ` Mine ` to `Mine`.
  const { hosts } = await ask('set-preferences', 'constructor', { autoConnect: true })
  expect(hosts).toMatchObject([{ displayName: 'Mine', autoConnect: true, agentProxy }])
  // The unreadable text is kept beside the new file and not lost with the first save.
  expect(fs.readFileSync(`${file}.unreadable`, 'utf8')).toBe('{"constructor":')
  expect((await ask('set-preferences', 'constructor', { agentProxy: null })).hosts[0]).not.toHaveProperty('agentProxy')
})
