import fs from 'node:fs'
import type { AgentKind } from '@marnu/maker-shared/agentKinds'
import pinned from './pinnedPackages.json'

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
}

/** The agents that this version of the app was made for. A test compares them with the lock file and can renew them. */
export const PINS: Pins = pinned

export type Pins = Readonly<Record<AgentKind, Pin>>

export interface Machine {
  readonly platform: NodeJS.Platform
  readonly arch: string
  readonly libc: 'glibc' | 'musl' | undefined
}

export function thisMachine(): Machine {
  const { platform, arch } = process
  if (platform !== 'linux') return { platform, arch, libc: undefined }
  // The loader that runs this very process; a process report would say it too, but takes 30 ms.
  const musl = fs.readFileSync('/proc/self/maps', 'utf8').includes('/ld-musl-')
  return { platform, arch, libc: musl ? 'musl' : 'glibc' }
}

/** What this machine needs of a pin. */
export function packagesFor(
  { packages }: Pin,
  { platform, arch, libc }: Machine,
): readonly (readonly [string, PinnedPackage])[] {
  return Object.entries(packages).filter(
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
  if (kind === 'pi') return `${folder}/dist/cli.js`
  const cpu = arch === 'arm64' ? 'aarch64' : 'x86_64'
  return `${folder}/vendor/${cpu}-${CODEX_TARGETS[platform]}/bin/codex${suffix}`
}
