import { fileURLToPath } from 'node:url'
import { findRepository, isWithin } from '@marnu/host-files/places'

/** Runs git in a folder. It fails when git does. */
export type RunGit = (
  args: readonly string[],
  folder: string,
  options: { readonly input: string; readonly timeoutMs: number },
) => Promise<{ readonly stdout: Buffer }>

const LIMIT_MS = 10_000

/** Which of these addresses git ignores. */
export async function filterGitIgnoredUris(
  workingDir: string,
  uris: readonly string[],
  run: RunGit,
): Promise<ReadonlySet<string>> {
  const repository = findRepository(workingDir)
  if (!repository) return new Set()
  // A single file outside of it would spoil the answer about all others.
  const files = new Map(
    uris.flatMap((uri) => toPath(uri).flatMap((file) => (isWithin(repository, file) ? [[uri, file] as const] : []))),
  )
  const ignored = files.size ? await findIgnored(workingDir, [...files.values()], run) : new Set()
  return new Set([...files].flatMap(([uri, file]) => (ignored.has(file) ? [uri] : [])))
}

/** A search can find thousands: they all go to one process. */
async function findIgnored(workingDir: string, paths: readonly string[], run: RunGit): Promise<ReadonlySet<string>> {
  try {
    // A folder can name a program as its monitor.
    const args = ['-c', 'core.fsmonitor=false', 'check-ignore', '-z', '--stdin']
    const { stdout } = await run(args, workingDir, { input: paths.join('\0'), timeoutMs: LIMIT_MS })
    return new Set(stdout.toString('utf8').split('\0'))
  } catch {
    return new Set() // Git fails also when it ignores none of them.
  }
}

function toPath(uri: string): readonly string[] {
  try {
    return [fileURLToPath(uri)]
  } catch {
    return [] // What comes with the language server has no place on the disk.
  }
}
