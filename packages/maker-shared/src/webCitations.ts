// Some models mark web sources inside their text, between private-use characters. Nobody should see these marks.

const OPEN = '\uE200'
const CLOSE = '\uE201'

/** The text without its marks. A mark that never closes takes the rest of the text with it. */
export function stripInternalWebCitations(text: string): string {
  let start = text.indexOf(OPEN)
  if (start < 0) return text
  let kept = ''
  let from = 0
  while (start >= 0) {
    kept += text.slice(from, start)
    const end = text.indexOf(CLOSE, start)
    if (end < 0) return kept
    from = end + CLOSE.length
    start = text.indexOf(OPEN, from)
  }
  return kept + text.slice(from)
}
