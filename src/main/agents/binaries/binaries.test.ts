import { execFileSync } from 'node:child_process'
import { createHash } from 'node:crypto'
import fs from 'node:fs'
import http from 'node:http'
import type { AddressInfo } from 'node:net'
import path from 'node:path'
import { afterEach, beforeEach, describe, expect, it, vi } from 'vitest'
import { packageRegistry } from '../../../../e2e/support/packageRegistry'
import { makeTestDir } from '../../foundation/testProcesses'
import { type AgentBinaries, createAgentBinaries } from '.'
import { extractPackage } from './extractPackage'
import { renameWithTransientRetry } from './renameWithTransientRetry'
import { supportsPin } from './systemInstallation'

const none = { version: '0.0.0', packages: {} }
const json = (file: string) => JSON.parse(fs.readFileSync(file, 'utf8'))

/** The packages that an agent needs, as the lock files have them. */
describe('the pinned packages', () => {
  interface Locked {
    name?: string
    version: string
    integrity: string
    os?: string[]
    cpu?: string[]
    libc?: string[]
  }
  const ofTheApp: Record<string, Locked> = json('package-lock.json').packages
  /** Those that aren't installed with the app, but for its tests. */
  const ofTheTests: Record<string, Locked> = json('e2e/agents/package-lock.json').packages

  const pin = (locked: Record<string, Locked>, folders: Iterable<string>) =>
    Object.fromEntries(
      [...folders].sort().map((folder) => {
        const { name, version, integrity, os, cpu, libc } = locked[folder] as Locked
        const only = { os: os?.[0], cpu: cpu?.[0], libc: libc?.[0] }
        return [folder, { name: name ?? folder.split('node_modules/').at(-1), version, integrity, ...only }]
      }),
    )

  const forSystems = (locked: Record<string, Locked>, folder: string) =>
    pin(
      locked,
      Object.keys(locked).filter((other) => other.startsWith(`${folder}-`)),
    )

  // After a change of the agents' packages: npx vitest run src/main/agents/binaries -u
  it('are those of the lock files', async () => {
    const sdk = 'node_modules/@anthropic-ai/claude-agent-sdk'
    const codex = 'node_modules/@openai/codex'
    const pi = 'node_modules/@earendil-works/pi-coding-agent'
    /** Its program is one bundle, but for these. */
    const besidePi = ['jiti', 'quickjs-wasi', '@silvia-odwyer/photon-node'].map((name) => `node_modules/${name}`)
    const pins = {
      'claude-code': {
        version: json(`${sdk}/package.json`).claudeCodeVersion,
        packages: forSystems(ofTheApp, sdk),
      },
      codex: { version: ofTheTests[codex]?.version, packages: forSystems(ofTheTests, codex) },
      pi: { version: ofTheTests[pi]?.version, packages: pin(ofTheTests, [pi, ...besidePi]) },
    }
    await expect(`${JSON.stringify(pins, null, 2)}\n`).toMatchFileSnapshot('pinnedPackages.json')
  })
})

