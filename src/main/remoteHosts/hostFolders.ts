/*
 * Runs a small bash script on a host that goes into a folder, making it first on "make", and lists
 * its subfolders. The answer is a row of fields that each end in NUL, the resolved folder first,
 * and these become the folder, its parent and the sorted names.
 */
import path from 'node:path'
import type { HostFolders } from '@marnu/maker-shared/channels'
import { quoteForShell } from '@marnu/maker-shared/shellQuotes'
import { SshError } from './connection'
import type { RemoteHost } from './types'

const LIMIT_MS = 15_000

const SCRIPT = `unset CDPATH
[ "$2" != make ] || mkdir -p -- "$1" || exit 4
case "$1" in "~"|"") cd ;; "~/"*) cd -- "$HOME/\${1#??}" ;; *) cd -- "$1" ;; esac || exit 4
printf '%s\\0' "$PWD"
find -L . -maxdepth 1 -mindepth 1 -type d -print0 2>/dev/null
exit 0
`

/** The folders in one of a host, whose home folder is "~". */
export async function listHostFolders(
  host: RemoteHost,
  folder: string,
  /** Makes it first, where it isn't there. */
  wish: 'list' | 'make' = 'list',
): Promise<HostFolders> {
  const command = `bash -s -- ${quoteForShell(folder, false)} ${wish}`
  const answer = await host.exec(command, { input: SCRIPT, timeoutMs: LIMIT_MS, label: 'list folders' })
  // The last NUL leaves an empty piece that slice drops: "/srv\0./a\0" gives "/srv" and ["./a"],
  // and the "./" goes below.
  const [at, ...found] = answer.stdout.split('\0').slice(0, -1)
  if (answer.exitCode !== 0 || !at) {
    throw new SshError('SSH_REMOTE_LS_FAILED', answer.stderr.trim().slice(0, 300) || `${folder} can't be opened`)
  }
  const above = path.posix.dirname(at)
  const names = found.map((name) => name.slice(2))
  return { folder: at, above: above === at ? null : above, names: names.sort((a, b) => a.localeCompare(b)) }
}
