import { randomUUID } from 'node:crypto'
import { copyFile, mkdir } from 'node:fs/promises'
import path from 'node:path'
import { isFolder, isWithin } from '@marnu/host-files/places'
import { isRecord, type JsonRecord } from '@marnu/maker-shared/records'
import { PageRefusal } from './engine/refusal'
import { createMediaStore, fileFromPage, filesForPage } from './guard'

export interface SessionFolders {
  /** Undefined for a session without a folder. */
  readonly workingDir?: string | undefined
  /** Keeps what pages gave to the session, and pictures of them, while the browser runs. */
  readonly given: string
  /** Copies of what was attached to messages. */
  readonly attached: string
}

/** The files of a request as the page may have them, also in the deeds of a batch. */
export async function withAllowedFiles(fields: JsonRecord, folders: SessionFolders): Promise<JsonRecord> {
  const { paths, actions } = fields
  const inner = Array.isArray(actions) ? actions.filter(isRecord) : undefined
  return {
    ...fields,
    ...(Array.isArray(paths) && { paths: await allowedFiles(paths, folders) }),
    ...(inner && { actions: await Promise.all(inner.map((action) => withAllowedFiles(action, folders))) }),
  }
}

const WHICH =
  'A page gets files of the working directory, files that were attached to a message, and files that pages gave.'

async function allowedFiles(paths: readonly unknown[], folders: SessionFolders): Promise<readonly string[]> {
  const { workingDir, given, attached } = folders
  const wanted = paths.filter((one) => typeof one === 'string')
  const uploadDirs = [...(workingDir ? [workingDir] : []), given]
  const found = await filesForPage(wanted, { uploadDirs, inboundMediaDir: attached })
  if (!found.ok) throw new PageRefusal(`${found.error}. ${WHICH}`, { status: 400 })
  return Promise.all(found.paths.map((file) => (path.dirname(file) === attached ? underOwnName(file, given) : file)))
}

/** A site reads the name, and takes no file that seems to be of another kind. */
async function underOwnName(attached: string, given: string): Promise<string> {
  const name = /^[\da-f-]{36}-(.+)\.bin$/i.exec(path.basename(attached))?.[1]
  if (!name) return attached
  const folder = path.join(given, randomUUID())
  await mkdir(folder, { recursive: true, mode: 0o700 })
  await copyFile(attached, path.join(folder, name))
  return path.join(folder, name)
}

/** Puts a file that a page gave into the session's folder. A folder gets it under its own name. */
export async function saveDownload(
  { path: source, suggestedFilename }: { readonly path: string; readonly suggestedFilename: string },
  wanted: string,
  rootDir: string | undefined,
): Promise<string> {
  if (!rootDir) throw new Error('This session has no folder to save files in.')
  const place = wanted.trim()
  const named = path.resolve(rootDir, place)
  const isForFolder = place !== '' && (/[\\/]$/.test(place) || (isWithin(rootDir, named) && (await isFolder(named))))
  const saved = await fileFromPage({
    ...{ rootDir, path: isForFolder ? path.join(place, suggestedFilename) : place },
    mode: 0o644,
    write: (temporary) => copyFile(source, temporary),
  })
  return saved.path
}

/** Where the agent finds a picture of a page again, to use it elsewhere. It has seen it all the same where that fails. */
export const keepPicture = async (bytes: Uint8Array, mimeType: string, { given }: SessionFolders) =>
  createMediaStore(given)(bytes, mimeType, 'browser').then(
    ({ path: place }) => ({ path: place }),
    () => ({}),
  )