describe('finding and fetching an agent', () => {
  const machine = { platform: 'linux', arch: 'x64', libc: 'glibc', node: '20.20.0' } as const
  let home: string
  let served: Buffer
  let archive: Buffer
  let requests: string[]
  let registry: http.Server
  const percents: number[] = []

  /** A package as npm makes them, with a program that answers its version. */
  function pack(version: string, change: (folder: string) => void = () => undefined): Buffer {
    const folder = path.join(makeTestDir(), 'package')
    fs.mkdirSync(path.join(folder, 'a'.repeat(90), 'b'.repeat(90)), { recursive: true })
    fs.writeFileSync(path.join(folder, 'a'.repeat(90), 'b'.repeat(90), 'deep.txt'), 'deep')
    fs.writeFileSync(path.join(folder, 'claude'), `#!/bin/sh\necho "${version} (Claude Code)"\n`, { mode: 0o755 })
    fs.writeFileSync(path.join(folder, 'large.bin'), Buffer.alloc(300_000, 7))
    change(folder)
    return execFileSync('tar', ['-czf', '-', '-C', path.dirname(folder), 'package'], { maxBuffer: 10_000_000 })
  }

  function agents(options: { readonly versionLimitMs?: number } = {}): AgentBinaries {
    const integrity = `sha512-${createHash('sha512').update(archive).digest('base64')}`
    return createAgentBinaries({
      ...options,
      userDataDir: path.join(home, 'data'),
      appDir: path.join(home, 'app'),
      fetch,
      environment: async () => ({ HOME: home, PATH: `/usr/bin:/bin:${path.dirname(process.execPath)}` }),
      onProgress: (_kind, percent) => percents.push(percent),
      machine,
      pins: {
        'claude-code': {
          version: '2.1.10',
          packages: {
            'node_modules/claude-linux': { name: '@scope/claude-linux', version: '0.3.10', integrity },
            'node_modules/claude-mac': { name: '@scope/claude-mac', version: '0.3.10', integrity, os: 'darwin' },
          },
        },
        codex: none,
        pi: none,
      },
    })
  }

  beforeEach(async () => {
    home = makeTestDir()
    archive = pack('2.1.10')
    served = archive
    requests = []
    percents.length = 0
    registry = http.createServer((request, response) => {
      requests.push(`${request.url} ${request.headers.authorization}`)
      response.writeHead(200, { 'content-length': served.length }).end(served)
    })
    await new Promise<void>((resolve) => registry.listen(0, '127.0.0.1', resolve))
    const address = `//127.0.0.1:${(registry.address() as AddressInfo).port}`
    fs.writeFileSync(
      path.join(home, '.npmrc'),
      `registry=http://127.0.0.1:9\n@scope:registry=http:${address}/npm/\n${address}/npm/:_authToken=the-token\n`,
    )
  })
  afterEach(() => {
    registry.close()
    registry.closeAllConnections()
  })

  const installed = (version: string) => path.join(home, 'data/claude-code', version)
  const install = (version: string, isComplete = true) => {
    fs.mkdirSync(installed(version), { recursive: true })
    fs.writeFileSync(path.join(installed(version), 'claude'), '', { mode: 0o755 })
    if (isComplete) fs.writeFileSync(path.join(installed(version), '.verified'), '')
  }

  it('fetches a missing one once, and finds it the next time', async () => {
    const first = agents()
    expect(first.getStatus('claude-code')).toEqual({ binaryReady: false })
    const [program, same] = await Promise.all([first.ensure('claude-code'), first.ensure('claude-code')])
    expect(program).toBe(path.join(installed('2.1.10'), 'claude'))
    expect(same).toBe(program)
    expect(requests).toEqual(['/npm/@scope/claude-linux/-/claude-linux-0.3.10.tgz Bearer the-token'])
    expect(percents.at(-1)).toBe(100)
    const deep = path.join(installed('2.1.10'), 'a'.repeat(90), 'b'.repeat(90), 'deep.txt')
    expect(fs.readFileSync(deep, 'utf8')).toBe('deep')
    expect(fs.statSync(path.join(installed('2.1.10'), 'large.bin')).size).toBe(300_000)

    const next = agents()
    expect(next.getStatus('claude-code')).toEqual({ binaryReady: true, binaryPath: program })
    expect(await next.binaryVersion('claude-code', { checkLatest: true })).toMatchObject({
      version: '2.1.10',
      updateAvailable: false,
    })
    expect(requests).toHaveLength(1)
  })

  it('installs nothing of a package with other bytes, or with another program in it', async () => {
    served = pack('6.6.6')
    await expect(agents().ensure('claude-code')).rejects.toThrow('is not the package that was pinned')
    archive = served
    await expect(agents().ensure('claude-code')).rejects.toThrow('failed version verification')
    expect(agents().getStatus('claude-code')).toEqual({ binaryReady: false })
    expect(fs.readdirSync(path.join(home, 'data/claude-code'))).toEqual([])
  })

  it('an installation removes older ones, but none that a session may still run', async () => {
    const running = agents()
    install('2.1.11')
    expect(running.getStatus('claude-code').binaryReady).toBe(true)
    for (const version of ['2.1.9', '2.1.12', '2.1.13']) install(version)
    await running.update('claude-code')
    const left = fs.readdirSync(path.join(home, 'data/claude-code')).sort()
    expect(left).toEqual(['2.1.10', '2.1.11', '2.1.13'])
  })

  it("prefers the newest complete installation, also when it is the user's own", async () => {
    const own = path.join(home, '.local/bin/claude')
    fs.mkdirSync(path.dirname(own), { recursive: true })
    fs.writeFileSync(own, '#!/bin/sh\necho "2.2.0 (Claude Code)"\n', { mode: 0o755 })
    expect(await agents().ensure('claude-code')).toBe(own)

    install('2.1.9') // older than the app wants
    expect(agents().getStatus('claude-code').binaryReady).toBe(false)
    for (const version of ['2.1.10', '2.1.99', '2.1.100']) install(version)
    install('2.1.101', false)
    const newest = path.join(installed('2.1.100'), 'claude')
    expect(agents().getStatus('claude-code').binaryPath).toBe(newest)
    expect(await agents().ensure('claude-code')).toBe(own)
    fs.writeFileSync(own, '#!/bin/sh\necho "2.1.50 (Claude Code)"\n')
    expect(await agents().ensure('claude-code')).toBe(newest)
    expect(requests).toEqual([])
  })

  it("takes the user's own that is too slow to tell its version, until it does", async () => {
    const own = path.join(home, '.local/bin/claude')
    fs.mkdirSync(path.dirname(own), { recursive: true })
    fs.writeFileSync(own, '#!/bin/sh\ntrap "exit 0" TERM\nwhile :; do sleep 0.1; done\n', { mode: 0o755 })
    const slow = agents({ versionLimitMs: 3000 })
    expect(await slow.ensure('claude-code')).toBe(own)
    expect(requests).toEqual([])
    fs.writeFileSync(own, '#!/bin/sh\necho 1.0.0\n')
    expect(await slow.find('claude-code')).toEqual({ binaryReady: false })
  })

  it('unpacks nothing but files and folders, and nothing beside its place', async () => {
    const file = path.join(home, 'bad.tgz')
    const unpack = () => extractPackage(file, path.join(home, 'out/in'))
    fs.writeFileSync(
      file,
      pack('1.0.0', (folder) => fs.symlinkSync('/etc', path.join(folder, 'link'))),
    )
    await expect(unpack()).rejects.toThrow('holds something that is no file')
    const source = makeTestDir()
    fs.writeFileSync(path.join(source, 'evil'), '')
    for (const name of ['package/../../evil', '/tmp/evil', 'package/..\\evil']) {
      execFileSync('tar', ['-czPf', file, '-C', source, `--transform=s,evil,${name.replaceAll('\\', '\\\\')},`, 'evil'])
      await expect(unpack()).rejects.toThrow('holds an unsafe path')
    }
    expect(fs.existsSync(path.join(home, 'out/evil'))).toBe(false)
  })
})

