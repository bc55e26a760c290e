import { visibleText } from '../../common/visibleText'
import type { Translate } from '../../texts'

export type ShownPart = { readonly text: string } | { readonly blankLines: number }

const MOST_BLANK_LINES = 2

/** A text of many lines with everything in sight that could hide a part of it: empty ones are counted in place of being shown. */
export function shownParts(text: string): ShownPart[] {
  const parts: ShownPart[] = []
  let lines: string[] = []
  let blank: string[] = []
  const closeText = () => {
    if (lines.length) parts.push({ text: lines.join('\n') })
    lines = []
  }
  const closeBlank = () => {
    if (blank.length > MOST_BLANK_LINES) {
      closeText()
      parts.push({ blankLines: blank.length })
    } else lines.push(...blank)
    blank = []
  }
  for (const line of visibleText(text).trimEnd().split('\n')) {
    if (line.trim()) {
      closeBlank()
      lines.push(line)
    } else blank.push(line)
  }
  closeText()
  return parts
}

/** The same as one text. */
export const withoutGaps = (t: Translate, text: string): string =>
  shownParts(text)
    .map((part) => ('text' in part ? part.text : `⟦${t('chat.permission.blankLines', { count: part.blankLines })}⟧`))
    .join('\n')
