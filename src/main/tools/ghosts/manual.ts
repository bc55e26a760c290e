/*
 * Lists the parts of a plug-in's manual and reads one page of it from the plug-in's folder.
 * readInstalledManual turns the wanted name or path into a page path, checks it against the
 * declared parts, and only then opens the file. Failures of the file layer come back as a
 * ManualResult, while other errors are thrown on to the caller.
 */
import { openWorkspaceRoot } from '@marnu/host-files/boundary'
import { FsSafeError } from '@marnu/host-files/fsSafeError'
import { openFileInRoot, readOpenedFile } from '@marnu/host-files/rootFiles'
import { type GhostManualItem, MANUAL_ENTRY_FILE } from '@marnu/maker-shared/ghosts/manifest'
import { visibleText } from '@marnu/maker-shared/visibleText'
import type { InstalledGhost } from '../../ghosts/types'
import { MAX_MANUAL_BYTES } from './limits'

interface ManualPage {
  readonly name: string
  readonly description: string
  /** Of its first page; missing where the description is all there is. */
  readonly path?: string
}

export type ManualResult =
  | { readonly ok: true; readonly manual: readonly ManualPage[]; readonly path?: string; readonly content: string }
  | {
      readonly ok: false
      readonly manual: readonly ManualPage[]
      readonly content: ''
      readonly errorCode: string
      readonly message: string
    }

export const manualFailure = (
  errorCode: string,
  message: string,
  manual: readonly ManualPage[] = [],
): ManualResult => ({
  ...{ ok: false, manual, content: '', errorCode, message },
})

/** A page of a plug-in's manual, named by its path, or by the name of the part that it opens. */
export async function readInstalledManual(ghost: InstalledGhost, wanted?: string): Promise<ManualResult> {
  const items = ghost.manifest.manual?.items ?? []
  if (!items.length) {
    return manualFailure('GHOST_NOT_FOUND', '该插件未声明可供读取的手册;不要重试,改用其它方式完成。')
  }
  const manual = items.map(({ name, description, dir }) => ({
    name: visibleText(name),
    description: visibleText(description),
    ...(dir && { path: entryOf(dir) }),
  }))
  // With one part its first page is opened at once; with several, undefined remains and the answer
  // is the list alone.
  const first = items.length === 1 ? manual[0]?.path : undefined
  const path = wanted === undefined ? first : (findEntry(items, wanted) ?? wanted)
  if (path === undefined) return { ok: true, manual, content: '' }
  const isEntry = manual.some((page) => page.path === path)
  // The slash matters: a part in docs admits docs/a.md, but not docs-old/a.md.
  if (!isEntry && !items.some(({ dir }) => dir && path.startsWith(`${dir}/`))) {
    return manualFailure('NOT_FOUND', `There is no such page: ${path}`, manual)
  }
  try {
    const opened = await openFileInRoot(await openWorkspaceRoot(ghost.dir), { relativePath: path, symlinks: 'reject' })
    const { buffer } = await readOpenedFile({ opened, maxBytes: MAX_MANUAL_BYTES }).finally(() => opened.handle.close())
    return { ok: true, manual, path, content: buffer.toString('utf8') }
  } catch (error) {
    if (!(error instanceof FsSafeError)) throw error
    // A declared first page that can't be read is the plug-in's defect, so it gets a code of its
    // own; another path is simply not found.
    if (isEntry) return manualFailure('MANUAL_UNAVAILABLE', '插件声明的手册入口不可用；请更新或重装插件。', manual)
    return manualFailure('NOT_FOUND', `There is no such page: ${path}`, manual)
  }
}

const entryOf = (dir: string) => `${dir}/${MANUAL_ENTRY_FILE}`

/**
 * A part without a dir has no page, so its name gives undefined too, and the wanted text is then
 * tried as a path.
 */
function findEntry(items: readonly GhostManualItem[], wanted: string): string | undefined {
  const { dir } = items.find(({ name, dir }) => name === wanted || dir === wanted) ?? {}
  return dir && entryOf(dir)
}
