/*
 * Moves files and folders into `.Trash` in the home folder and later clears out what has lain
 * there too long. A move notes what the target is, prepares the folder, and compares the target
 * again just before renaming it. The time of the move is written into the new name, and the
 * cleanup reads it from there.
 */
import { randomUUID } from 'node:crypto'
import type { BigIntStats } from 'node:fs'
import { cp, lstat, mkdir, readdir, realpath, rename, rm } from 'node:fs/promises'
import os from 'node:os'
import path from 'node:path'
import { errorCode } from './errorCode'
import { isSameFile } from './heldFolder'
import { isWithin } from './places'

const KEPT_MS = 30 * 24 * 3_600_000
/** What the app has put there carries the time. */
const OURS = /\.marnu-(\d{1,16})-[\da-f]{8}$/

export async function resolveTrashDirectory(home = os.homedir()): Promise<string> {
  const folder = path.join(home, '.Trash')
  // With `recursive` a folder that is there is no error. EEXIST means that something else has the
  // name, which the next check refuses.
  await mkdir(folder, { recursive: true, mode: 0o700 }).catch((error) => {
    if (errorCode(error) !== 'EEXIST') throw error
  })
  if (!(await lstat(folder)).isDirectory()) {
    throw new Error(`Refusing to use non-directory/symlink trash directory: ${folder}`)
  }
  const [real, realHome] = await Promise.all([realpath(folder), realpath(home)])
  // The folder may be reached through links above it, but must really lie below the home folder
  // and not be that folder itself.
  if (real === realHome || !isWithin(realHome, real)) {
    throw new Error(`Trash directory escaped home directory: ${folder}`)
  }
  return folder
}

export interface TrashTarget {
  readonly path: string
  readonly stat: BigIntStats
  /** Where it really lay, if that could be told. */
  readonly realPath: string | undefined
  readonly realPathResolved: boolean
}

export async function lookAtTrashTarget(place: string): Promise<TrashTarget> {
  const stat = await lstat(place, { bigint: true })
  const real = await realpath(place).catch(() => undefined) // a link that leads nowhere
  return { path: place, stat, realPath: real, realPathResolved: real !== undefined }
}

/** Right before it is moved. */
export async function assertTrashTargetUnchanged(target: TrashTarget): Promise<void> {
  const now = await lookAtTrashTarget(target.path).catch(() => undefined) // it is gone
  const isSame =
    now &&
    isSameFile(now.stat, target.stat) &&
    now.realPath === target.realPath &&
    now.realPathResolved === target.realPathResolved
  if (!isSame) throw new Error(`Refusing to trash path after it changed: ${target.path}`)
}

/** Answers where it lies now. */
export async function moveToTrash(place: string, { home = os.homedir(), now = Date.now() } = {}): Promise<string> {
  const target = await lookAtTrashTarget(place)
  const folder = await resolveTrashDirectory(home)
  // `a.txt` moved at 1700000000000 becomes `a.txt.marnu-1700000000000-` and 8 random hex digits,
  // which keep two moves in the same millisecond apart. `OURS` must match this form.
  const moved = path.join(folder, `${path.basename(place)}.marnu-${now}-${randomUUID().slice(0, 8)}`)
  await assertTrashTargetUnchanged(target)
  try {
    await rename(place, moved)
  } catch (error) {
    // A rename can't cross file systems. Then it is copied, and the original goes only after the
    // whole copy has succeeded.
    if (errorCode(error) !== 'EXDEV') throw error
    await cp(place, moved, { recursive: true, errorOnExist: true, force: false, verbatimSymlinks: true })
    await rm(place, { recursive: true })
  }
  return moved
}

/** Only macOS shows this folder to the user. Elsewhere nobody would ever remove what the app has put there. */
export async function removeOldTrash({
  home = os.homedir(),
  now = Date.now(),
  platform = process.platform as NodeJS.Platform,
} = {}): Promise<void> {
  if (platform === 'darwin') return
  const folder = path.join(home, '.Trash')
  if (!(await lstat(folder).catch(() => undefined))?.isDirectory()) return // nothing was moved yet
  for (const name of await readdir(folder)) {
    // A name without our mark counts as moved just now: its age is 0 and it stays.
    const movedAt = Number(OURS.exec(name)?.[1] ?? now)
    if (now - movedAt > KEPT_MS) await rm(path.join(folder, name), { recursive: true, force: true })
  }
}
