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

const KNOWN_TAGS = new Set(
  `a abbr b big br center code dd details div dl dt em font h1 h2 h3 h4 h5 h6 hr i img ins kbd li mark ol p pre s small span
   strike strong sub summary sup table tbody td tfoot th thead tr tt u ul`.split(/\s+/),
)

/** No chat shows what a page would make of it. What only looks like a tag, such as the type in a name, stays. */
const withoutTags = (text: string): string =>
  text.replace(/<([^<>]*)>/g, (whole, inside: string) => {
    if (inside.startsWith('!--')) return ''
    const [, name = ''] = /^\/?([a-z]{1,10}[1-6]?)(?:[\s/]|$)/i.exec(inside.slice(0, 20)) ?? []
    const tag = name.toLowerCase()
    if (!KNOWN_TAGS.has(tag)) return whole
    return tag !== 'br' ? '' : text.startsWith('|') ? ' ' : '\n'
  })

/** An answer as chats can show it: in words alone. Pictures of the web stay as links. */
export function withoutPictures(markdown: string): WordsAndPictures {
  if (!/!\[|</.test(markdown)) return { text: markdown, places: [] }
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
    return parts
      .map((part) => (mark || part.startsWith('`') ? part : withoutTags(replacePictures(part, tell))))
      .join('')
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
