import fs from 'node:fs'
import { mkdir, readFile, realpath, rename, rmdir, stat, writeFile } from 'node:fs/promises'
import os from 'node:os'
import path from 'node:path'
import { setTimeout as wait } from 'node:timers/promises'
import { withFoldersAbove } from '@marnu/host-files/places'
import { isRecord, parseJsonRecord } from '@marnu/maker-shared/records'
import type { Environment } from '../environment'

// Claude Code remembers in a file of its own which folders the user trusts. Without that it passes over their permission
// rules and what their instructions import.

const LOCK_WAIT_MS = 2000
const LOCK_STALE_MS = 10_000

export interface TerminalTrust {
  readonly isTrusted: boolean
  readonly mayImport: boolean
}

export const homeOf = (environment: Environment) => environment.HOME || environment.USERPROFILE || os.homedir()

export const configDirOf = (environment: Environment) =>
  environment.CLAUDE_CONFIG_DIR || path.join(homeOf(environment), '.claude')

const stateFile = (environment: Environment) =>
  path.join(environment.CLAUDE_CONFIG_DIR || homeOf(environment), '.claude.json')

/** What the user said in the terminal. A folder is trusted together with all that lie in it. */
export function readTerminalTrust(environment: Environment, folder: string): TerminalTrust {
  let text: string
  try {
    text = fs.readFileSync(stateFile(environment), 'utf8')
  } catch {
    return { isTrusted: false, mayImport: false } // Claude Code never ran here.
  }
  const projects = parseJsonRecord(text)?.projects
  const of = (at: string) => (isRecord(projects) && isRecord(projects[at]) ? projects[at] : {})
  const isTrusted = withFoldersAbove(folder).some((at) => of(at).hasTrustDialogAccepted === true)
  return { isTrusted, mayImport: of(folder).hasClaudeMdExternalIncludesApproved === true }
}

/** Tells Claude Code that the user trusts a folder, beside whatever else is writing to its file. */
export async function trustInTerminal(environment: Environment, folder: string): Promise<void> {
  const file = await realpath(stateFile(environment)).catch(() => stateFile(environment))
  const lock = `${file}.lock`
  await mkdir(path.dirname(file), { recursive: true })
  await takeLock(lock)
  try {
    const text = await readFile(file, 'utf8').catch(() => '{}')
    const state = parseJsonRecord(text)
    if (!state) throw new Error(`${file} can't be read`)
    const projects = isRecord(state.projects) ? state.projects : {}
    const project = {
      ...(isRecord(projects[folder]) && projects[folder]),
      hasTrustDialogAccepted: true,
      hasClaudeMdExternalIncludesApproved: true,
      hasClaudeMdExternalIncludesWarningShown: true,
    }
    const temporary = `${file}.${process.pid}.tmp`
    const changed = { ...state, projects: { ...projects, [folder]: project } }
    await writeFile(temporary, JSON.stringify(changed, null, 2), { mode: 0o600 })
    await rename(temporary, file)
  } finally {
    await rmdir(lock).catch(() => undefined)
  }
}

/** The lock that Claude Code itself takes: a folder, left behind by whoever was killed. */
async function takeLock(lock: string): Promise<void> {
  for (const end = Date.now() + LOCK_WAIT_MS; ; await wait(50)) {
    try {
      return void (await mkdir(lock))
    } catch (error) {
      const age = Date.now() - (await stat(lock).catch(() => ({ mtimeMs: Date.now() }))).mtimeMs
      if (age > LOCK_STALE_MS) await rmdir(lock).catch(() => undefined)
      else if (Date.now() > end) throw error
    }
  }
}
