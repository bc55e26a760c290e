import type { ReviewFileDiff } from '@marnu/maker-shared/diffs/fileDiff'

const PICTURE = /\.(?:a?png|jpe?g|gif|webp|avif|bmp|ico|svg)$/i
const MARKDOWN = /\.(?:md|mdx|markdown)$/i

export const isMarkdownFile = (path: string): boolean => MARKDOWN.test(path)

/** A picture is shown as one; the text of a drawing can be read, too. */
export function showsPictures({ path, kind }: ReviewFileDiff): boolean {
  return PICTURE.test(path) && kind === 'binary'
}

export type PreviewRefusal = 'disabled' | 'not-markdown' | 'deleted' | 'too-large' | 'unsupported-kind'

/** Why a file is not shown as a document; null when it can be. */
export function richPreviewRefusal(
  { path, status, kind, isTooLarge, isBinary }: ReviewFileDiff,
  isEnabled: boolean,
): PreviewRefusal | null {
  if (!isEnabled) return 'disabled'
  if (!isMarkdownFile(path)) return 'not-markdown'
  if (status === 'deleted') return 'deleted'
  if (kind === 'large-text' || kind === 'too-large' || isTooLarge) return 'too-large'
  return kind !== 'text' || isBinary ? 'unsupported-kind' : null
}
