import { DEEP_LINK_SCHEMES } from '../brandIdentity'
import { parseSessionHref } from './hrefs'

/** A link to a session or to one of its messages, as it stands in a copied text. */
interface SessionLink {
  readonly href: string
  /** Empty when nobody has named it. */
  readonly title: string
}

type LinkedTextPart = SessionLink | { readonly text: string }

const address = `(?:${DEEP_LINK_SCHEMES.join('|')})://session/`
const links = new RegExp(
  `\\[([^\\[\\]\\n]*)\\]\\((${address}[^\\s()]+)\\)|${address}[^\\s()<>"]*[^\\s()<>".,:;!?]`,
  'g',
)

/** As Markdown, so that it can be read elsewhere, too. */
export const writeSessionLink = ({ href, title }: SessionLink): string =>
  title ? `[${title.replace(/[[\]]/g, ' ').trim()}](${href})` : href

/** Cuts a text at the links to sessions that it holds. */
export function splitSessionLinks(text: string): readonly LinkedTextPart[] {
  const parts: LinkedTextPart[] = []
  let from = 0
  for (const { 0: match, 1: title = '', 2: href = match, index } of text.matchAll(links)) {
    if (!parseSessionHref(href)) continue
    if (index > from) parts.push({ text: text.slice(from, index) })
    parts.push({ href, title })
    from = index + match.length
  }
  if (from < text.length) parts.push({ text: text.slice(from) })
  return parts
}
