import { createHash } from 'node:crypto'
import fs from 'node:fs'
import path from 'node:path'
import { expect, test, vi } from 'vitest'
import { createLogger } from '../../foundation/logger'
import { makeTestDir } from '../../foundation/testProcesses'
import { runProcess } from '../driver/process'
import { createInstaller } from './installer'
import { clearStaleCuaInstallLock } from './lock'
import { getCuaDriverReleaseAssetName, pickLatestCuaDriverRelease, resolveCuaDriverHostArch } from './release'
import { createTestSigner } from './signing.testing'
import { createDriverUpdates } from './updates'

const log = createLogger('test')
const WORKFLOW = 'https://github.com/trycua/cua/.github/workflows/cd-rust-cua-driver.yml@refs/tags/'
const ISSUER = 'https://token.actions.githubusercontent.com'

test('an installer runs only as its makers have published it, and changes no other program', async () => {
  const folder = makeTestDir()
  const { trustedRoot, signFile } = await createTestSigner()
  const script = Buffer.from(`#!/bin/bash
. "$(dirname "$0")/_install-common.sh"
stop_cua_driver_daemons; show_cua_driver_daemon_survivors; unregister_other_cua_driver_copies
echo "$* $CUA_DRIVER_RS_VERSION $DO_NOT_TRACK $HTTPS_PROXY" > '${folder}/ran'
`)
  const digest = createHash('sha256').update(script).digest('hex')
  const published = {
    '_install-rust.sh': script,
    SHA256SUMS: `${'0'.repeat(64)}  other.tar.gz\n${digest}  _install-rust.sh\n`,
    '_install-rust.sh.sigstore.json': await signFile(script, `${WORKFLOW}cua-driver-rs-v1.2.3`, ISSUER),
  }
  const install = (changed: Partial<typeof published> = {}) => {
    const files = { ...published, ...changed }
    return createInstaller({
      fetch: async (address) => {
        const [, name] = /\/download\/cua-driver-rs-v1\.2\.3\/(.+)$/.exec(String(address)) ?? []
        const file = files[name as keyof typeof files]
        return new Response(file ? new Uint8Array(Buffer.from(file as Buffer)) : null, { status: file ? 200 : 404 })
      },
      resolveProxy: async () => 'http://proxy:1',
      run: runProcess,
      readStatus: async () => ({ installed: fs.existsSync(`${folder}/ran`), version: '1.2.3' }),
      readResource: async (name) =>
        name === 'sigstoreRoot.json'
          ? JSON.stringify(trustedRoot)
          : fs.readFileSync(path.join('resources/computer', name), 'utf8'),
      log,
      home: folder,
      idleMs: 400,
      pollMs: 100,
    })('1.2.3')
  }
  const changed = Buffer.concat([script, Buffer.from('rm -rf /')])
  const changedSum = `${createHash('sha256').update(changed).digest('hex')}  _install-rust.sh`
  const signedBy = async (signer: string, issuer: string) => ({
    '_install-rust.sh.sigstore.json': await signFile(script, signer, issuer),
  })
  const faults: readonly (readonly [RegExp, Partial<typeof published>])[] = [
    [/another digest/, { '_install-rust.sh': changed }],
    [/signature verification/, { '_install-rust.sh': changed, SHA256SUMS: changedSum }],
    [/identity/, await signedBy(`${WORKFLOW}cua-driver-rs-v1.2.30`, ISSUER)],
    [/issuer|extension/, await signedBy(`${WORKFLOW}cua-driver-rs-v1.2.3`, 'https://else.example')],
    [/bundle/, { '_install-rust.sh.sigstore.json': '{}' }],
  ]
  for (const [reason, fault] of faults) await expect(install(fault)).rejects.toThrow(reason)
  expect(fs.existsSync(`${folder}/ran`)).toBe(false)
  const idle = Buffer.from('sleep 60')
  const idleSum = `${createHash('sha256').update(idle).digest('hex')}  _install-rust.sh`
  const idleSigned = await signFile(idle, `${WORKFLOW}cua-driver-rs-v1.2.3`, ISSUER)
  const sleeping = { '_install-rust.sh': idle, SHA256SUMS: idleSum, '_install-rust.sh.sigstore.json': idleSigned }
  await expect(install(sleeping)).rejects.toThrow('did nothing any more')
  expect(await install()).toMatchObject({ ok: true, status: { installed: true } })
  expect(fs.readFileSync(`${folder}/ran`, 'utf8')).toBe(
    '--no-modify-path --no-connect --no-test 1.2.3 1 http://proxy:1\n',
  )
  fs.rmSync(folder, { recursive: true })
})

