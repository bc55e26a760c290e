/*
 * Sorts a file into a kind by the extension of its name and its MIME type, without looking at the
 * content. The checks run in order and the first that fits wins, so a file whose extension and
 * type disagree gets the earlier kind.
 */
import path from 'node:path'

export type ArtifactKind = 'image' | 'pdf' | 'office' | 'text' | 'other'

const IMAGES = new Set(['.png', '.jpg', '.jpeg', '.gif', '.webp', '.bmp', '.avif', '.heic', '.tif', '.tiff'])
const OFFICE = new Set(['.doc', '.docx', '.xls', '.xlsx', '.ppt', '.pptx', '.odt', '.ods', '.odp', '.rtf'])
const TEXTS = new Set(
  [
    '.txt',
    '.md',
    '.markdown',
    '.csv',
    '.tsv',
    '.json',
    '.jsonl',
    '.yaml',
    '.yml',
    '.toml',
    '.ini',
    '.xml',
    '.html',
  ].concat(
    [
      '.css',
      '.svg',
      '.log',
      '.diff',
      '.patch',
      '.sql',
      '.sh',
      '.py',
      '.js',
      '.jsx',
      '.ts',
      '.tsx',
      '.go',
      '.rs',
      '.java',
    ],
    ['.c', '.h', '.cpp', '.hpp', '.cs', '.rb', '.php', '.swift', '.kt'],
  ),
)
/**
 * Tested against the type in lower case; application/vnd.ms-excel fits, for example.
 */
const OFFICE_TYPE = /officedocument|^application\/vnd\.(?:ms-|oasis\.opendocument)/

export function classifyReviewArtifact({
  name,
  mimeType = '',
}: {
  readonly name: string
  readonly mimeType?: string | undefined
}): ArtifactKind {
  const extension = path.extname(name).toLowerCase()
  const type = mimeType.toLowerCase()
  // SVG is markup, so its type doesn't make it an image; a name in .svg then leads to text.
  if (IMAGES.has(extension) || (type.startsWith('image/') && type !== 'image/svg+xml')) return 'image'
  if (extension === '.pdf' || type === 'application/pdf') return 'pdf'
  if (OFFICE.has(extension) || OFFICE_TYPE.test(type)) return 'office'
  return TEXTS.has(extension) || type.startsWith('text/') ? 'text' : 'other'
}
