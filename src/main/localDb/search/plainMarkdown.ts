const MARKS = /\*\*|`+|^#+ |^>+ /gm
const FENCE = /^[ \t]*(?:```|~~~).*$\n?/gm
// Brackets that never close would each be followed to the end of their line.
const LINK = /(!?)\[([^\]\n]{0,500})\]\([^()\s]*(?:\([^()\s]*\)[^()\s]*)*(?: "[^"\n]*")?\)/g

/** An answer about as its reader sees it. */
export function plainMarkdown(text: string): string {
  return withoutTableMarks(text)
    .replace(FENCE, '')
    .replace(LINK, (_, isPicture: string, words: string) => (isPicture ? '' : words))
    .replace(MARKS, '')
}

/** The line under a table's head goes, and its cells stand side by side. */
const withoutTableMarks = (text: string) =>
  text
    .replace(/^[ \t]*\|(?:[ \t]*:?-+:?[ \t]*\|)+[ \t]*\n?/gm, '')
    .replace(/^[ \t]*\|(.+)\|[ \t]*$/gm, (_, row: string) =>
      row
        .split('|')
        .map((cell) => cell.trim())
        .join(' · '),
    )
