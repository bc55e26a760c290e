/*
 * Finds the database of an earlier product that a user should get, and copies a directory tree
 * into another without replacing files already there. Both functions reach the disk only through
 * the FsDeps they are given, which realFsDeps implements with Node's file system. Copies are made
 * under a temporary suffix and then renamed, so a broken run can be repeated.
 */
import fs from 'node:fs/promises'
import path from 'node:path'
import { errorText } from '../../foundation/errorCode'
import type { Logger } from '../../foundation/types'

/**
 * Marks a copy that is not whole yet. mergeCopyDir also passes over source files that end so.
 */
export const COPY_TMP_SUFFIX = '.legacy-copy'

export interface DirectoryEntry {
  readonly name: string
  readonly isDirectory: boolean
  readonly isSymbolicLink: boolean
}

/** The disk, as far as a copy of earlier data needs it. */
export interface FsDeps {
  readonly pathExists: (file: string) => Promise<boolean>
  /** Names; empty for what can't be read. */
  readonly listDir: (directory: string) => Promise<readonly string[]>
  readonly listDirEntries: (directory: string) => Promise<readonly DirectoryEntry[]>
  readonly statMtimeMs: (file: string) => Promise<number>
  readonly copyFile: (source: string, target: string) => Promise<void>
  readonly rename: (source: string, target: string) => Promise<void>
  readonly removeIfExists: (file: string) => Promise<void>
  readonly mkdirp: (directory: string) => Promise<unknown>
}

/**
 * Failures differ by method: looking for a file or listing a directory gives false or an empty
 * list, while statMtimeMs, copyFile, rename and mkdirp reject and so end the work of the caller.
 */
export const realFsDeps = (log: Pick<Logger, 'warn'>): FsDeps => ({
  pathExists: (file) =>
    fs.access(file).then(
      () => true,
      () => false,
    ),
  listDir: (directory) => fs.readdir(directory).catch(() => []),
  async listDirEntries(directory) {
    const entries = await fs.readdir(directory, { withFileTypes: true }).catch(() => [])
    return Promise.all(
      entries.map(async ({ name }) => {
        const file = path.join(directory, name)
        try {
          // lstat describes the link itself; stat would report what it points to, and links could
          // not be told apart.
          const status = await fs.lstat(file)
          return { name, isDirectory: status.isDirectory(), isSymbolicLink: status.isSymbolicLink() }
        } catch (error) {
          const told = errorText(error)
          log.warn(`legacy userData migration: failed to lstat directory entry, skipping ${file}: ${told}`)
          // Passing it off as a link makes mergeCopyDir skip this one entry. As a plain file it
          // would be copied, and a failure there would end the whole merge.
          return { name, isDirectory: false, isSymbolicLink: true }
        }
      }),
    )
  },
  statMtimeMs: async (file) => (await fs.stat(file)).mtimeMs,
  copyFile: (source, target) => fs.copyFile(source, target),
  rename: fs.rename,
  removeIfExists: (file) => fs.rm(file, { force: true }),
  mkdirp: (directory) => fs.mkdir(directory, { recursive: true }),
})

/** The user's own database of the earlier product. Another one only where `mayTakeAny`: it may be somebody else's. */
export async function pickSourceDb(
  deps: Pick<FsDeps, 'pathExists' | 'listDir' | 'statMtimeMs'>,
  {
    directory,
    userId,
    prefixes,
  }: { readonly directory: string; readonly userId: string; readonly prefixes: readonly string[] },
  mayTakeAny: () => Promise<boolean>,
): Promise<string | null> {
  // The order of the prefixes is their rank: the first with a file for this user wins, such as
  // `tovra-maker-anna.db` for anna, whatever the age of the others.
  for (const prefix of prefixes) {
    const own = path.join(directory, `${prefix}-${userId}.db`)
    if (await deps.pathExists(own)) return own
  }
  // The hyphen is part of the match, so `tovra-makerX.db` is left out, and the ending leaves out
  // `.db-wal` and `.db-shm`.
  const isDatabase = (name: string) => name.endsWith('.db') && prefixes.some((prefix) => name.startsWith(`${prefix}-`))
  let latest: { readonly file: string; readonly changedAt: number } | undefined
  for (const name of (await deps.listDir(directory)).filter(isDatabase)) {
    const file = path.join(directory, name)
    const changedAt = await deps.statMtimeMs(file)
    // With equal times the one listed first stays: of times 5, 9 and 9 the second file is taken.
    if (!latest || changedAt > latest.changedAt) latest = { file, changedAt }
  }
  // Asked last, and only when there is a candidate, so the caller's check does not run for
  // nothing.
  return latest && (await mayTakeAny()) ? latest.file : null
}

/** Copies what the target has none of. Each file gets its name when it is whole, so what is there stays. */
export async function mergeCopyDir(
  deps: FsDeps,
  source: string,
  target: string,
  skipped: { readonly dirNames: ReadonlySet<string>; readonly filePrefixes: readonly string[] },
): Promise<void> {
  await deps.mkdirp(target)
  for (const { name, isDirectory, isSymbolicLink } of await deps.listDirEntries(source)) {
    const [from, to] = [path.join(source, name), path.join(target, name)]
    // Comes first because lstat does not call a link a directory: it would go on to copyFile,
    // which reads the file behind the link.
    if (isSymbolicLink) continue
    if (isDirectory) {
      // The same names are skipped at every depth, as `skipped` is handed down unchanged.
      if (!skipped.dirNames.has(name)) await mergeCopyDir(deps, from, to, skipped)
      continue
    }
    if (name.endsWith(COPY_TMP_SUFFIX) || skipped.filePrefixes.some((prefix) => name.startsWith(prefix))) continue
    if (await deps.pathExists(to)) continue
    // A leftover of a run that broke off here. It did not count as present above, so the file is
    // copied anew.
    await deps.removeIfExists(to + COPY_TMP_SUFFIX)
    await deps.copyFile(from, to + COPY_TMP_SUFFIX)
    // Both names are in one directory, so the rename shows the whole file at once.
    await deps.rename(to + COPY_TMP_SUFFIX, to)
  }
}
