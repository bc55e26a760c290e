/*
 * Runs the connection pool against an SSH host started for each test, whose key and line the test
 * can change. Each test gets its host, pool and key lists from setUp and then looks at status,
 * error codes and the questions asked. Between them they cover keys that are new or have changed,
 * a line that goes dead, and logins that are refused.
 */
import fs from 'node:fs'
import net from 'node:net'
import os from 'node:os'
import path from 'node:path'
import { expect, it, onTestFinished, vi } from 'vitest'
import { createHostKeys } from '../src/main/remoteHosts/connection'
import type { SshHostConfig } from '../src/main/remoteHosts/types'
import { until } from './support/host'
import { connectionsTo, startSshHost } from './support/sshHost'

/**
 * Vitest runs the onTestFinished callbacks in reverse order: the pool closes before its host, and
 * the folder that both use goes last. The first key is accepted by default, so a test has to look
 * at confirmFirstKey to learn whether anybody was asked.
 */
async function setUp(config: Partial<SshHostConfig> = {}) {
  const folder = fs.mkdtempSync(path.join(os.tmpdir(), 'marnu-ssh-'))
  onTestFinished(() => fs.rmSync(folder, { recursive: true, force: true }))
  const host = await startSshHost(path.join(folder, 'host'))
  onTestFinished(() => host.close())
  const confirmFirstKey = vi.fn(async () => true)
  const usersFile = path.join(folder, 'known_hosts')
  const hostKeys = createHostKeys(path.join(folder, 'own_hosts'), { usersFiles: [usersFile] })
  const pool = connectionsTo(host, folder, { config, hostKeys, confirmFirstKey })
  onTestFinished(() => pool.close())
  return { host, pool, confirmFirstKey, usersFile }
}

it('the first key of a host is asked about once, and a new one stops everything until the user has seen both', async () => {
  const { host, pool, confirmFirstKey } = await setUp()
  const build = await pool.connect('build')
  // Quotes, a letter beyond ASCII, both output streams and an exit code other than 0 have to come
  // through unchanged and unmixed.
  const said = await build.exec('cat; echo "$HOME" >&2; exit 3', { input: 'über "alles"\n' })
  expect(said).toEqual({ exitCode: 3, stdout: 'über "alles"\n', stderr: `${host.home}\n` })
  await build.disconnect()
  // The second connection finds the key that was accepted for the first, so the count of questions
  // stays at one.
  await pool.connect('build')
  expect(confirmFirstKey).toHaveBeenCalledTimes(1)

  await host.restart({ newKey: true })
  await until('the break', async () => build.getStatus() === 'failed', 15_000)
  await expect(pool.connect('build')).rejects.toMatchObject({ code: 'SSH_HOST_KEY_MISMATCH' })
  // Three answers follow: a no, a yes whose window is gone, and a yes with its window still there.
  // Only the last replaces the key; after the other two, connecting still fails with the mismatch.
  const answer = { hostId: 'build', isWindowAlive: () => true }
  const confirm = vi.fn(async () => false)
  expect(await pool.confirmHostKeyChange({ ...answer, confirm })).toBe(false)
  expect(await pool.confirmHostKeyChange({ ...answer, confirm: async () => true, isWindowAlive: () => false })).toBe(
    false,
  )
  await expect(pool.connect('build')).rejects.toMatchObject({ code: 'SSH_HOST_KEY_MISMATCH' })
  expect(await pool.confirmHostKeyChange({ ...answer, confirm: async () => true })).toBe(true)
  await pool.connect('build')
  // Still one: a changed key goes through confirmHostKeyChange and is not treated as a first key.
  expect(confirmFirstKey).toHaveBeenCalledTimes(1)
  expect(confirm).toHaveBeenCalledWith(expect.objectContaining({ host: `[127.0.0.1]:${host.port}` }))
})

it("the user's own list counts, whichever of its keys the host likes best", async () => {
  const { host, pool, confirmFirstKey, usersFile } = await setUp()
  // Just the second of the host's key lines goes into the user's list. The connection has to
  // settle on that key, even if the host would offer another first.
  const [, rsa = ''] = host.knownHosts().split('\n')
  fs.writeFileSync(usersFile, `${rsa}\n`)
  await pool.connect('build')
  expect(confirmFirstKey).not.toHaveBeenCalled()
})

it('a dead line is noticed and comes back with its forwards', async () => {
  const { host, pool } = await setUp()
  const build = await pool.connect('build')
  const server = net.createServer((socket) => socket.end('from here')).listen(0, '127.0.0.1')
  onTestFinished(() => void server.close())
  await until('the server', async () => server.listening)
  const { port: localPort } = server.address() as net.AddressInfo
  const forward = await build.ensureRemoteForward({ localHost: '127.0.0.1', localPort })
  // /dev/tcp is a feature of bash, hence the explicit bash. The server closes after its answer,
  // which lets cat end.
  const ask = (port: number) => build.exec(`bash -c 'cat < /dev/tcp/127.0.0.1/${port}'`, { timeoutMs: 5000 })
  expect((await ask(forward.remotePort)).stdout).toBe('from here')
  host.line.freeze()
  // The loss has to be seen before the line is thawed. Otherwise the wait for "ready" could be met
  // by the old connection.
  await until('the dead line', async () => build.getStatus() !== 'ready', 20_000)
  host.line.thaw()
  await until('the new connection', async () => build.getStatus() === 'ready', 20_000)
  // Asking may fail until the forward is back, so a rejection counts as "not yet".
  await until('the forward', async () => (await ask(forward.remotePort).catch(() => undefined))?.stdout === 'from here')
})

it('a refused login says what helps, names no place of a key, and is not tried again', async () => {
  const { host, pool } = await setUp()
  // With its public key file emptied, the host no longer accepts the user's key.
  fs.writeFileSync(path.join(path.dirname(host.identityFile), 'user.pub'), '')
  await expect(pool.connect('build')).rejects.toMatchObject({
    code: 'SSH_AUTH_FAILED',
    message: expect.stringMatching(/ssh-copy-id -p \d+ -i <public-key-file>/),
  })
  expect(pool.get('build')?.getStatus()).toBe('failed')
  const missing = await setUp({ identityFile: '/nowhere/id_secret' })
  // One attempt, looked at twice: first for its code, then to see that the message leaves out the
  // name of the key file.
  const refusal = missing.pool.connect('build')
  await expect(refusal).rejects.toMatchObject({ code: 'SSH_KEY_FILE_NOT_FOUND' })
  await expect(refusal).rejects.not.toThrow('id_secret')
})
