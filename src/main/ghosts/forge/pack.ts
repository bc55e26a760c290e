/*
 * Checks a plug-in folder and turns it into one zip on disk. openDraft loads the folder and throws
 * where the manual points at a page that is not among the files; packGhostDirToFile starts with
 * it, so nothing is zipped from such a folder. A bad draft or a failing zip rejects the promise,
 * and only trouble while writing comes back as ok: false.
 */
import path from 'node:path'
import { openWorkspaceRoot } from '@marnu/host-files/boundary'
import { FsSafeError } from '@marnu/host-files/fsSafeError'
import { writeFileInRoot } from '@marnu/host-files/rootFiles'
import { type GhostManifest, MANUAL_ENTRY_FILE } from '@marnu/maker-shared/ghosts/manifest'
import { errorText } from '../../foundation/errorCode'
import { zip } from '../../foundation/zip'
import { GhostInstallError, type GhostPackage, openGhostFolder } from '../packages'

export type PackResult =
  | { readonly ok: true; readonly marnuPath: string; readonly manifest: GhostManifest; readonly buf: Buffer }
  | { readonly ok: false; readonly errorCode: string; readonly message: string; readonly isTaken?: boolean }

/** Reads a plug-in that is still being made. What would fail only in use is found here, too. */
export async function openDraft(folder: string): Promise<GhostPackage> {
  const found = await openGhostFolder(folder)
  const names = new Set(found.files.map((file) => file.path))
  // An item without dir asks for no page. One with dir 'guide' needs 'guide/' plus
  // MANUAL_ENTRY_FILE, spelled exactly as in the file list.
  const pages = (found.manifest.manual?.items ?? []).flatMap(({ dir }) => (dir ? [`${dir}/${MANUAL_ENTRY_FILE}`] : []))
  const missing = pages.find((page) => !names.has(page))
  if (missing) throw new GhostInstallError('file-invalid', `${missing} is missing, where the manual begins`)
  return found
}

/** Makes one file of it. The same files give the same package; what lies there already stays. */
export async function packGhostDirToFile(dir: string, outputPath: string, rootDir = path.dirname(outputPath)) {
  const { manifest, files } = await openDraft(dir)
  const buf = await zip(
    files.map(({ path: name, bytes, isExecutable }) => ({
      ...{ name, content: bytes, mode: isExecutable ? 0o100755 : 0o100644 },
    })),
  )
  try {
    // With the default rootDir this is the bare file name, as the root is then the folder of
    // outputPath.
    const relativePath = path.relative(rootDir, outputPath)
    await writeFileInRoot(await openWorkspaceRoot(rootDir), { relativePath, data: buf, overwrite: false, mode: 0o600 })
  } catch (error) {
    // Only this case sets isTaken, so a caller can tell a used name from other failures.
    const isTaken = error instanceof FsSafeError && error.code === 'already-exists'
    const message = `写入打包产物失败:${errorText(error)}`
    return { ok: false, errorCode: 'INTERNAL', message, ...(isTaken && { isTaken }) } satisfies PackResult
  }
  return { ok: true, marnuPath: outputPath, manifest, buf } satisfies PackResult
}
