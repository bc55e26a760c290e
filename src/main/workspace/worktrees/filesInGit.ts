import { gitExec, gitExecBytes } from '../git'
import { PLAIN_LOOK } from './unsavedWork'
import { splitByteNames } from './worktreeFiles'

/** Git reads every file. */
const LARGE = { timeoutMs: 30 * 60_000, maxOutputBytes: 1024 * 1024 * 1024 }
/** What git changes in a file while it writes it, unless the value is one of these. */
const CONVERSIONS = ['filter', 'ident', 'working-tree-encoding', 'eol']
const WITHOUT_CHANGE = new Set(['unspecified', 'unset', 'lf'])

interface TrackedFile {
  readonly name: string
  readonly blob: string
  readonly isLink: boolean
}

/**
 * The tracked files that a checkout of the snapshot gives back byte for byte. That git sees no change says less: filters
 * and line endings can take things away on the way into git. The names are bytes, one character each.
 */
export async function listFilesInGit(worktree: string): Promise<string[]> {
  const files = await listUnchanged(worktree)
  const links = files.filter(({ isLink }) => isLink)
  // Git takes these names line by line, and those with a quote in front for quoted ones.
  const named = files.filter(({ isLink, name }) => !isLink && !/^"|[\r\n]/.test(name))
  const plain = await withoutConversion(worktree, named)
  const hash = ['hash-object', '--no-filters', '--stdin-paths']
  const input = Buffer.from(plain.map(({ name }) => `${name}\n`).join(''), 'latin1')
  const hashes = plain.length ? (await gitExec(hash, worktree, { ...LARGE, input })).stdout.split('\n') : []
  return [...links, ...plain.filter(({ blob }, index) => hashes[index] === blob)].map(({ name }) => name)
}

async function listUnchanged(worktree: string): Promise<TrackedFile[]> {
  const list = async (...args: string[]) =>
    splitByteNames((await gitExecBytes([...PLAIN_LOOK, ...args], worktree)).stdout)
  const [tracked, changed] = await Promise.all([
    list('ls-files', '-z', '-v', '--stage'),
    list('diff-files', '-z', '--name-only', '--ignore-submodules=none'),
  ])
  const isChanged = new Set(changed)
  return tracked.flatMap((line) => {
    // Of the others git may not have looked at the file, or they are repositories of their own.
    const [, kind, blob = '', name = ''] = /^H 1([02])\d{4} (\w+) 0\t(.*)$/s.exec(line) ?? []
    return name && !isChanged.has(name) ? [{ name, blob, isLink: kind === '2' }] : []
  })
}

async function withoutConversion(worktree: string, files: readonly TrackedFile[]): Promise<readonly TrackedFile[]> {
  const settings = (await gitExec(['config', '--list'], worktree)).stdout
  if (/^core\.(?:autocrlf=true|eol=crlf)$/m.test(settings)) return []
  const input = Buffer.from(files.map(({ name }) => `${name}\0`).join(''), 'latin1')
  const asked = await gitExecBytes(['check-attr', '-z', '--stdin', ...CONVERSIONS], worktree, { ...LARGE, input })
  const converted = new Set<string>()
  const answers = splitByteNames(asked.stdout)
  for (let at = 0; at < answers.length; at += 3) {
    const [name, , value] = answers.slice(at, at + 3)
    if (name && value && !WITHOUT_CHANGE.has(value)) converted.add(name)
  }
  return files.filter(({ name }) => !converted.has(name))
}
