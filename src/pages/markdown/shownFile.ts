import { fileOpening, filePanel, isOnlyShown, newFilePanel } from '../common/fileOpening'
import { linkOpening, webPanel } from '../common/linkOpening'
import { showInFolder } from '../common/showInFolder'
import { localPathOf } from '../common/transfers'
import { bridgeOf, hostBridge } from '../host'
import { translate } from '../texts'
import { notices } from '../ui/notices'
import { Store } from '../ui/Store'
import { classifyLinkTarget, type PathLocation } from './markdownLinks'
import { pictureFile, type ShownPicture } from './markdownPictures'

export interface ShownText {
  readonly kind: 'text'
  readonly path: string
  readonly text: string
  readonly line?: number
}

export interface ShownPictures {
  readonly kind: 'pictures'
  readonly pictures: readonly ShownPicture[]
  /** The one to begin with. */
  readonly index: number
}

class FileViewerStore extends Store<ShownText | ShownPictures | null> {
  readonly show = (shown: ShownText | ShownPictures | null) => this.replace(shown)
}

/** What the viewer shows now. */
export const fileViewer = new FileViewerStore(null)

/** Shows a picture large, with the others of its conversation to both sides. */
export function openPicture(picture: ShownPicture, others: readonly ShownPicture[] = []): void {
  const index = others.findIndex(({ src }) => src === picture.src)
  fileViewer.show({ kind: 'pictures', pictures: index < 0 ? [picture] : others, index: Math.max(index, 0) })
}

export async function showFile(
  path: string,
  { line, heading }: PathLocation,
  sessionId: string | undefined,
): Promise<void> {
  if (!heading && (await filePanel.call(path, line))) return
  const picture = pictureFile(path, sessionId)
  if (!line && !heading && picture) openPicture(picture)
  else if (!line && !heading && isPage(path)) {
    await (linkOpening.getSnapshot() === 'beside' ? openPageBeside(path, sessionId) : openInBrowser(path, sessionId))
  } else if (heading || !(await isShownBeside(path, line))) await openAsText(path, sessionId, line, heading)
}

/** What may be a folder opens no panel. */
const isShownBeside = async (path: string, line?: number) =>
  classifyLinkTarget(path) === 'text-local' && newFilePanel.call(path, line)

/** Opens a file where the user wants files to open. */
export async function openFile(path: string, location: PathLocation, sessionId: string | undefined): Promise<void> {
  if (fileOpening.getSnapshot() === 'system' && isOnlyShown(path)) {
    const place = await localPathOf(path, sessionId)
    if (place === undefined) return
    const { success } = await hostBridge.openPath(place).catch(() => ({ success: false }))
    if (success) return
  }
  await showFile(path, location, sessionId)
}

/** Made to be read in a browser. */
export const isPage = (path: string): boolean => /\.(?:html?|xhtml|pdf)$/i.test(path)

/** What is no text is shown where it lies: nothing that an agent names is ever started. */
export async function openAsText(
  path: string,
  sessionId: string | undefined,
  line?: number,
  heading?: string,
): Promise<void> {
  const preview = await bridgeOf(sessionId)
    .readTextPreview({ filePath: path })
    .catch(() => null)
  if (preview?.reason === 'not_found') return void notices.error(translate('chat.file.notFound'))
  if (preview?.reason === 'forbidden') return void notices.error(translate('chat.file.forbidden'))
  if (preview?.data === undefined || preview.data.slice(0, 8000).includes('\0')) {
    const place = await localPathOf(path, sessionId)
    return place === undefined ? undefined : showInFolder(place)
  }
  const place = line ?? (heading && lineOfHeading(preview.data, heading))
  fileViewer.show({ kind: 'text', path, text: preview.data, ...(place && { line: place }) })
}

/** Links name a heading by its words in small letters, with hyphens for blanks. */
function lineOfHeading(text: string, heading: string): number {
  const slug = (words: string) =>
    words
      .toLowerCase()
      .replace(/[^\p{L}\p{N}\s_-]/gu, '')
      .trim()
      .replace(/\s/g, '-')
  const wanted = slug(heading)
  return text.split('\n').findIndex((line) => /^#{1,6}\s/.test(line) && slug(line.replace(/^#+/, '')) === wanted) + 1
}

/** Shows a page of the project beside its conversation, and in the system's browser where that has no place. */
export async function openPageBeside(path: string, sessionId: string | undefined): Promise<void> {
  if (!(await webPanel.call(path))) await openInBrowser(path, sessionId)
}

export async function openInBrowser(path: string, sessionId?: string): Promise<void> {
  const place = await localPathOf(path, sessionId)
  if (place === undefined) return
  try {
    await hostBridge.openFileInBrowser(place)
  } catch {
    notices.error(translate('chat.file.openFailed'))
  }
}
