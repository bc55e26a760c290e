/*
 * Tests key making, listing and the sorting of agent failures with the real OpenSSH programs in a
 * fresh home folder for each test. The first test runs its own agent on a socket in that folder
 * and records the arguments of each program, so that it can search them for the passphrase
 * afterwards.
 */
import { type ChildProcess, spawn } from 'node:child_process'
import { once } from 'node:events'
import fs from 'node:fs'
import path from 'node:path'
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { askProgramHere, type ShortProgram } from '../../foundation/shortPrograms'
import { makeTestDir } from '../../foundation/testProcesses'
import { classifyAgentFailure } from './agentFailure'
import { createLocalKeys } from './index'

let home: string
let agent: ChildProcess | undefined

beforeEach(() => {
  home = makeTestDir()
  // `os.homedir()` follows HOME on POSIX systems, so this must come before `createLocalKeys`,
  // which reads it at once.
  vi.stubEnv('HOME', home)
})
afterEach(() => agent?.kill())

it('a new key gets a free name, and the agent takes it with its passphrase, which no command line shows', async () => {
  const socket = path.join(home, 'agent')
  agent = spawn('ssh-agent', ['-D', '-a', socket])
  // The agent prints its socket variables at the start, so the first output is the sign to go on.
  await once(agent.stdout ?? agent, 'data')
  const commands: string[] = []
  const ask = (program: ShortProgram) => {
    commands.push(program.args.join(' '))
    return askProgramHere(program)
  }
  const keys = createLocalKeys({ env: { ...process.env, SSH_AUTH_SOCK: socket }, ask })
  expect(await keys.list()).toEqual([])
  // Quotes, a dollar sign and a backslash would come out changed if a shell or `printf`
  // interpreted them on the way.
  const passphrase = `it's "a" $HOME \\n secret`
  const plain = await keys.generate({})
  const made = await keys.generate({ passphrase })
  expect(await keys.generate({ name: '../../etc/my key.pub' })).toMatchObject({
    privateKeyPath: path.join(home, '.ssh/my-key'),
  })
  // The first key took the default name, so the second got the next free number.
  expect([plain, made].map(({ privateKeyPath }) => path.basename(privateKeyPath))).toEqual(['marnu', 'marnu-2'])
  expect(fs.statSync(made.privateKeyPath).mode & 0o777).toBe(0o600)
  // The wrong passphrase comes first, while the agent does not yet hold the key.
  expect(await keys.addToAgent(made.privateKeyPath, 'wrong')).toMatchObject({ reason: 'bad_passphrase' })
  expect(await keys.addToAgent(made.privateKeyPath, passphrase)).toBeNull()
  const held = (await keys.list()).filter(({ inAgent }) => inAgent)
  expect(held).toMatchObject([{ privateKeyPath: made.privateKeyPath, fingerprintSha256: made.fingerprintSha256 }])
  expect(commands.join('\n')).not.toContain('secret')
})

it('pairs are listed by their types, also when nobody can read them', async () => {
  const folder = path.join(home, '.ssh')
  fs.mkdirSync(folder)
  // "AAAA" decodes to three bytes, too few for the length field a key begins with, so none of
  // these pairs has a fingerprint.
  const pairs = {
    id_ed25519_sk: 'sk-ssh-ed25519@openssh.com AAAA my yubikey',
    id_rsa: 'ssh-rsa AAAA',
    'a ecdsa': 'ecdsa-sha2-nistp256 AAAA',
    broken: '',
  }
  for (const [name, line] of Object.entries(pairs)) {
    fs.writeFileSync(path.join(folder, name), '')
    fs.writeFileSync(path.join(folder, `${name}.pub`), line)
  }
  // A public half without its private one must not show up in the list.
  fs.writeFileSync(path.join(folder, 'id_ed25519.pub'), 'ssh-ed25519 AAAA')
  const keys = await createLocalKeys({ env: { PATH: process.env.PATH }, ask: askProgramHere }).list()
  // Types outside the known order share the last place, where the path decides: `broken` comes
  // before `id_ed25519_sk`.
  expect(keys.map(({ type, comment }) => [type, comment])).toEqual([
    ['rsa', ''],
    ['ecdsa', ''],
    ['unknown', ''],
    ['ed25519-sk', 'my yubikey'],
  ])
})

it.each([
  ['Could not open a connection to your authentication agent.', 'agent_unavailable'],
  ['Error connecting to agent: No such file or directory', 'agent_unavailable'],
  ['/x: No such file or directory', 'no_such_file'],
  ['something else', 'other'],
])('knows what "%s" means', (stderr, reason) =>
  expect(classifyAgentFailure({ stderr, failure: { code: 1, text: '' } })).toMatchObject({ reason }),
)