test('the mark of an installer goes only when that has died', async () => {
  const folder = makeTestDir()
  const lock = path.join(folder, '.install.lock.d')
  const clear = (info: string | undefined, isAlive: boolean) => {
    fs.mkdirSync(lock, { recursive: true })
    if (info !== undefined) fs.writeFileSync(path.join(lock, 'info'), info)
    return clearStaleCuaInstallLock(lock, () => isAlive, log)
  }
  expect(await clear(undefined, false)).toBe(false)
  expect(await clear('started=1\n', false)).toBe(false)
  expect(await clear('started=1\npid=42\n', true)).toBe(false)
  expect(await clear('started=1\npid=42\n', false)).toBe(true)
  expect(fs.existsSync(lock)).toBe(false)
  fs.rmSync(folder, { recursive: true })
})

const release = (version: string, ...names: (string | null)[]) => ({
  tag_name: `cua-driver-rs-v${version}`,
  assets: names.map((name) => ({ name, size: 1 })),
})

test('the newest version counts, not the last word; other products and broken entries do not', () => {
  const listed = [{ tag_name: 'agent-v9.0.0' }, {}, release('1.2.0'), release('1.10.0', 'a'), release('1.10.0', 'b')]
  expect(pickLatestCuaDriverRelease([...listed, release('1.9.9')])).toEqual({
    version: '1.10.0',
    assets: [{ name: 'a', size: 1 }],
  })
})

test.each([
  ['linux', 'aarch64', 'cua-driver-rs-1.0.0-linux-arm64-binary.tar.gz'],
  ['linux', 'x86_64', 'cua-driver-rs-1.0.0-linux-x86_64-binary.tar.gz'],
  ['linux', 'riscv64', null],
  ['darwin', 'anything', 'cua-driver-rs-1.0.0-darwin-universal.tar.gz'],
  ['win32', 'AMD64', 'cua-driver-rs-1.0.0-windows-x86_64.zip'],
  ['freebsd', 'x86_64', null],
] as const)('%s on %s gets %s', (platform, machine, name) => {
  expect(getCuaDriverReleaseAssetName('1.0.0', platform, machine)).toBe(name)
})

test('a computer that does not say what it is is what its Node was built for', () => {
  const env = { PROCESSOR_ARCHITECTURE: 'ARM64' }
  expect(resolveCuaDriverHostArch('win32', 'unknown', { env, builtFor: 'x64' })).toBe('arm64')
  expect(resolveCuaDriverHostArch('linux', '', { env, builtFor: 'x64' })).toBe('x64')
  expect(resolveCuaDriverHostArch('linux', 'mips', { env, builtFor: 'x64' })).toBeNull()
})

test('what was known of the newest driver stays known while the list cannot be read', async () => {
  const nameOf = (version: string) => getCuaDriverReleaseAssetName(version)
  let current = '1.0.0'
  let answer: unknown = [release('2.0.0', nameOf('2.0.0')), release('3.0.0', 'for another system')]
  const fetch = vi.fn(async () => (answer ? Response.json(answer) : new Response('', { status: 500 })))
  const updates = createDriverUpdates({ fetch, readVersion: async () => current, log })
  const offered = { latestVersion: '2.0.0', updateAvailable: true, updating: false }
  expect(await updates.check()).toMatchObject(offered)
  expect(await updates.check()).toMatchObject(offered)
  expect(fetch).toHaveBeenCalledTimes(1)
  answer = undefined
  expect(await updates.check({ force: true })).toMatchObject({ ...offered, checkStatus: 'failed' })
  await updates.during(async () => {
    expect(await updates.check({ force: true })).toMatchObject({ ...offered, updating: true })
  })
  expect(fetch).toHaveBeenCalledTimes(2)
  current = '2.0.0'
  expect(await updates.check({ force: true })).toMatchObject({ latestVersion: '2.0.0', updateAvailable: false })
})

test('a driver that was withdrawn meanwhile gives way to the next one', async () => {
  const names = ['1.5.0', '2.0.0'].map((version) => release(version, getCuaDriverReleaseAssetName(version)))
  const fetch = async (address: unknown) =>
    String(address).includes('/tags/') ? new Response('', { status: 404 }) : Response.json(names)
  const updates = createDriverUpdates({
    fetch: fetch as typeof globalThis.fetch,
    readVersion: async () => '1.0.0',
    log,
  })
  await updates.check()
  expect(await updates.revalidateTarget()).toBe('1.5.0')
})
