import { projectFolderOf } from '@marnu/maker-shared/managedWorktrees'
import { baseName } from '@marnu/maker-shared/paths'
import { projectKeyComparisonKey } from '@marnu/maker-shared/projectKeys'
import type { SessionRow } from '@marnu/maker-shared/sessionRecords'
import { arrangement } from './arrangement'
import { projectKeyOf } from './projectKeyOf'

/** As the user calls the project of a session, else as its folder is called. */
export function projectNameOf({ workspaceKind, workingDir }: SessionRow): string | undefined {
  if (workspaceKind !== 'project') return undefined
  return arrangement.getSnapshot().aliases.get(identityOf(workingDir)) ?? baseName(projectFolderOf(workingDir))
}

/** Equal for all folders of one project. */
export const identityOf = (workingDir: string): string =>
  projectKeyComparisonKey(projectKeyOf(workingDir, arrangement.getSnapshot()) ?? '')
