/*
 * Writes the bytes to a hidden draft beside the target, then gives them the target's name in one
 * step, so that nobody finds a half-written document there. The draft has to lie in the same
 * folder, since neither a rename nor a hard link crosses file systems. What fails on the way goes
 * through `explain`, which gives the known codes a hint.
 */
import { randomUUID } from 'node:crypto'
import { link, mkdir, open, realpath, rename, rm } from 'node:fs/promises'
import path from 'node:path'
import { isWithin } from '@marnu/host-files/places'
import { errorCode } from '../../foundation/errorCode'
import { DocsPathError, FILE_EXISTS_HINT } from './documentErrors'

/** Puts a finished document into its place, as a whole. Without `overwrite` it replaces nothing, whoever was faster. */
export async function publishDocument(
  root: string,
  target: string,
  bytes: Uint8Array,
  overwrite: boolean,
): Promise<void> {
  const folder = path.dirname(target)
  await mkdir(folder, { recursive: true })
  // A folder on the way may have become a link meanwhile.
  if (!isWithin(await realpath(root), await realpath(folder))) throw leftFolder(target)
  // The random part keeps two writers of the same target apart.
  const draft = path.join(folder, `.${path.basename(target)}.${randomUUID().slice(0, 8)}.part`)
  try {
    const file = await open(draft, 'wx')
    try {
      await file.writeFile(bytes)
      // The content has to reach the disk before the name does.
      await file.sync()
    } finally {
      await file.close()
    }
    // A rename replaces what is there; a link fails with EEXIST instead.
    if (overwrite) await rename(draft, target)
    else await link(draft, target)
  } catch (error) {
    throw explain(error, target)
  } finally {
    // After a rename the draft is gone, which `force` tolerates. After a link only the second name
    // goes, and the target keeps its content.
    await rm(draft, { force: true })
  }
}

const leftFolder = (target: string) =>
  new DocsPathError(
    'PATH_NOT_ALLOWED',
    `The folder has left the working directory: ${target}`,
    `"${target}" no longer lies in the working directory of this session, so nothing was written. Check the folder and try again.`,
  )

function explain(error: unknown, target: string): unknown {
  const code = errorCode(error)
  if (code === 'EEXIST') {
    return new DocsPathError('FILE_EXISTS', `There is a file already: ${target}`, FILE_EXISTS_HINT)
  }
  if (code !== 'EPERM' && code !== 'ENOTSUP' && code !== 'EOPNOTSUPP' && code !== 'ENOSYS') return error
  return new DocsPathError(
    'ATOMIC_PUBLISH_UNSUPPORTED',
    `The folder knows no hard links: ${target}`,
    'Choose a folder on a local disk. If a file of this name may be replaced, try again with overwrite: true.',
  )
}
