/*
 * Derives the file names of a run from its request and removes the temporary files again. The same
 * request gives the same names, so a later process can find what a killed one has left.
 */
import fs from 'node:fs'
import path from 'node:path'
import { removeDatabaseFiles } from '../backups'
import { DB_SIDECAR_SUFFIXES } from '../databaseFiles'
import type { DbSlimmingRequest } from './slimmingRecords'

export type MaintenancePaths = ReturnType<typeof maintenancePaths>

/** The files of one run. Only the backup outlives it. */
export function maintenancePaths(
  request: Pick<DbSlimmingRequest, 'id' | 'databasePath' | 'backupEnabled' | 'backupDirectory'>,
) {
  const { id, databasePath, backupEnabled } = request
  const ownDirectory = path.dirname(path.resolve(databasePath))
  const directory = request.backupDirectory ? path.resolve(request.backupDirectory) : ownDirectory
  // Both sides are resolved first, so picking the database's own folder counts as no custom one
  // and gives no candidate.
  const isCustom = directory !== ownDirectory
  const backupFinal = path.join(directory, `${path.basename(databasePath)}.slimming-backup`)
  const own = `${databasePath}.slimming-${id}`
  return {
    database: databasePath,
    /** Everything; the tasks are removed there. */
    copy: `${own}.copy`,
    /** What is left, without gaps. */
    work: `${own}.work`,
    rollback: `${own}.rollback`,
    ...(backupEnabled && {
      backupFinal,
      backupLocation: isCustom ? ('custom-directory' as const) : ('database-directory' as const),
      ...(isCustom && { backupCandidate: `${backupFinal}.${id}.candidate` }),
    }),
  }
}

/** What this run and killed ones have left. Backups stay. */
export function removeRunFiles({ database, backupCandidate }: MaintenancePaths): void {
  const directory = path.dirname(database)
  const prefix = `${path.basename(database)}.slimming-`
  // Fits the files of any run, with or without a sidecar suffix. `x.db.slimming-backup` has none
  // of these endings and stays.
  const ending = new RegExp(`\\.(copy|work|rollback)(${DB_SIDECAR_SUFFIXES.join('|')})?$`)
  for (const name of fs.readdirSync(directory)) {
    if (name.startsWith(prefix) && ending.test(name)) fs.rmSync(path.join(directory, name), { force: true })
  }
  // It may lie in another folder, which the loop does not visit, so it is removed by its full
  // name.
  if (backupCandidate) removeDatabaseFiles(backupCandidate)
}
