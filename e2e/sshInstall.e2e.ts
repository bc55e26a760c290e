/*
 * Installs small made-up packages on an SSH host that runs on this computer, so the tests can look
 * at the result directly on the disk and start the program themselves. The packages come from a
 * registry of the test's own, and their integrity values from publishing them there. The tests
 * cover the way by the host's registry, the way by this computer when a package is missing there,
 * and the upload of a single file that both the quoting and the size check have to get right.
 */
import { execFileSync } from 'node:child_process'
import fs from 'node:fs'
import os from 'node:os'
import path from 'node:path'
import { expect, it, onTestFinished, vi } from 'vitest'
import type { HostPackages, PinnedPackage } from '../src/main/agents'
import { createInstaller, uploadBundle } from '../src/main/remoteHosts/install'
import { packageRegistry } from './support/packageRegistry'
import { connectionsTo, startSshHost } from './support/sshHost'

const NODE = '22.0.1'
const AGENT = '3.2.1'

/** A host, and small packages in the place of Node and of an agent. */
async function setUp() {
  const folder = fs.mkdtempSync(path.join(os.tmpdir(), 'marnu-install-'))
  onTestFinished(() => fs.rmSync(folder, { recursive: true, force: true }))
  const registry = await packageRegistry(folder)
  onTestFinished(() => registry.close())
  const host = await startSshHost(path.join(folder, 'host'), {
    env: { npm_config_registry: registry.url },
  })
  onTestFinished(() => host.close())
  const pool = connectionsTo(host, folder)
  onTestFinished(() => pool.close())
  // Publishes a package with one script in it and returns the pin that belongs to it. The 70,000
  // bytes of value 200 are not valid UTF-8, so treating them as text on the way would change their
  // size.
  const pin = (name: string, version: string, script: string, file: string): PinnedPackage => ({
    name,
    version,
    integrity: registry.publish(name, version, {
      [file]: `#!/bin/sh\n${script}\n`,
      'data.bin': Buffer.alloc(70_000, 200),
    }),
  })
  // Asked for its version, this says v22.0.1, as pinned. Anything else goes to the Node that runs
  // the tests, so scripts still work.
  const node = pin(
    'node-small',
    NODE,
    `[ "$1" = --version ] && echo v${NODE} || exec "${process.execPath}" "$@"`,
    'bin/node',
  )
  const packages: HostPackages = {
    ...{ node, version: AGENT, program: 'claude' },
    packages: [['.', pin('@small/agent', AGENT, `echo "${AGENT} (Small)"`, 'claude')]],
  }
  const keeperFile = path.join(folder, 'keeper.cjs')
  fs.writeFileSync(keeperFile, '// says nothing')
  const fetchPackage = vi.fn(async ({ name, version }: PinnedPackage) => {
    const answer = await fetch(`${registry.url}/${name}/-/${name.split('/').at(-1)}-${version}.tgz`)
    return new Uint8Array(await answer.arrayBuffer())
  })
  const installerOf = (given: HostPackages) =>
    createInstaller({ packagesFor: () => given, keeperFile, findRegistry: async () => '', fetchPackage })
  const tree = path.join(host.home, '.tovra-server/v1')
  return { host, registry, build: await pool.connect('build'), packages, installerOf, fetchPackage, tree }
}

it('an agent is installed once, whole, and only as it was pinned', async () => {
  const { build, packages, installerOf, registry, fetchPackage, tree } = await setUp()
  const [[place, agent] = []] = packages.packages
  if (!place || !agent) throw new Error('there is no agent')
  // A sound package under the integrity of another one. It has to be refused after the download,
  // and the folders of the attempt have to be gone again.
  const forged = { ...packages, packages: [[place, { ...agent, integrity: packages.node.integrity }]] as const }
  await expect(installerOf(forged).prepare(build, 'claude-code')).rejects.toThrow('is not the package that was pinned')
  expect(fs.readdirSync(tree).filter((name) => /^agents|^\.install/.test(name))).toEqual([])

  const progress: string[] = []
  const installer = installerOf(packages)
  // Two installers work on one host at the same time. Both have to finish, and no working folder
  // of either may remain.
  const [prepared] = await Promise.all([
    installer.prepare(build, 'claude-code', ({ kind }) => progress.push(kind)),
    // As another computer would at the same time.
    installerOf(packages).prepare(build, 'claude-code'),
  ])
  expect(execFileSync(prepared.program).toString()).toBe(`${AGENT} (Small)\n`)
  expect(fs.statSync(path.join(path.dirname(prepared.program), 'data.bin')).size).toBe(70_000)
  expect(fs.readFileSync(prepared.keeper, 'utf8')).toBe('// says nothing')
  // The mask takes off the bits for the file type. What is left says that the tree is open to its
  // owner alone.
  expect(fs.statSync(tree).mode & 0o777).toBe(0o700)
  expect(progress).toContain('ready')
  expect(fs.readdirSync(tree).filter((name) => name.startsWith('.install'))).toEqual([])
  const asked = registry.requests.length
  await installer.prepare(build, 'claude-code')
  // A second call asks the registry for nothing more. The 0 covers the whole test: no package had
  // to come by way of this computer.
  expect([registry.requests.length, fetchPackage.mock.calls.length]).toEqual([asked, 0])
})

it('a host that does not reach the registry gets the packages from here', async () => {
  const { build, packages, installerOf, registry, fetchPackage } = await setUp()
  // Fetched while the registry still has it, to be handed out later.
  const lost = await fetchPackage({ name: '@small/agent', version: AGENT, integrity: '' })
  registry.lose('@small/agent', AGENT)
  const [[, agent] = []] = packages.packages
  fetchPackage.mockImplementation(async (wanted) => {
    // Compared by identity, so the installer has to pass on the very pin it was given. A request
    // for Node fails here, because the host can get that one by itself.
    if (wanted !== agent) throw new Error('the host has it already')
    // Bytes that come from here are held against the pin just like those from the registry.
    return new Uint8Array([1, 2, 3])
  })
  await expect(installerOf(packages).prepare(build, 'claude-code')).rejects.toThrow(
    'is not the package that was pinned',
  )
  // This gives the agent's bytes whatever is asked for, which is enough since just the agent is
  // missing. The failed attempt before must not stand in the way.
  fetchPackage.mockImplementation(async () => lost)
  const { program } = await installerOf(packages).prepare(build, 'claude-code')
  expect(execFileSync(program).toString()).toBe(`${AGENT} (Small)\n`)
})

it('a file arrives whole or not at all, whatever it is called', async () => {
  const { host, build } = await setUp()
  const target = path.join(host.home, `it's "$(touch hacked)" & more`, 'file')
  await uploadBundle(build, Buffer.from('first'), target)
  // Five bytes that claim to be nine, as if the transfer had broken off. The file from before has
  // to stay, with no partial one beside it.
  const cut = Object.defineProperty(Buffer.from('short'), 'byteLength', { value: 9 })
  await expect(uploadBundle(build, cut, target)).rejects.toThrow('size mismatch: expected 9 got')
  expect(fs.readFileSync(target, 'utf8')).toBe('first')
  expect(fs.readdirSync(path.dirname(target))).toEqual(['file'])
  // This would exist if the folder's name had been run as a command.
  expect(fs.existsSync(path.join(host.home, 'hacked'))).toBe(false)
})
