/*
 * Runs the reading, changing and resolving of SSH host configurations against real files. Each
 * case starts with a fresh home folder, and HOME points there before the configs object is made.
 * The cases write files through small helpers, call the configs object, and compare the hosts it
 * reports or the bytes left on disk. One group also asks the `ssh` program whether it understands
 * the written entries the same way, so that program has to be installed.
 */
import { execFileSync } from 'node:child_process'
import fs from 'node:fs'
import path from 'node:path'
import { beforeEach, describe, expect, it, test, vi } from 'vitest'
import { createLogger } from '../../foundation/logger'
import { askProgramHere } from '../../foundation/shortPrograms'
import { makeTestDir } from '../../foundation/testProcesses'
import { splitWords } from './configText'
import { createHostConfigs, type HostConfigs, type ManagedHost } from './index'
import { matchExpressionMayApplyToAlias } from './matching'

let home: string
let ssh: string
let configs: HostConfigs

beforeEach(() => {
  home = makeTestDir()
  ssh = path.join(home, '.ssh')
  fs.mkdirSync(ssh)
  vi.stubEnv('HOME', home)
  // Copied after HOME is stubbed, so the copy carries the test's home and not the real one. TEAM
  // is there for an `Include` below.
  const env = { ...process.env, TEAM: 'infra' }
  configs = createHostConfigs({ env, ask: askProgramHere, log: createLogger('test') })
})

const write = (name: string, text: string | Buffer) => {
  const file = path.join(ssh, name)
  fs.mkdirSync(path.dirname(file), { recursive: true })
  fs.writeFileSync(file, text)
}
const readText = (name: string) => fs.readFileSync(path.join(ssh, name), 'utf8')
const hostsById = async () => Object.fromEntries((await configs.readHosts()).map((host) => [host.id, host]))

// Outside quotes a `#` starts a comment only where a word would begin, so `a#b` stays whole. A
// backslash goes only before a blank, `#`, a quote or another backslash, which leaves `C:\keys\id`
// unchanged.
it.each([
  [String.raw`"two words" one\ word #rest`, ['two words', 'one word']],
  [`a#b 'it is' c`, ['a#b', 'it is', 'c']],
  [String.raw`"say \"hi\"" C:\keys\id`, ['say "hi"', String.raw`C:\keys\id`]],
  ['  # nothing', []],
])('reads the words of %s', (text, words) => expect(splitWords(text)).toEqual(words))

// Only a failing `originalhost` rules the alias out here. `host other` doesn't, because ssh
// compares `host` with the name after `HostName` has been applied.
it.each([
  ['originalhost other*', false],
  ['user me originalhost build*', true],
  ['host other', true],
  ['originalhost *,!build-1', false],
  ['ALL', true],
])('knows whether "Match %s" can be about build-1', (expression, applies) =>
  expect(matchExpressionMayApplyToAlias(expression, 'build-1')).toBe(applies),
)

test('hosts come from all files, in the order in which ssh reads them', async () => {
  // ssh keeps the first value it meets for a setting, so the closing `Host *` fills only what is
  // still open: beta keeps its port 7 and takes the user, alpha keeps ada and takes port 2200.
  const lines = [
    'Include ~/.ssh/teams/*/hosts',
    'Include ~/.ssh/${TEAM}-own ${NOBODY}/x',
    'Host = web "db server" *.example.com !old',
    '\tHostName=%h.example.com',
    '\tIdentityFile "~/.ssh/keys/%r at %n"',
    'Match originalhost web',
    '  User late',
    'Host jump',
    '  ProxyCommand nc %h 22',
    'Host *',
    '  User everybody # but not all',
    '  Port 2200',
  ]
  write('config', lines.join('\r\n'))
  write('teams/b/hosts', 'Host beta\nPort 7\n')
  write('teams/a/hosts', 'Host alpha\nUser ada\n')
  write('teams/.hidden/hosts', 'Host hidden\n')
  write('infra-own', 'Host own\n')
  const read = await configs.read()
  expect(read.warnings).toEqual(['environment variable "NOBODY" is not set; Include was not expanded.'])
  expect(read.hosts.map(({ id, hostname, port, user }) => [id, `${user}@${hostname}:${port}`])).toEqual([
    ['alpha', 'ada@alpha:2200'],
    ['beta', 'everybody@beta:7'],
    ['own', 'everybody@own:2200'],
    ['web', 'late@web.example.com:2200'],
    ['db server', 'everybody@db server.example.com:2200'],
    ['jump', 'everybody@jump:2200'],
  ])
  const { web, jump } = await hostsById()
  // `%r` becomes `late` although the user is set further down: tokens are filled in once the user
  // of the host is settled.
  expect(web).toMatchObject({ authMethod: 'key', identityFile: path.join(ssh, 'keys/late at web') })
  expect(jump?.sshAuthentication?.unsupportedReason).toContain('ProxyCommand')
})

it.each([
  ['a quote that nobody closes', 'Host "web\n', 'syntax'],
  ['a file that includes itself', 'Include ~/.ssh/config\n', 'limit'],
])('%s is told, and keeps the hosts that were known', async (_what, text, kind) => {
  write('config', 'Host known\n')
  // This reading fills the memory of the configs object, which the failing one below falls back
  // on.
  await configs.readHosts()
  write('config', text)
  expect((await configs.read()).diagnostic).toMatchObject({ kind, path: path.join(ssh, 'config') })
  expect((await configs.readHosts()).map(({ id }) => id)).toEqual(['known'])
})