it('a newer pi of the same major version is found and fetched', async () => {
  const home = makeTestDir()
  const registry = await packageRegistry(home)
  fs.writeFileSync(path.join(home, '.npmrc'), `registry=${registry.url}\nfetch-retries=0\n`)
  const name = '@earendil-works/pi-coding-agent'
  const manifest = { dependencies: { helper: '1' }, scripts: { postinstall: `touch ${home}/ran` } }
  registry.publish('helper', '1.0.0', { 'index.js': 'exports.say = console.log' })
  for (const version of ['1.9.0', '1.11.0', '1.12.0-beta.1', '1.10.0', '2.0.0']) {
    registry.publish(name, version, { 'dist/bundle/cli.js': `require('helper').say('${version}')` }, manifest)
  }
  const create = () =>
    createAgentBinaries({
      userDataDir: path.join(home, 'data'),
      appDir: path.join(home, 'app'),
      fetch,
      environment: async () => ({ HOME: home, PATH: `/usr/bin:/bin:${path.dirname(process.execPath)}` }),
      pins: { 'claude-code': none, codex: none, pi: { version: '1.9.0', packages: {} } },
    })
  const older = path.join(home, 'data/agent-runtime/pi/1.8.0')
  fs.mkdirSync(older, { recursive: true })
  const program = await create().update('pi')
  expect(fs.existsSync(older)).toBe(false)
  expect(program).toBe(path.join(home, 'data/agent-runtime/pi/1.11.0/node_modules', name, 'dist/bundle/cli.js'))
  const latest = { latestVersion: '1.11.0', updateAvailable: false, latestCheckFailed: false }
  expect(await create().binaryVersion('pi', { checkLatest: true })).toMatchObject({ version: '1.11.0', ...latest })
  expect(fs.existsSync(path.join(home, 'ran'))).toBe(false)
  registry.publish(name, '1.13.0', { 'dist/bundle/cli.js': '' }, manifest)
  const running = create()
  const newer = { version: '1.11.0', latestVersion: '1.13.0', updateAvailable: true }
  expect(await running.binaryVersion('pi', { checkLatest: true })).toMatchObject(newer)
  await registry.close()
  fs.rmSync(path.join(home, '.npm'), { recursive: true })
  vi.useFakeTimers({ toFake: ['Date'], now: Date.now() + 2 * 60 * 60_000 })
  // It is still there for the user, who learns that it can't be had just now.
  expect(await running.binaryVersion('pi', { checkLatest: true })).toMatchObject({ ...newer, latestCheckFailed: true })
  await expect(running.update('pi')).rejects.toThrow()
  vi.useRealTimers()
  const unknown = { latestVersion: '1.9.0', updateAvailable: false, latestCheckFailed: true }
  expect(await create().binaryVersion('pi', { checkLatest: true })).toMatchObject({ version: '1.11.0', ...unknown })
}, 60_000)

it('knows which versions of the user fit', () => {
  const cases = [
    ['claude-code', '2.1.10', true],
    ['claude-code', '2.2.0', true],
    ['claude-code', '2.1.9', false],
    ['claude-code', '2.2.0-beta.1', false],
    ['codex', '2.1.10', true],
    ['codex', '2.1.11', false],
    ['pi', '2.2.0', true],
    ['pi', '2.1.9', false],
    ['pi', '3.0.0', false],
  ] as const
  for (const [kind, version, fits] of cases)
    expect([kind, version, supportsPin(kind, version, '2.1.10')]).toEqual([kind, version, fits])
})

it('on Windows a folder that is held for a moment is moved a little later', async () => {
  const held = Object.assign(new Error('held'), { code: 'EPERM' })
  const options = { signal: new AbortController().signal, delaysMs: [1, 1] }
  const move = (platform: NodeJS.Platform, failures: number) => {
    let left = failures
    const rename = async () => {
      if (left-- > 0) throw held
    }
    return renameWithTransientRetry('a', 'b', { ...options, platform }, rename)
  }
  await move('win32', 2)
  await expect(move('win32', 3)).rejects.toBe(held)
  await expect(move('linux', 1)).rejects.toBe(held)
})
