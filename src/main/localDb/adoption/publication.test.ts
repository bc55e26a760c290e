/*
 * Tries claims, copies and origins on real files in a fresh folder for each test. Crashes are
 * imitated by putting files where a cut-off step would have left them, and then running the
 * recovery. Peculiar file systems and rival instances come in by replacing single functions of the
 * real publication files. Most checks look at what is left in the folder as well as at the answer.
 */
import fs from 'node:fs'
import path from 'node:path'
import Sqlite from 'better-sqlite3'
import { afterEach, beforeEach, expect, test } from 'vitest'
import { makeTestDir } from '../../foundation/testProcesses'
import { claimMarkerPath, pendingCopyPath, readClaim } from './claimFile'
import {
  copyDatabaseAtomically,
  type PublicationFiles,
  realPublicationFiles,
  recoverIncompleteDatabasePublication,
  writePendingDatabaseCopyMarker,
} from './databaseCopy'
import {
  recoverPendingLocalProfileDataOwner,
  releaseLocalProfileDataOwner,
  reserveLocalProfileDataOwnerDetailed,
} from './profileClaim'
import { prepareModelDefaultsProfile, readModelDefaultsProfileOrigin } from './profileOrigin'

let folder: string
let target: string
beforeEach(() => {
  folder = makeTestDir()
  target = path.join(folder, 'target.db')
})
afterEach(() => fs.rmSync(folder, { recursive: true }))

const marker = () => claimMarkerPath(folder)

/**
 * The spaces around the name are meant: the tests below find the claim under "someone", so it was
 * trimmed.
 */
async function reserve(): Promise<string> {
  const claim = await reserveLocalProfileDataOwnerDetailed(' someone ', folder)
  return claim.status === 'reserved' ? claim.claimToken : expect.fail(claim.status)
}

test('the local profile is claimed for one owner at a time, and only by its token released', async () => {
  for (const nobody of ['local', '  ']) {
    expect(await reserveLocalProfileDataOwnerDetailed(nobody, folder)).toEqual({ status: 'failed' })
  }
  // Refused before the lock is tried, so there is not even a lock file.
  expect(fs.readdirSync(folder)).toEqual([])
  const token = await reserve()
  expect(await reserveLocalProfileDataOwnerDetailed('other', folder)).toEqual({ status: 'claimed-by-other' })
  // The marker is moved away and back again here, which the next line confirms.
  expect(await releaseLocalProfileDataOwner('someone', folder, undefined, 'wrong')).toBe(false)
  expect(readClaim(marker())).toMatchObject({ ownerId: 'someone', claimToken: token })
  expect(await releaseLocalProfileDataOwner('someone', folder, undefined, token)).toBe(true)
  expect(readClaim(marker())).toBeNull()
})

test.each([
  ['someone', 'finalized'],
  ['other', 'released'],
  [null, 'released'],
])('a release that was cut off, found by %s, is %s', async (owner, outcome) => {
  await reserve()
  // The state right after the first rename of a release.
  fs.renameSync(marker(), `${marker()}.release`)
  expect(await recoverPendingLocalProfileDataOwner(owner, folder)).toBe(outcome)
  expect(readClaim(marker())).toEqual(owner === 'someone' ? { ownerId: owner, claimedAt: expect.any(Number) } : null)
  // A second run has nothing to do, whether a final claim is left or none.
  expect(await recoverPendingLocalProfileDataOwner(null, folder)).toBe('none')
})

test('claims that contradict each other stay as they are', async () => {
  await reserve()
  // Marker and release file at once: no single step leaves both, so neither is preferred.
  fs.copyFileSync(marker(), `${marker()}.release`)
  const before = fs.readdirSync(folder)
  expect(await recoverPendingLocalProfileDataOwner('someone', folder)).toBe('failed')
  expect(fs.readdirSync(folder)).toEqual(before)
})

