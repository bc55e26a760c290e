import { FENCE } from './markdownParts'

// An agent shows a picture, or sends a file, by naming it as Markdown names pictures.

export interface WordsAndPictures {
  /** With the name of each in its place. */
  readonly text: string
  /** What they name, in their order: paths, and addresses of the media store. */
  readonly places: readonly string[]
}

/** What stands in code is no picture. */
const INLINE_CODE = /(`[^`]+`)/

/** An answer in words alone. Pictures of the web stay as links. */
export function withoutPictures(markdown: string): WordsAndPictures {
  if (!markdown.includes('![')) return { text: markdown, places: [] }
  const places: string[] = []
  const tell = ({ name, place }: Picture) => {
    if (/^https?:/i.test(place)) return `[${name || place}](${place})`
    places.push(place)
    return name
  }
  let fence = ''
  const lines = markdown.split('\n').map((line) => {
    const [, mark = ''] = FENCE.exec(line) ?? []
    if (fence) {
      if (mark.startsWith(fence)) fence = ''
      return line
    }
    fence = mark
    const parts = mark ? [line] : line.split(INLINE_CODE)
    return parts.map((part) => (mark || part.startsWith('`') ? part : replacePictures(part, tell))).join('')
  })
  return { text: lines.join('\n'), places }
}

interface Picture {
  readonly name: string
  readonly place: string
}

function replacePictures(text: string, tell: (picture: Picture) => string): string {
  let result = ''
  let at = 0
  for (;;) {
    const middle = text.indexOf('](', text.indexOf('![', at))
    const start = text.lastIndexOf('![', middle)
    // An address with spaces or brackets stands between angle brackets.
    const isFramed = text[middle + 2] === '<'
    const end = text.indexOf(')', isFramed ? text.indexOf('>', middle) : middle)
    if (middle < 0 || start < at || end < middle) return result + text.slice(at)
    const [target = ''] = isFramed ? text.slice(middle + 3, end).split('>') : text.slice(middle + 2, end).split(/\s/)
    const name = text.slice(start + 2, middle)
    result += text.slice(at, start) + (target ? tell({ name, place: target }) : text.slice(start, end + 1))
    at = end + 1
  }
}
