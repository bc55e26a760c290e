import { openWorkspaceRoot } from '@marnu/host-files/boundary'
import { FsSafeError } from '@marnu/host-files/fsSafeError'
import { openFileInRoot, readOpenedFile } from '@marnu/host-files/rootFiles'
import { GHOST_SCRIPT_PATH } from '@marnu/maker-shared/ghosts/pageMessages'
import type { PageFileAnswer } from '../../../shell/types'
import { contentTypeOf } from '../../foundation/contentTypes'
import { MAX_DOCUMENT_BYTES } from './limits'

/** A file of a package: no hidden one, and none to which only a link leads. Null where there is none. */
export async function servePackageFile(dir: string, name: string): Promise<PageFileAnswer | null> {
  const parts = name.split('/').filter(Boolean)
  if (!parts.length || parts.some((part) => part.startsWith('.') || part.includes('\\'))) return null
  try {
    const request = { relativePath: parts.join('/'), symlinks: 'reject', hardlinks: 'allow' } as const
    const opened = await openFileInRoot(await openWorkspaceRoot(dir), request)
    const type = contentTypeOf(name)
    const headers = { 'content-type': type, 'cache-control': 'no-cache' }
    if (!type.startsWith('text/html')) {
      return {
        headers: { ...headers, 'content-length': String(opened.stat.size) },
        body: opened.handle.createReadStream(),
      }
    }
    try {
      const { buffer } = await readOpenedFile({ opened, maxBytes: MAX_DOCUMENT_BYTES })
      return { headers, body: Buffer.from(withScript(buffer.toString('utf8'))) }
    } finally {
      await opened.handle.close()
    }
  } catch (error) {
    if (error instanceof FsSafeError) return null
    throw error
  }
}

/** Before all else of the document, but after its type, without which the browser would lay it out as in old times. */
function withScript(html: string): string {
  const [type = ''] = /^\s*<!doctype[^>]*>/i.exec(html) ?? []
  return `${type}<script src="${GHOST_SCRIPT_PATH}"></script>${html.slice(type.length)}`
}