/** Copies a small database, on a file system with peculiarities. */
async function copy(peculiar: Partial<PublicationFiles> = {}): Promise<boolean> {
  const source = path.join(folder, 'source.db')
  const connection = new Sqlite(source)
  connection.exec('CREATE TABLE IF NOT EXISTS words (word TEXT); INSERT INTO words VALUES (1)')
  connection.close()
  return copyDatabaseAtomically({ ...realPublicationFiles(), ...peculiar }, source, target).finally(() =>
    fs.rmSync(source),
  )
}

test('a database that appears while another one is copied there stays', async () => {
  // The rival's file appears just before the real link, which therefore fails with EEXIST.
  const link = (from: string, to: string) => {
    fs.writeFileSync(to, 'of another process')
    fs.linkSync(from, to)
  }
  expect(await copy({ link })).toBe(false)
  expect(fs.readFileSync(target, 'utf8')).toBe('of another process')
  // The adoption was noted with the identity of the temporary copy. The file in its place is
  // another one, so the note doesn't count, and the database itself is the trace of existing data.
  expect(readModelDefaultsProfileOrigin(target)).toBe('existing')
})

test('without hard links the copy takes its place all the same', async () => {
  const link = () => {
    throw Object.assign(new Error('no links here'), { code: 'EPERM' })
  }
  expect(await copy({ link })).toBe(true)
  expect(readModelDefaultsProfileOrigin(target)).toBe('adopted-local')
  // Now the exclusive creation of the empty placeholder fails, and the first copy stays.
  expect(await copy({ link })).toBe(false)
  const connection = new Sqlite(target)
  expect(connection.prepare('SELECT count(*) FROM words').pluck().get()).toBe(1)
  connection.close()
})

// The first look comes after the backup, before anything is in the target's place. The second
// comes after publication, so there the target and its adoption note have to be taken back.
test.each([1, 2])('another instance that uses the source at look %i leaves no copy behind', async (look) => {
  let looks = 0
  const hasExclusiveSourceAccess = () => ++looks !== look
  await expect(copy({ hasExclusiveSourceAccess })).rejects.toThrow('concurrent live instance')
  expect(fs.readdirSync(folder).filter((name) => !name.endsWith('.json'))).toEqual([])
  expect(readModelDefaultsProfileOrigin(target)).toBe('pending')
})

// The columns are the phase, the suffixes of the files that are there, the answer, and the
// suffixes that remain. With only a "-wal" there, "claiming" keeps it, as it may be somebody
// else's, while "published" removes it, as its database is gone.
test.each([
  ['claiming', [], 'clean', []],
  ['claiming', ['-wal'], 'ambiguous', ['-wal']],
  ['copying', ['', '-wal'], 'clean', []],
  ['published', [''], 'clean', ['']],
  ['published', ['-wal'], 'clean', []],
  ['raced', [''], 'clean', ['']],
] as const)('a copy that was cut off while %s, with %j there, is %s', (phase, there, outcome, left) => {
  for (const suffix of there) fs.writeFileSync(target + suffix, '')
  writePendingDatabaseCopyMarker(pendingCopyPath(target), { version: 1, attemptId: 'a', phase })
  expect(recoverIncompleteDatabasePublication(realPublicationFiles(), target)).toBe(outcome)
  const files = fs.readdirSync(folder).filter((name) => !name.endsWith('.json'))
  expect(files).toEqual(left.map((suffix) => path.basename(target) + suffix))
  // Only an ambiguous case keeps its marker, so the next recovery meets the same question again.
  expect(fs.existsSync(pendingCopyPath(target))).toBe(outcome === 'ambiguous')
})

test('an owner is new until there is a trace of data', () => {
  expect(readModelDefaultsProfileOrigin(target)).toBe('pending')
  // A backup counts as a trace even without the database beside it.
  fs.writeFileSync(`${target}.bak.2026-01-01`, '')
  expect(readModelDefaultsProfileOrigin(target)).toBe('existing')
  fs.rmSync(`${target}.bak.2026-01-01`)
  // Writes its note only while the origin is "pending", hence the backup had to go first.
  prepareModelDefaultsProfile(target)
  fs.writeFileSync(target, '')
  // The note is read before traces are looked for, so the database file doesn't turn "new" into
  // "existing".
  expect(readModelDefaultsProfileOrigin(target)).toBe('new')
})
