import { fileURLToPath } from 'node:url'

/** Runs git in a folder. It fails when git does. */
export type RunGit = (
  args: readonly string[],
  folder: string,
  options: { readonly input: string; readonly timeoutMs: number },
) => Promise<{ readonly stdout: Buffer }>

const BATCH = 50
const LIMIT_MS = 10_000

/** Which of these addresses git ignores. */
export async function filterGitIgnoredUris(
  workingDir: string,
  uris: readonly string[],
  run: RunGit,
): Promise<ReadonlySet<string>> {
  const files = new Map(uris.flatMap((uri) => toPath(uri).map((file) => [uri, file] as const)))
  const paths = [...files.values()]
  const batches = Array.from({ length: Math.ceil(paths.length / BATCH) }, (_, index) =>
    paths.slice(index * BATCH, (index + 1) * BATCH),
  )
  const ignored = new Set((await Promise.all(batches.map((batch) => findIgnored(workingDir, batch, run)))).flat())
  return new Set([...files].flatMap(([uri, file]) => (ignored.has(file) ? [uri] : [])))
}

async function findIgnored(workingDir: string, paths: readonly string[], run: RunGit): Promise<readonly string[]> {
  try {
    // A folder can name a program as its monitor.
    const args = ['-c', 'core.fsmonitor=false', 'check-ignore', '-z', '--stdin']
    const { stdout } = await run(args, workingDir, { input: paths.join('\0'), timeoutMs: LIMIT_MS })
    return stdout.toString('utf8').split('\0')
  } catch {
    return [] // It ignores none of them, or the folder has nothing to do with git.
  }
}

function toPath(uri: string): readonly string[] {
  try {
    return [fileURLToPath(uri)]
  } catch {
    return [] // What comes with the language server has no place on the disk.
  }
}
