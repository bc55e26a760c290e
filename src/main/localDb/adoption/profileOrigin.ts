import { randomUUID } from 'node:crypto'
import fs from 'node:fs'
import path from 'node:path'
import { atomicWriteFileSync, isHardLinkUnsupported } from '@marnu/host-files/atomicFiles'
import { readBoundedFileNoFollowSync } from '@marnu/host-files/boundedReads'
import { parseJsonRecord } from '@marnu/maker-shared/records'
import { errorCode } from '../../foundation/errorCode'
import { flushFile } from '../databaseFiles'
import { writeNewFile } from './lastingFiles'

const ADOPTION_SUFFIX = '.adopted.json'
const PROFILE_SUFFIX = '.profile.json'
const MAX_MARKER_BYTES = 1024

/**
 * Where an owner's database comes from. "new": it was begun with this version of the app, which then may choose the
 * models that are shown; "pending": nobody can say yet.
 */
export type ProfileOrigin = 'adopted-local' | 'pending' | 'new' | 'existing'

/** The same for a file and its hard links. The number of the file system is left out: it can be another one after a restart. */
const identityOf = (file: string): string => String(fs.statSync(file, { bigint: true }).ino)

/** Notes that the database was made without an account. The source of the identity is linked to its place afterwards. */
export function recordModelVisibilityAdoption(target: string, identitySource: string = target): void {
  const marker = target + ADOPTION_SUFFIX
  atomicWriteFileSync(marker, JSON.stringify({ version: 1, identity: identityOf(identitySource) }))
  flushFile(marker)
  flushFolder(path.dirname(marker))
}

export function readModelVisibilityAdoption(target: string): 'adopted' | 'absent' | 'pending' {
  const marker = target + ADOPTION_SUFFIX
  try {
    const { version, identity } = readMarker(marker) ?? {}
    if (version !== 1 || typeof identity !== 'string') return 'pending'
    return fs.existsSync(target) && identityOf(target) === identity ? 'adopted' : 'absent'
  } catch (error) {
    // An interrupted write may have left the marker under its other name.
    return errorCode(error) === 'ENOENT' && !fs.existsSync(`${marker}.bak`) ? 'absent' : 'pending'
  }
}

export function readModelDefaultsProfileOrigin(target: string): ProfileOrigin {
  const adoption = readModelVisibilityAdoption(target)
  if (adoption !== 'absent') return adoption === 'adopted' ? 'adopted-local' : 'pending'
  try {
    const marker = readMarker(markerPath(target))
    return marker?.version === 1 && marker.origin === 'new' ? 'new' : 'existing'
  } catch (error) {
    if (errorCode(error) !== 'ENOENT') return 'existing'
  }
  const name = path.basename(target)
  const own = ['', '-wal', '-shm', '-journal', '.slimming-backup'].map((suffix) => name + suffix)
  const isTrace = (entry: string) =>
    own.includes(entry) || entry.startsWith(`${name}.bak.`) || entry.startsWith(`${name}.corrupt`)
  try {
    return fs.readdirSync(path.dirname(target)).some(isTrace) ? 'existing' : 'pending'
  } catch (error) {
    return errorCode(error) === 'ENOENT' ? 'pending' : 'existing'
  }
}

/** Before a new owner's database is made: notes that it is new, once, whoever comes first. */
export function prepareModelDefaultsProfile(target: string): void {
  if (readModelDefaultsProfileOrigin(target) !== 'pending') return
  const marker = markerPath(target)
  const temporary = `${marker}.init-${process.pid}-${randomUUID()}`
  try {
    fs.mkdirSync(path.dirname(marker), { recursive: true })
    writeNewFile(temporary, JSON.stringify({ version: 1, origin: 'new' }))
    try {
      fs.linkSync(temporary, marker)
    } catch (error) {
      if (!isHardLinkUnsupported(error)) throw error
      if (fs.existsSync(marker)) return
      fs.renameSync(temporary, marker)
    }
    flushFolder(path.dirname(marker))
  } catch (error) {
    if (errorCode(error) !== 'EEXIST') throw error
  } finally {
    fs.rmSync(temporary, { force: true })
  }
}

export function forgetAdoption(target: string): void {
  fs.rmSync(target + ADOPTION_SUFFIX, { force: true })
}

const markerPath = (target: string) => target + PROFILE_SUFFIX

/** Null for what is no marker; fails when it can't be read. */
function readMarker(file: string) {
  const bytes = readBoundedFileNoFollowSync(file, MAX_MARKER_BYTES)
  return bytes && parseJsonRecord(bytes.toString('utf8'))
}

/** Unlike a database, these few bytes are all that tells, so a failure counts. Windows flushes no folders. */
function flushFolder(directory: string): void {
  if (process.platform === 'win32') return
  const handle = fs.openSync(directory, 'r')
  try {
    fs.fsyncSync(handle)
  } finally {
    fs.closeSync(handle)
  }
}
