import { readFolder } from '../../claude/folderPrograms'
import { readTerminalTrust } from '../../claude/terminalTrust'
import { readCodexFolder } from '../../codex/folderPrograms'
import type { Environment } from '../../environment'
import { findHomes } from '../../pastSessions/agentHomes'
import { type FolderTrust, hashOf } from '../../shared/folderTrust'

/**
 * Where all that lies there has been allowed, nobody is asked about what the app makes of it for another agent. Elsewhere the
 * next session asks, as it would have without it.
 */
export async function carryTrust(
  workingDir: string,
  trust: FolderTrust,
  environment: Environment,
  write: () => Promise<void>,
): Promise<void> {
  const homes = findHomes(environment)
  const look = () => [readFolder(workingDir, homes.user), readCodexFolder(workingDir, homes.codex)]
  const before = look()
  const isTrusted = before.every(
    ({ root, programs, otherRoots }) =>
      trust.judge(root, programs, otherRoots).verdict === 'allowed' || readTerminalTrust(environment, root).isTrusted,
  )
  await write()
  if (!isTrusted) return
  const known = new Set(before.flatMap(({ programs }) => programs.map(hashOf)))
  for (const { root, programs } of look()) {
    const added = programs.filter((program) => !known.has(hashOf(program)))
    if (added.length) trust.noteOwn(root, added)
  }
}