const host = (fields: Partial<ManagedHost> = {}): ManagedHost => ({
  ...{ id: 'build-1', hostname: 'build.example.com', port: 22, user: 'me', authMethod: 'agent' },
  ...fields,
})

describe('hosts of the settings', () => {
  it.each([
    ['nothing', Buffer.alloc(0)],
    ['an open end and CRLF', Buffer.from('# mine\r\nHost  a   b\r\n\tUser = x\r\n\r\n  # end')],
    ['bytes that are no text', Buffer.from('# caf\xe9\nHost a\n', 'latin1')],
  ])('join a configuration with %s, which keeps each byte', async (_what, before) => {
    write('config', before)
    await configs.add(host())
    await configs.add(host({ id: 'build-2', port: 2222 }))
    const after = fs.readFileSync(path.join(ssh, 'config'))
    // The old bytes have to be the tail of the new file, so the addition stands ahead of them. An
    // `Include` after a `Host` line would belong to that block only.
    expect(after.subarray(after.length - before.length).equals(before)).toBe(true)
    const line = `Include ${path.join(ssh, 'marnu_hosts')}`
    // Latin-1 gives one character for each byte, so the byte that isn't valid UTF-8 can't disturb
    // the search. Two additions must still leave a single `Include`.
    expect(
      after
        .toString('latin1')
        .split(/\r?\n/)
        .filter((one) => one === line),
    ).toHaveLength(1)
    expect(await hostsById()).toMatchObject({ 'build-1': { managedByMarnu: true }, 'build-2': { port: 2222 } })
  })

  it.each([
    ['blanks and quotes', { identityFile: `/keys/it's "my" key #1` }],
    ['signs that ssh fills in', { identityFile: '/keys/100%user/%h', hostname: 'fe80::1%eth0' }],
    ['a key that only the agent has', { authMethod: 'agent' as const, identityFile: '/keys/held' }],
    ['backslashes', { identityFile: String.raw`/keys/a\b\\c`, user: String.raw`DOMAIN\me` }],
  ])('mean the same to ssh, with %s', async (_what, fields) => {
    const wanted = host({ authMethod: 'key', ...fields })
    await configs.add(wanted)
    const settings = execFileSync('ssh', ['-G', '-F', path.join(ssh, 'config'), wanted.id], { encoding: 'utf8' })
    const { hostname, user } = wanted
    expect(settings.split('\n')).toEqual(expect.arrayContaining([`hostname ${hostname}`, `user ${user}`]))
    const known = (await hostsById())[wanted.id]
    expect(known).toMatchObject({ ...wanted, alias: wanted.id })
    if (!known) throw new Error('the host is gone')
    expect(await configs.resolve(known)).toMatchObject(wanted)
  })

  it('change and go without touching what else the file holds', async () => {
    await configs.add(host({ authMethod: 'key', identityFile: '/keys/one' }))
    await configs.add(host({ id: 'build-2' }))
    const own = '  ForwardAgent  yes # by hand\r\n'
    // Turns the file into one with CRLF and slips a foreign line into a host's block; `$&` stands
    // for the matched `User` line, which is kept.
    write('marnu_hosts', readText('marnu_hosts').replaceAll('\n', '\r\n').replace('  User me\r\n', `$&${own}\r\n`))
    // Asked anew for each change, since a token stands for the file as it was when read.
    const token = async () => (await configs.read()).writeToken
    await configs.update(host({ user: 'you', port: 2222 }), await token())
    expect(await hostsById()).toMatchObject({ 'build-1': { user: 'you', port: 2222, authMethod: 'agent' } })
    expect(readText('marnu_hosts')).toContain(own)
    // With all CRLF pairs taken out, a leftover `\n` would be a line written with the wrong
    // ending.
    expect(readText('marnu_hosts').replaceAll('\r\n', '')).not.toContain('\n')
    await configs.remove('build-1', await token())
    expect(Object.keys(await hostsById())).toEqual(['build-2'])
  })

  it('stay as they are when somebody else was there first', async () => {
    await configs.add(host())
    const { writeToken } = await configs.read()
    const changed = `${readText('marnu_hosts')}# by hand\n`
    write('marnu_hosts', changed)
    await expect(configs.remove('build-1', writeToken)).rejects.toMatchObject({ code: 'CONCURRENT_MODIFICATION' })
    await expect(configs.add(host())).rejects.toMatchObject({ code: 'HOST_EXISTS' })
    expect(readText('marnu_hosts')).toBe(changed)
  })

  it('leave nothing behind when the configuration can’t include them, or the file is somebody else’s', async () => {
    // A folder in the place of the file makes it impossible to add the `Include`, and
    // `marnu_hosts` must not remain from the attempt.
    fs.mkdirSync(path.join(ssh, 'config'))
    await expect(configs.add(host())).rejects.toThrow()
    expect(fs.readdirSync(ssh)).toEqual(['config'])
    write('marnu_hosts', 'Host theirs\n')
    await expect(configs.add(host())).rejects.toMatchObject({ code: 'OWNERSHIP_REQUIRED' })
    expect(readText('marnu_hosts')).toBe('Host theirs\n')
  })
})
