/*
 * Changes two SSH configuration files on disk: the managed one, where hosts are added, updated and
 * removed, and the user's own, which gains an Include line. Each write is based on bytes read
 * beforehand and goes through replace, which reads the file again and refuses if it no longer
 * holds them. Updates and removals also need the token from readWriteToken, a hash of the content
 * the caller last saw. Adding needs no token; it writes the managed file first, then the Include,
 * and takes the first step back if the second fails.
 */
import { createHash } from 'node:crypto'
import fs from 'node:fs/promises'
import path from 'node:path'
import { replaceFileDurably } from '@marnu/host-files/durableFiles'
import { errorCode } from '../../foundation/errorCode'
import { SshConfigError } from './configError'
import { lineEndingOf, readLines, serializeValue, splitWords } from './configText'
import { expandIncludePath } from './includes'
import type { LocalUser } from './localUser'
import { checkOwnership, type ManagedHost, prepareManagedHostAdd, removeHostText, updateHostText } from './managedText'

/** Stands for the content on which a change is based. */
export type WriteToken = string

/**
 * A missing file reads as no bytes, so it has a token too, the same one as an empty file.
 */
export const readWriteToken = async (file: string): Promise<WriteToken> => tokenOf(await readBytes(file))

const tokenOf = (bytes: Buffer) => createHash('sha256').update(bytes).digest('base64url')

/** Writes a new host, which the user's own configuration includes from then on. */
export async function addManagedHostWithInclude(
  host: ManagedHost,
  userConfigPath: string,
  managedPath: string,
  user: LocalUser,
): Promise<{ rollback(): Promise<void> }> {
  const before = await readBytes(managedPath)
  // Text that isn't UTF-8, a file without the marker and a duplicate id all throw here, before
  // anything is written.
  const next = Buffer.from(prepareManagedHostAdd(host, textOf(before, managedPath), managedPath))
  await replace(managedPath, next, before)
  const rollback = async () => {
    const current = await readBytes(managedPath)
    // If the file has changed since this write, it holds someone's later work, and the rollback
    // leaves it alone.
    if (!current.equals(next)) return
    // No bytes before means the file was missing or empty; either way it is removed.
    if (before.length) await replace(managedPath, before, next)
    else await fs.rm(managedPath, { force: true })
  }
  try {
    await ensureInclude(userConfigPath, managedPath, user)
  } catch (error) {
    // If the rollback fails too, both errors reach the caller; otherwise the first one is thrown
    // on below.
    await rollback().catch((another) => {
      throw new AggregateError([error, another], 'failed to publish managed SSH Include and roll back the staged host')
    })
    throw error
  }
  // This takes back the managed file only. An Include line that was put into the user's file stays
  // there.
  return { rollback }
}

export async function updateManagedHostFields(
  host: ManagedHost,
  managedPath: string,
  writeToken: WriteToken | undefined,
): Promise<void> {
  await change(managedPath, writeToken, (text) => {
    // Empty text has to be caught before checkOwnership, which would turn it into a fresh file
    // with just the marker.
    if (text) return updateHostText(host, checkOwnership(text, managedPath), managedPath)
    throw new SshConfigError('HOST_NOT_FOUND', `managed SSH host not found: ${host.id}`, managedPath)
  })
}

export async function removeManagedHost(
  id: string,
  managedPath: string,
  writeToken: WriteToken | undefined,
): Promise<void> {
  // With nothing in the file there is nothing to remove: undefined makes change skip the write. An
  // unknown id in a file with content throws instead.
  await change(managedPath, writeToken, (text) =>
    text ? removeHostText(id, checkOwnership(text, managedPath), managedPath) : undefined,
  )
}

async function change(
  managedPath: string,
  writeToken: WriteToken | undefined,
  edit: (text: string) => string | undefined,
): Promise<void> {
  if (!writeToken) throw new SshConfigError('WRITE_TOKEN_REQUIRED', 'a change needs a write token', managedPath)
  const before = await readBytes(managedPath)
  // The token covers the time since the caller read the file; replace then compares with `before`
  // again, which covers the time since this read.
  if (tokenOf(before) !== writeToken) throw changedMeanwhile(managedPath)
  const next = edit(textOf(before, managedPath))
  if (next !== undefined) await replace(managedPath, Buffer.from(next), before)
}

/**
 * Puts the line at the top, since below a `Host` it would belong to that host alone. All else in the user's file stays
 * byte for byte as it is.
 */
async function ensureInclude(userConfigPath: string, managedPath: string, user: LocalUser): Promise<void> {
  const before = await readBytes(userConfigPath)
  const text = before.toString('latin1')
  const lines = readLines(before.toString('utf8'))
  const sections = lines.findIndex(({ keyword }) => keyword === 'host' || keyword === 'match')
  // An Include below the first `Host` or `Match` doesn't count, since it holds for that section
  // only. Paths are compared as strings, so a wildcard that would match the managed file isn't
  // recognised either.
  const isIncluded = lines
    .slice(0, sections < 0 ? lines.length : sections)
    .filter(({ keyword }) => keyword === 'include')
    .flatMap(({ args }) => splitWords(args))
    .some((word) => {
      const place = expandIncludePath(word, user)
      return 'pattern' in place && path.resolve(path.dirname(managedPath), place.pattern) === managedPath
    })
  if (isIncluded) return
  const line = `Include ${serializeValue(managedPath.replaceAll('\\', '/'))}${lineEndingOf(text)}`
  // The user's bytes are appended without decoding, so even those that aren't valid UTF-8 survive.
  await replace(userConfigPath, Buffer.concat([Buffer.from(line), before]), before)
}

/** Empty where there is no such file. */
async function readBytes(file: string): Promise<Buffer> {
  try {
    return await fs.readFile(file)
  } catch (error) {
    if (errorCode(error) === 'ENOENT') return Buffer.alloc(0)
    // Other failures, such as missing rights, must not pass for an empty file, or a change would
    // be built on nothing.
    throw error
  }
}

/** What isn't text could not be written back as it was. */
function textOf(bytes: Buffer, file: string): string {
  // An invalid byte such as 0xFF decodes to U+FFFD, which is written back as three other bytes, so
  // the comparison fails.
  const text = bytes.toString('utf8')
  if (Buffer.from(text).equals(bytes)) return text
  throw new SshConfigError('SSH_CONFIG_SYNTAX', 'the file is no text', file)
}

/** Where a link leads, the file there is replaced. It keeps its rights. */
async function replace(file: string, next: Buffer, expected: Buffer): Promise<void> {
  await fs.mkdir(path.dirname(file), { recursive: true, mode: 0o700 })
  // A file that doesn't exist yet has no real path and is written under the one given.
  const place = await fs.realpath(file).catch(() => file)
  const status = await fs.stat(place).catch(() => undefined)
  if (!(await readBytes(file)).equals(expected)) throw changedMeanwhile(file)
  await replaceFileDurably(place, next)
  // Only the permission bits are set again; a file that is new here has no earlier ones to keep.
  if (status) await fs.chmod(place, status.mode & 0o777)
}

const changedMeanwhile = (file: string) =>
  new SshConfigError('CONCURRENT_MODIFICATION', 'the file has changed since it was read', file)
