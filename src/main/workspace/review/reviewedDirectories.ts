import fs from 'node:fs/promises'
import path from 'node:path'
import { isFolder } from '@marnu/host-files/places'
import { managedWorktreePlace } from '@marnu/maker-shared/managedWorktrees'
import { isRecord, parseJsonRecord } from '@marnu/maker-shared/records'
import { classifyToolDescriptor } from '@marnu/maker-shared/toolCalls/toolDescriptors'
import { errorText } from '../../foundation/errorCode'
import { createLogger } from '../../foundation/logger'
import type { DbClient } from '../../localDb'
import { MAX_WALK_UP, SCAN_LIMIT } from './limits'

// The folder that a session works in. Its agent often leaves the one it was started in, and its tool calls tell.

export interface SessionGitDir {
  readonly workdir: string
  readonly source: 'telemetry' | 'worktree' | 'workingDir'
}

export interface SessionFolders {
  readonly worktreePath: string | null
  readonly workingDir: string | null
}

/** The folder to look at: that of the newest tool call that names one, else the worktree, else the working directory. */
export async function resolveSessionGitDir(
  recentToolUseContents: readonly string[],
  { worktreePath, workingDir }: SessionFolders,
): Promise<SessionGitDir | null> {
  const touched = recentToolUseContents.map((content) => extractDirCandidate(content)).find((dir) => dir !== null)
  const candidates = [
    [touched, 'telemetry'],
    [worktreePath, 'worktree'],
    [workingDir, 'workingDir'],
  ] as const
  for (const [dir, source] of candidates) {
    if (dir && (await isInRepository(dir))) return { workdir: path.resolve(dir), source }
  }
  return null
}

/** The newest tool calls first. Without them the session's own folders are left. */
export async function queryRecentToolUseContents(db: DbClient, sessionId: string): Promise<readonly string[]> {
  try {
    const rows = await db.query<{ content: string }>(
      `SELECT content FROM messages
       WHERE session_id = ? AND role = 'tool_use' AND rewind_at IS NULL
         AND created_at > coalesce((SELECT cleared_at FROM sessions WHERE sessions.id = session_id), -1)
       ORDER BY created_at DESC, messages.rowid DESC LIMIT ?`,
      [sessionId, SCAN_LIMIT],
    )
    return rows.map(({ content }) => content)
  } catch (error) {
    log.warn('query recent tool-use failed (no telemetry)', { sessionId, err: errorText(error) })
    return []
  }
}
const log = createLogger('review')

/** The folder in which a stored tool call worked. */
export function extractDirCandidate(content: string, platform: NodeJS.Platform = process.platform): string | null {
  const row = parseJsonRecord(content)
  if (typeof row?.toolName !== 'string' || !isRecord(row.input)) return null
  const paths = platform === 'win32' ? path.win32 : path.posix
  const absolute = (given: unknown) => {
    const dir = typeof given === 'string' ? posixDriveToWin32(given.trim(), platform) : ''
    return paths.isAbsolute(dir) ? dir : null
  }
  const folderOf = (file: string | undefined) => {
    const found = absolute(file)
    return found && paths.dirname(found)
  }
  if (row.toolName === 'exec') return absolute(row.input.cwd)
  const call = classifyToolDescriptor(row.toolName, row.input)
  if (call.kind === 'command') return extractLeadingCdDir(call.command, platform) ?? absolute(call.cwd)
  if (call.kind === 'file') return call.action === 'read' ? null : folderOf(call.filePath)
  return call.kind === 'fileChange' ? folderOf(call.changes[0]?.path) : null
}

/** Where a command such as "cd /repo && make" works. Null when it goes elsewhere later, or nobody can tell. */
export function extractLeadingCdDir(command: string, platform: NodeJS.Platform = process.platform): string | null {
  const match = /^\s*cd\s+(?:--\s+)?(?:'([^'\n]+)'|"([^"\n]+)"|([^\s;&|'"]+))\s*&&(.*)$/s.exec(command)
  const [, single, double, bare, rest = ''] = match ?? []
  const dir = single ?? double ?? bare
  if (dir === undefined || /(?:^|[\s;&|()'"])(?:cd|pushd|popd)(?=[\s;&|()'"]|$)/.test(rest)) return null
  // biome-ignore lint/suspicious/noControlCharactersInRegex: a folder's name with one is not to be trusted
  if (/[\x00-\x1f$`*?{}]/.test(dir) || (dir.includes('\\') && platform !== 'win32')) return null
  const found = posixDriveToWin32(dir, platform)
  return (platform === 'win32' ? path.win32 : path.posix).isAbsolute(found) ? found : null
}

/** Git Bash writes "/c/work" for "C:\work". */
function posixDriveToWin32(dir: string, platform: NodeJS.Platform): string {
  const drive = platform === 'win32' ? /^\/([a-z])(\/.*)?$/i.exec(dir) : null
  return drive ? `${drive[1]?.toUpperCase()}:${(drive[2] ?? '/').replaceAll('/', '\\')}` : dir
}

/** Whether git has a repository around this folder. One that was deleted leaves a file behind that leads nowhere. */
async function isInRepository(dir: string): Promise<boolean> {
  // What is left of a worktree of the app would lead to the main folder, in which it lies.
  const worktree = managedWorktreePlace(dir)?.root
  if (worktree && !(await fs.stat(path.join(worktree, '.git')).catch(() => null))) return false
  const location = await resolveHeadLocation(dir)
  if (!location || !(await isFolder(dir))) return false
  return fs.access(location.headPath).then(
    () => true,
    () => false,
  )
}

export async function resolveHeadLocation(dir: string) {
  let folder = path.resolve(dir)
  for (let level = 0; level < MAX_WALK_UP; level++) {
    const dotGit = path.join(folder, '.git')
    const stat = await fs.stat(dotGit).catch(() => null)
    if (stat?.isDirectory()) return { headPath: path.join(dotGit, 'HEAD'), gitDir: dotGit }
    if (stat) {
      const text = stat.isFile() ? await fs.readFile(dotGit, 'utf8').catch(() => '') : ''
      const target = /^gitdir:\s*(.+)$/m.exec(text)?.[1]?.trim()
      if (!target) return null
      const gitDir = path.resolve(folder, target)
      return { headPath: path.join(gitDir, 'HEAD'), gitDir }
    }
    const parent = path.dirname(folder)
    if (parent === folder) return null
    folder = parent
  }
  return null
}
