// Codex points at files inside its text: 【F:src/main.ts†L10-L20】, or
// :codex-file-citation[name]{path=src/main.ts line_range_start=10 line_range_end=20}. Readers get `src/main.ts:10-20`.

const MARK = /【F:([^【】†\n]+)(?:†([^【】\n]*))?】|::?codex-file-citation(?:\[[^[\]\n]*\])?\{([^{}\n]*)\}/g
const FIELD = /(?<![\w-])([\w-]+)=(?:"([^"]*)"|'([^']*)'|(\S+))/g
const OPENERS = ['【F:', ':codex-file-citation', '::codex-file-citation']
/** Whatever is longer is no mark that is still being written. */
const MAX_LENGTH = 1000

/** The text with its marks as names of files and lines. */
export function showCodexCitations(text: string): string {
  if (!text.includes('【F:') && !text.includes(':codex-file-citation')) return text
  return text.replace(MARK, (mark, path?: string, lines = '', fields = '') =>
    path ? nameFile(decode(path), lines.match(/\d+/g) ?? []) : (readFields(fields) ?? mark),
  )
}

function readFields(text: string): string | undefined {
  const fields = new Map([...text.matchAll(FIELD)].map(([, name, ...values]) => [name, values.find(Boolean) ?? '']))
  const path = fields.get('path')
  return path && nameFile(path, [fields.get('line_range_start') ?? '', fields.get('line_range_end') ?? ''])
}

function nameFile(path: string, [first, last]: readonly string[]): string {
  const range = first && last && last !== first ? `${first}-${last}` : first
  return `\`${path}${range ? `:${range}` : ''}\``
}

function decode(path: string): string {
  try {
    return decodeURIComponent(path)
  } catch {
    return path
  }
}

/** How much of a text that still grows holds no half mark. */
export function endOfWholeCitations(text: string): number {
  const line = text.lastIndexOf('\n') + 1
  const from = Math.max(line, text.length - MAX_LENGTH)
  const tail = text.slice(from)
  const lastMarkEnd = [...tail.matchAll(MARK)].reduce((_, mark) => mark.index + mark[0].length, 0)
  const starts = OPENERS.flatMap((opener) => {
    const open = tail.indexOf(opener, lastMarkEnd)
    if (open >= 0) return open
    for (let length = Math.min(opener.length - 1, tail.length - lastMarkEnd); length > 0; length--) {
      if (tail.endsWith(opener.slice(0, length))) return tail.length - length
    }
    return []
  })
  return from + Math.min(tail.length, ...starts)
}
