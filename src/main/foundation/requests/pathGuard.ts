import fs from 'node:fs'
import os from 'node:os'
import path from 'node:path'

export const PATH_REFUSED_TEXT = '不允许访问该路径'

export type PathGuard = (target: string) => boolean

/** Whoever asks for a thousand paths at once needs the denied folders only once. */
const ROOTS_FRESH_MS = 2_000

/** A guard against every place where this computer keeps secrets, and the given ones. */
export function createPathGuard(deniedRoots: readonly string[], home = os.homedir()): PathGuard {
  const names = [...sensitivePaths(home), ...deniedRoots]
  let roots: readonly string[] = []
  let readAt = Number.NEGATIVE_INFINITY
  return (target) => {
    const now = performance.now()
    if (now - readAt > ROOTS_FRESH_MS) {
      roots = spellingsOfAll(names, process.platform)
      readAt = now
    }
    return liesOutside(target, roots, process.platform)
  }
}

/**
 * True when the path lies outside every denied root, both as it is spelled and where its links really lead. Empty and
 * relative paths are never allowed.
 */
export function isPathAllowedAgainst(
  target: string,
  deniedRoots: readonly string[],
  platform: NodeJS.Platform = process.platform,
): boolean {
  return liesOutside(target, spellingsOfAll(deniedRoots, platform), platform)
}

function liesOutside(target: string, roots: readonly string[], platform: NodeJS.Platform): boolean {
  const flavour = flavourOf(platform)
  const plain = withoutLongPathPrefix(target, platform)
  if (!plain || plain.includes('\0') || !flavour.isAbsolute(plain)) return false
  const liesWithin = (name: string, root: string) =>
    name === root || name.startsWith(root.endsWith(flavour.sep) ? root : root + flavour.sep)
  return !spellings(plain, platform).some((name) => roots.some((root) => liesWithin(name, root)))
}

const flavourOf = (platform: NodeJS.Platform) => (platform === 'win32' ? path.win32 : path.posix)

const spellingsOfAll = (names: readonly string[], platform: NodeJS.Platform) => [
  ...new Set(names.flatMap((name) => spellings(name, platform))),
]

/** The path as it is written and where it really leads, in a form that can be compared. */
function spellings(name: string, platform: NodeJS.Platform): readonly [string, string] {
  const flavour = flavourOf(platform)
  const ignoresCase = platform === 'win32' || platform === 'darwin'
  const comparable = (spelling: string) => {
    const resolved = flavour.resolve(withoutLongPathPrefix(spelling, platform))
    return ignoresCase ? resolved.toLowerCase() : resolved
  }
  return [comparable(name), comparable(realPathOf(name, flavour))]
}

/** Of a missing file, the real path of its nearest existing folder counts. */
function realPathOf(name: string, flavour: path.PlatformPath): string {
  const missing: string[] = []
  for (let current = flavour.resolve(name); ; current = flavour.dirname(current)) {
    try {
      return flavour.join(fs.realpathSync.native(current), ...missing)
    } catch {
      if (flavour.dirname(current) === current) return name
      missing.unshift(flavour.basename(current))
    }
  }
}

function withoutLongPathPrefix(name: string, platform: NodeJS.Platform): string {
  if (platform !== 'win32') return name
  return name.replace(/^[\\/]{2}[?.][\\/]UNC[\\/]/i, '\\\\').replace(/^[\\/]{2}[?.][\\/]/, '')
}

function sensitivePaths(home: string): string[] {
  const inHome = [
    '.ssh',
    '.gnupg',
    '.aws',
    '.azure',
    '.kube',
    '.password-store',
    '.netrc',
    '_netrc',
    '.npmrc',
    '.pypirc',
    '.git-credentials',
    '.docker/config.json',
    '.cargo/credentials',
    '.cargo/credentials.toml',
    '.config/gcloud',
    '.config/gh',
    '.config/git/credentials',
    '.claude/.credentials.json',
    '.codex/auth.json',
    '.local/share/keyrings',
    'Library/Keychains',
    'AppData/Roaming/Microsoft/Credentials',
    'AppData/Local/Microsoft/Credentials',
    'AppData/Roaming/gcloud',
  ]
  const ofSystem = process.platform === 'win32' ? [] : ['/dev', '/proc', '/sys', '/etc/shadow', '/etc/sudoers']
  return [...inHome.map((name) => path.join(home, name)), ...ofSystem]
}
