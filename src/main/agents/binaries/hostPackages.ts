import { mkdtemp, readFile, rm } from 'node:fs/promises'
import os from 'node:os'
import path from 'node:path'
import type { AgentKind } from '@marnu/maker-shared/agentKinds'
import { timeLimit } from '../../foundation/timeLimit'
import { findPackageSource } from './npmRegistry'
import { downloadPackage } from './packageDownload'
import { type Machine, PINS, type PinnedPackage, type Pins, packagesFor, programPath } from './pins'

export type { Machine, PinnedPackage } from './pins'

const FETCH_LIMIT_MS = 10 * 60_000

/** What another computer needs for an agent. */
export interface HostPackages {
  /** The agent's own version. */
  readonly version: string
  /** By the folder below that of the agent in which each lies. */
  readonly packages: readonly (readonly [string, PinnedPackage])[]
  /** The program below the folder of the agent. */
  readonly program: string
  /** Node, on which scripts and our own program run there. */
  readonly node: PinnedPackage
}

interface FetchOptions {
  readonly fetch: typeof globalThis.fetch
  readonly environment: () => Promise<Readonly<Record<string, string>>>
}

/** Where the user's npm fetches packages, without his login there. Empty where there is no npm. */
export async function findRegistryForHosts(environment: FetchOptions['environment']): Promise<string> {
  try {
    const { url } = await findPackageSource('', await environment(), timeLimit(FETCH_LIMIT_MS))
    return Object.assign(new URL(url), { username: '', password: '' }).href
  } catch {
    return ''
  }
}

/** Brings a package for a host that doesn't get it by itself. */
export async function fetchForHost(wanted: PinnedPackage, { fetch, environment }: FetchOptions): Promise<Uint8Array> {
  const signal = timeLimit(FETCH_LIMIT_MS)
  const source = await findPackageSource(wanted.name, await environment(), signal)
  const folder = await mkdtemp(path.join(os.tmpdir(), 'marnu-package-'))
  try {
    const file = path.join(folder, 'package.tgz')
    await downloadPackage(wanted, file, { fetch, source, signal, onProgress: () => undefined })
    return await readFile(file)
  } finally {
    await rm(folder, { recursive: true, force: true })
  }
}

/** The same versions that this computer runs; undefined where there are none for that machine. */
export function packagesForHost(
  kind: AgentKind,
  machine: Omit<Machine, 'node'>,
  pins: Pins = PINS,
): HostPackages | undefined {
  const pin = pins[kind]
  // Older than any: the host gets a Node of its own.
  const there = { ...machine, node: '0.0.0' }
  const nodes = packagesFor({ version: '', packages: pins.pi.node?.packages ?? {} }, there)
  const [, node] = nodes[0] ?? []
  const packages = packagesFor({ version: pin.version, packages: pin.packages }, there)
  if (!node || !packages.length) return undefined
  const main = kind === 'pi' ? `${packages.find(([, { name }]) => name.endsWith('/pi-coding-agent'))?.[0]}/` : ''
  return {
    version: pin.version,
    // Others are one package, which is the folder itself.
    packages: kind === 'pi' ? packages : packages.map(([, wanted]) => ['.', wanted] as const),
    program: path.posix.join(main, programPath(kind, '.', there)),
    node,
  }
}
