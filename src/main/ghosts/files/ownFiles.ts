/*
 * Reads, lists, deletes and writes files in a private folder for each plug-in, named by its key
 * under one data root. Work for one key goes through a queue, removal of the folder included,
 * because a write first measures what is there and then adds to it. Errors of the kind FsSafeError
 * turn into refusals that the plug-in can read; others are thrown on to the caller.
 */
import { mkdir, rm, stat } from 'node:fs/promises'
import path from 'node:path'
import { assertSafeToRemove, openWorkspaceRoot } from '@marnu/host-files/boundary'
import { FsSafeError } from '@marnu/host-files/fsSafeError'
import { listDirectoryInRoot, openFileInRoot, readOpenedFile, writeFileInRoot } from '@marnu/host-files/rootFiles'
import { createKeyedQueue } from '@marnu/maker-shared/workQueue'
import { scanUsage, type Usage } from '../library/usage'
import { GHOST_FS_DATA_MAX_BYTES, GHOST_FS_DATA_MAX_FILES, GHOST_FS_WRITE_MAX_BYTES } from './limits'
import { decodeContent } from './relativePath'

const refuse = (message: string) => ({ ok: false, message }) as const

/** The files that each plug-in keeps for itself, in a folder of its own. */
export function createOwnFiles(dataRoot: string) {
  const inOrder = createKeyedQueue()
  const folderOf = (ghostKey: string) => path.join(dataRoot, ghostKey)

  // Makes the folder on first use, so a plug-in that has never written can still list it and get
  // an answer. Mode 0o700 keeps it to the owner's account.
  async function rootOf(ghostKey: string) {
    await mkdir(folderOf(ghostKey), { recursive: true, mode: 0o700 })
    return openWorkspaceRoot(folderOf(ghostKey))
  }

  async function act(ghostKey: string, op: unknown, relativePath: string, content: unknown, encoding: unknown) {
    const root = await rootOf(ghostKey)
    if (op === 'read') {
      const opened = await openFileInRoot(root, { relativePath })
      try {
        // The bound is the same as for one write, so whatever was written through here can be read
        // back whole.
        const { buffer } = await readOpenedFile({ opened, maxBytes: GHOST_FS_WRITE_MAX_BYTES })
        const form = encoding === 'base64' ? 'base64' : 'utf8'
        return {
          ok: true,
          op,
          path: relativePath,
          content: buffer.toString(form),
          encoding: form,
          bytes: buffer.length,
        }
      } finally {
        await opened.handle.close()
      }
    }
    if (op === 'list') {
      // The folder itself is listed as ".", while the answer repeats the empty path that was asked
      // for.
      const entries = await listDirectoryInRoot(root, relativePath || '.', true)
      const shown = entries.map(({ name, kind, size, mtimeMs }) => ({ name, kind, size, modifiedAt: mtimeMs }))
      return { ok: true, op, path: relativePath, entries: shown }
    }
    if (op === 'delete') {
      const { canonicalPath } = await assertSafeToRemove({
        ...{ absolutePath: path.join(root.rootReal, relativePath), rootPath: root.rootReal, boundaryLabel: 'data' },
      })
      // Removes the path that the check returned, not the one put together from the request. A
      // folder goes with everything in it.
      await rm(canonicalPath, { recursive: true, force: true })
      return { ok: true, op, path: relativePath }
    }
    // What is left is "write": the caller lets no operation through but the four.
    const decoded = decodeContent(content, encoding)
    if ('error' in decoded) return refuse(decoded.error)
    const { bytes } = decoded
    const { files, bytes: used, tripped } = await dirUsage(root.rootReal)
    const isNew = !(await stat(path.join(root.rootReal, relativePath)).catch(() => undefined))
    // The count matters for new files only: at 5,000 files an existing one can still be
    // overwritten. Bytes are added in full, so 510 MiB in use and 4 MiB more are refused, as 514
    // is over 512.
    if (tripped || (isNew && files >= GHOST_FS_DATA_MAX_FILES) || used + bytes.length > GHOST_FS_DATA_MAX_BYTES) {
      return refuse(
        `私有目录已满(上限 ${GHOST_FS_DATA_MAX_FILES} 个文件、${GHOST_FS_DATA_MAX_BYTES} 字节);请先删除不用的文件`,
      )
    }
    await writeFileInRoot(root, { relativePath, data: bytes, overwrite: true })
    return { ok: true, op, path: relativePath, bytes: bytes.length }
  }

  return {
    /** One after the other, so that none of them passes the limits unseen. */
    handle: (ghostKey: string, op: unknown, relativePath: string, content: unknown, encoding: unknown) =>
      inOrder(ghostKey, () => act(ghostKey, op, relativePath, content, encoding)).catch((error) => {
        if (error instanceof FsSafeError) return refuse(error.message)
        throw error
      }),
    // Waits its turn behind requests of the same plug-in, so a write under way can't bring the
    // folder back after its removal.
    remove: (ghostKey: string) => inOrder(ghostKey, () => rm(folderOf(ghostKey), { recursive: true, force: true })),
  }
}

/** How much lies there already. */
export const dirUsage = (dir: string): Promise<Usage> => scanUsage(dir, null, 4 * GHOST_FS_DATA_MAX_FILES)
