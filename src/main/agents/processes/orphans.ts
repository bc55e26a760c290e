import path from 'node:path'
import { endProcessGroup } from '@marnu/host-files/processes'
import { AGENT_FOLDERS } from '../shared/agentFolders'
import type { OsProcessRow, OsProcessTable } from './processTable'

const LAUNCH_MARKER = '--marnu-agent-session='

/**
 * The name that an agent is started under (`argv0`): the list of processes shows it, and the agent doesn't mind. It tells
 * our launches from the user's own.
 */
export const markedProcessName = (name: string, sessionId: string) => `${name} ${LAUNCH_MARKER}${sessionId}`

/** The session that such a name was made for. The list of processes comes in small letters, and so are the ids. */
export const markedSessionOf = ({ cmdLineLower }: Pick<OsProcessRow, 'cmdLineLower'>): string | undefined =>
  cmdLineLower.split(LAUNCH_MARKER)[1]?.split(/\s/)[0]

/** Agents of ours whose host has ended without them. */
export function findOrphans(table: OsProcessTable, userDataDir: string, hostPid = process.pid): OsProcessRow[] {
  const byPid = new Map(table.rows.map((row) => [row.pid, row]))
  const isAgent = agentTest(userDataDir)
  return table.rows.filter((row) => {
    if (row.pid === hostPid || row.ppid === hostPid || !isAgent(row.cmdLineLower)) return false
    const parent = byPid.get(row.ppid)
    // Only Windows leaves an orphan without a parent; elsewhere the system's first process or the session's adopts it.
    return !parent || (process.platform !== 'win32' && (parent.pid === 1 || isSessionManager(parent)))
  })
}

const isSessionManager = ({ cmdLineLower }: OsProcessRow) =>
  /^\S*systemd\s/.test(cmdLineLower) && /\s--user\b/.test(cmdLineLower)

function agentTest(userDataDir: string): (cmdLineLower: string) => boolean {
  const folders = Object.values(AGENT_FOLDERS)
    .flat()
    .map((folder) => path.join(userDataDir, folder).toLowerCase() + path.sep)
  return (command) => {
    if (command.includes(LAUNCH_MARKER)) return true
    // The program itself, or the script that Node runs.
    const program = command.replace(/^"/, '').replace(/^\S*\bnode(\.exe)?"?\s+"?/, '')
    return folders.some((folder) => program.startsWith(folder) || command.startsWith(folder))
  }
}

/** Ends a process and everything that it started. True when it was still there. */
export function killProcessTree(pid: number, childrenByParent: OsProcessTable['childrenByParent']): boolean {
  if (process.platform === 'win32') return endProcessGroup(pid, 'SIGKILL')
  const wasRunning = killOne(pid)
  for (const child of childrenByParent.get(pid) ?? []) killProcessTree(child, childrenByParent)
  return wasRunning
}

function killOne(pid: number): boolean {
  try {
    process.kill(pid, 'SIGKILL')
    return true
  } catch {
    return false // It has ended already, or is not ours.
  }
}
