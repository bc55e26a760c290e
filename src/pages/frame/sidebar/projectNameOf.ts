import { projectFolderOf } from '@marnu/maker-shared/managedWorktrees'
import { baseName } from '@marnu/maker-shared/paths'
import { projectKeyComparisonKey } from '@marnu/maker-shared/projectKeys'
import type { SessionRow } from '@marnu/maker-shared/sessionRecords'
import { linkedDevices, sessionPlaces } from '../../host'
import { arrangement } from './arrangement'
import { projectKeyOf } from './projectKeyOf'

/** As the user calls the project of a session, else as its folder is called. With its computer, where that is another one. */
export function projectNameOf(row: SessionRow): string | undefined {
  const { id, workspaceKind, workingDir, remoteHostId } = row
  const folder =
    workspaceKind === 'project'
      ? (arrangement.getSnapshot().aliases.get(identityOf(row)) ?? baseName(projectFolderOf(workingDir)))
      : undefined
  return (
    [folder, linkedDevices.find(sessionPlaces.deviceOf(id))?.name ?? remoteHostId].filter(Boolean).join(' · ') ||
    undefined
  )
}

/** Equal for all sessions of one project. */
export const identityOf = ({ id, workingDir, remoteHostId }: SessionRow): string =>
  projectKeyComparisonKey(
    projectKeyOf(workingDir, arrangement.getSnapshot(), sessionPlaces.deviceOf(id), remoteHostId) ?? '',
  )
