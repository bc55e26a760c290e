/*
 * Works out how many bytes a slimming run needs and compares that with the free space of the
 * volumes involved. A backup on the database's own volume is added to that volume's need; one
 * elsewhere is checked separately. Failures carry a code that tells a bad destination from too
 * little space.
 */
import fs from 'node:fs'
import path from 'node:path'
import { freeBytesOf } from '@marnu/host-files/freeBytes'
import { databaseBytes } from '../databaseFiles'
import { BACKUP_DISK_MARGIN_BYTES } from '../limits'
import { DbSlimmingMaintenanceError } from './slimmingErrors'
import type { MaintenancePaths } from './slimmingPaths'
import type { DbSlimmingRequest } from './slimmingRecords'

/** Fails before anything is written when it would not fit. Unknown free space blocks nothing. */
export function assertSlimmingDiskSpace(
  paths: MaintenancePaths,
  { beforeBytes, reclaimableBytes }: Pick<DbSlimmingRequest, 'beforeBytes' | 'reclaimableBytes'>,
  readFreeBytes: (directory: string) => number | null = freeBytesOf,
): void {
  // The database may have grown since the request was made, so the larger size counts.
  const whole = Math.max(beforeBytes, databaseBytes(paths.database))
  const directory = path.dirname(paths.database)
  const backupDirectory = paths.backupCandidate && path.dirname(paths.backupCandidate)
  if (backupDirectory) assertDirectory(backupDirectory)
  // Equal device numbers mean that both directories draw on the same free space.
  const isSameVolume = backupDirectory !== undefined && fs.statSync(backupDirectory).dev === fs.statSync(directory).dev
  // The copy, and what will be left of it.
  const needed = 2 * whole - Math.min(reclaimableBytes, whole) + (isSameVolume ? whole : 0) + BACKUP_DISK_MARGIN_BYTES
  // With a size of 10 and 4 reclaimable, 16 plus the margin is needed, or 26 plus the margin when
  // the backup shares the volume. Capping the reclaimable part at the whole keeps the need from
  // falling below one full copy.
  assertFree('database', directory, needed, readFreeBytes)
  if (backupDirectory && !isSameVolume) {
    assertFree('backup', backupDirectory, whole + BACKUP_DISK_MARGIN_BYTES, readFreeBytes)
  }
}

function assertDirectory(directory: string): void {
  let status: fs.Stats
  try {
    status = fs.statSync(directory)
  } catch (error) {
    throw new DbSlimmingMaintenanceError('backup-failed', 'backup destination is unavailable', error)
  }
  if (!status.isDirectory()) {
    throw new DbSlimmingMaintenanceError('backup-failed', 'backup destination is not a directory')
  }
}

function assertFree(
  volume: string,
  directory: string,
  needed: number,
  readFreeBytes: (directory: string) => number | null,
): void {
  const free = readFreeBytes(directory)
  // Exactly enough is enough.
  if (free === null || free >= needed) return
  const message = `${volume} volume needs ${needed} bytes but only ${free} bytes are free`
  throw new DbSlimmingMaintenanceError('insufficient-space', message)
}
