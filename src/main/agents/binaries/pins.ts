import fs from 'node:fs'
import type { AgentKind } from '@marnu/maker-shared/agentKinds'
import pinnedNode from './pinnedNode.json'
import pinned from './pinnedPackages.json'
import { byVersion } from './versions'

/** A package of the npm registry, exact to its bytes. */
export interface PinnedPackage {
  readonly name: string
  readonly version: string
  /** As npm writes it: the algorithm and the hash in base64. */
  readonly integrity: string
  /** The only system that it is for. */
  readonly os?: string
  readonly cpu?: string
  readonly libc?: string
}

export interface Pin {
  /** What the agent itself answers when asked for its version. */
  readonly version: string
  /** By the folder that each package lies in. */
  readonly packages: Readonly<Record<string, PinnedPackage>>
  /** The oldest Node that runs it, and a newer one for computers on which the app has none. */
  readonly node?: { readonly oldest: string; readonly packages: Pin['packages'] }
}

/** The agents that this version of the app was made for. A test compares them with the lock file and can renew them. */
export const PINS: Pins = { ...pinned, pi: { ...pinned.pi, node: { oldest: '22.19.0', packages: pinnedNode } } }

export type Pins = Readonly<Record<AgentKind, Pin>>

export interface Machine {
  readonly platform: NodeJS.Platform
  readonly arch: string
  readonly libc: 'glibc' | 'musl' | undefined
  /** The version of Node that the app runs on. */
  readonly node: string
}

export function thisMachine(): Machine {
  const { platform, arch } = process
  const { node } = process.versions
  if (platform !== 'linux') return { platform, arch, libc: undefined, node }
  // The loader that runs this very process; a process report would say it too, but takes 30 ms.
  const musl = fs.readFileSync('/proc/self/maps', 'utf8').includes('/ld-musl-')
  return { platform, arch, libc: musl ? 'musl' : 'glibc', node }
}

/** What this machine needs of a pin. */
export function packagesFor(
  { packages, node: wantedNode }: Pin,
  { platform, arch, libc, node }: Machine,
): readonly (readonly [string, PinnedPackage])[] {
  const needsNode = wantedNode && byVersion(node, wantedNode.oldest) < 0
  return Object.entries({ ...packages, ...(needsNode && wantedNode.packages) }).filter(
    ([, needed]) =>
      (!needed.os || needed.os === platform) &&
      (!needed.cpu || needed.cpu === arch) &&
      (!needed.libc || needed.libc === libc),
  )
}

const CODEX_TARGETS: Readonly<Record<string, string>> = {
  linux: 'unknown-linux-musl',
  darwin: 'apple-darwin',
  win32: 'pc-windows-msvc',
}

/** The program below the folder of its packages. */
export function programPath(kind: AgentKind, folder: string, { platform, arch }: Machine): string {
  const suffix = platform === 'win32' ? '.exe' : ''
  if (kind === 'claude-code') return `${folder}/claude${suffix}`
  if (kind === 'pi') return `${folder}/dist/bundle/cli.js`
  const cpu = arch === 'arm64' ? 'aarch64' : 'x86_64'
  return `${folder}/vendor/${cpu}-${CODEX_TARGETS[platform]}/bin/codex${suffix}`
}
