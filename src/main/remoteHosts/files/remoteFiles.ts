/*
 * Lists, looks up and makes folders on a host over SFTP. withFiles opens a session for one piece
 * of work, turns the protocol's errors into IPC errors and ends the session. Inside it, askFiles
 * makes a promise of each request, and paths go through resolvePath first, so relative ones and
 * "~" start at the user's home.
 */
import fs from 'node:fs'
import path from 'node:path'
import { throwIpcError } from '@marnu/maker-shared/ipcErrors'
import type { RemoteFolder, RemoteFolderEntry, RemotePathStatus } from '@marnu/maker-shared/remoteHosts/hosts'
import type { Attributes, SFTPWrapper } from 'ssh2'
import { errorText } from '../../foundation/errorCode'
import type { RemoteHost } from '../types'

const MAX_ENTRIES = 5000
const LINKS_AT_ONCE = 32

/** The protocol's own numbers. */
const NO_SUCH_FILE = 2
const NOT_ALLOWED = 3

/** One request to the files of a host, by its name and a path that no shell ever reads. */
export function askFiles<T>(work: (answer: (error: Error | undefined | null, value: T) => void) => void): Promise<T> {
  return new Promise((resolve, reject) => work((error, value) => (error ? reject(error) : resolve(value))))
}

/** Gives the files of a host for one piece of work. */
export async function withFiles<T>(host: RemoteHost, work: (files: SFTPWrapper) => Promise<T>): Promise<T> {
  // Stands outside the try, so a failure to open the session reaches the caller as it is.
  const files = await host.openSftp()
  try {
    return await work(files)
  } catch (error) {
    return throwFileError(error)
  } finally {
    files.end()
  }
}

const codeOf = (error: unknown) => (error as { readonly code?: unknown } | undefined)?.code

function throwFileError(error: unknown): never {
  const code = codeOf(error)
  if (code === NO_SUCH_FILE) return throwIpcError('NOT_FOUND', 'the host has no such file')
  if (code === NOT_ALLOWED) return throwIpcError('PERMISSION_DENIED', 'the host does not let its user read this')
  // Other numeric codes are taken for answers of the protocol. Errors without a number, such as a
  // lost connection, go on unchanged.
  if (typeof code === 'number') return throwIpcError('SSH_REMOTE_LS_FAILED', errorText(error))
  throw error
}

/** The real path, "~" being the home of the user there. */
async function resolvePath(files: SFTPWrapper, wanted: string): Promise<string> {
  const isBelowHome = wanted === '~' || wanted.startsWith('~/')
  // The home is asked for only when needed, as an absolute path does without it.
  const home = isBelowHome || !wanted.startsWith('/') ? await askFiles<string>((done) => files.realpath('.', done)) : ''
  // With the home /home/me, "~/a" becomes "./a" and then /home/me/a, "~" gives /home/me, and "b"
  // gives /home/me/b. "~bob" isn't expanded and counts as a relative name.
  return path.posix.resolve(home || '/', isBelowHome ? `.${wanted.slice(1)}` : wanted)
}

export async function listRemoteDir(files: SFTPWrapper, wanted: string): Promise<RemoteFolder> {
  const place = await resolvePath(files, wanted)
  const resolvedPath = await askFiles<string>((done) => files.realpath(place, done))
  const found = await askFiles<readonly { readonly filename: string; readonly attrs: Attributes }[]>((done) =>
    files.readdir(resolvedPath, done),
  )
  const named = found
    .filter(({ filename }) => filename !== '.' && filename !== '..')
    .toSorted((a, b) => a.filename.localeCompare(b.filename))
  const entries: RemoteFolderEntry[] = []
  // Cut after sorting, so a long folder shows its first 5000 names in order.
  const shown = named.slice(0, MAX_ENTRIES)
  // Links need a request each, so entries are handled 32 at a time. Promise.all keeps their order.
  for (let at = 0; at < shown.length; at += LINKS_AT_ONCE) {
    const some = shown.slice(at, at + LINKS_AT_ONCE).map(async ({ filename, attrs }) => {
      const entry = path.posix.join(resolvedPath, filename)
      // A link is described by what it points to. If that can't be read, its own attributes stay
      // and it is listed as a file.
      const target = typeOf(attrs) === fs.constants.S_IFLNK ? await statOf(files, entry).catch(() => attrs) : attrs
      return { name: filename, path: entry, ...describe(target) }
    })
    entries.push(...(await Promise.all(some)))
  }
  const parent = resolvedPath === '/' ? null : path.posix.dirname(resolvedPath)
  return { resolvedPath, parent, entries, isCut: named.length > shown.length }
}

const statOf = (files: SFTPWrapper, place: string) => askFiles<Attributes>((done) => files.stat(place, done))

/** What kind of thing it is, by the bits of its mode. */
export const typeOf = ({ mode }: Attributes) => mode & fs.constants.S_IFMT

/**
 * Whatever isn't a folder counts as a file. SFTP gives times in seconds.
 */
const describe = (attributes: Attributes) => ({
  kind: typeOf(attributes) === fs.constants.S_IFDIR ? ('dir' as const) : ('file' as const),
  size: attributes.size,
  mtimeMs: attributes.mtime * 1000,
})

export async function statRemotePath(files: SFTPWrapper, wanted: string): Promise<RemotePathStatus> {
  const resolvedPath = await resolvePath(files, wanted)
  try {
    return { resolvedPath, ...describe(await statOf(files, resolvedPath)) }
  } catch (error) {
    // A missing path is an answer here, which mkdirPRemote relies on. Other errors are thrown.
    if (codeOf(error) === NO_SUCH_FILE) return { kind: 'missing', resolvedPath }
    throw error
  }
}

/** Makes a folder with those above it. */
export async function mkdirPRemote(files: SFTPWrapper, wanted: string): Promise<{ readonly resolvedPath: string }> {
  const place = await resolvePath(files, wanted)
  const missing: string[] = []
  // Climbs until a folder exists, at the latest the root. For /home/me/a/b with only /home/me
  // there, missing becomes /home/me/a, /home/me/a/b.
  for (let at = place; ; at = path.posix.dirname(at)) {
    const status = await statRemotePath(files, at)
    if (status.kind === 'dir') break
    if (status.kind === 'file') throwIpcError('ALREADY_EXISTS', 'a file has this name')
    missing.unshift(at)
  }
  // One after the other, since each folder needs the one above it. If one fails, those already
  // made stay.
  for (const folder of missing) await askFiles<void>((done) => files.mkdir(folder, (error) => done(error, undefined)))
  return { resolvedPath: await askFiles<string>((done) => files.realpath(place, done)) }
}
