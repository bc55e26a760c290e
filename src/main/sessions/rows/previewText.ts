import { readPersistedUserContent } from '@marnu/maker-shared/persistedUserContent'
import { describeAgentInputReference, projectLiteralUserText } from '@marnu/maker-shared/references/agentReferences'
import type { PersistedUserContent } from '@marnu/maker-shared/userContent'
import { typedTextOf } from '@marnu/maker-shared/userTextParts'
import { COMMENTS_HEADING } from '@marnu/maker-shared/webBrowserView'
import { MAX_AUTO_TITLE_CHARS, MAX_PREVIEW_CHARS } from '../limits'

/** So much of a message is looked at for one line. */
const SCANNED_CHARS = 1000

/** The one line that lists show of a message. */
export async function extractMessagePreview(content: string, role: string): Promise<string> {
  const written = role === 'user' ? readPersistedUserContent(content) : null
  if (written) return cutText(oneLine(projectLiteralUserText(written)) || describeAttached(written), MAX_PREVIEW_CHARS)
  const { markdownPreviewText } = await import('./markdownText')
  return cutText(markdownPreviewText(content.slice(0, SCANNED_CHARS)), MAX_PREVIEW_CHARS)
}

/** Marks of Markdown that begin a line, with nothing of what the user says in them. */
const LINE_MARKS = /^\s*(?:(?:#{1,6}|>+|[-*+])\s+|(?:```|~~~).*$)+/

/** Who says nothing but what is wrong on a page has said that. */
const COMMENT_START = new RegExp(`^\\s*${COMMENTS_HEADING}\\s*(?:> \u2063?)?\\d+\\. `)

/** A session's first title: the first words of its first message, as they were typed. Empty when there are none. */
export function titleFromMessage(content: string): string {
  const written = readPersistedUserContent(content)
  if (!written) return ''
  // Who pastes a long text says beside it what it is for.
  const besidePasted = written.pastedTextRanges?.length ? typedTextOf(written) : ''
  const said = (besidePasted || projectLiteralUserText(written)).slice(0, SCANNED_CHARS)
  const lines = said.replace(COMMENT_START, '').split('\n')
  const line = lines.map((text) => oneLine(text.replace(LINE_MARKS, ''))).find(Boolean) ?? describeAttached(written)
  // Short text: only so much of the message is looked at.
  const words = line.replace(/^["'「『]+|["'」』]+$/g, '').trim()
  if (words.length <= MAX_AUTO_TITLE_CHARS) return words
  const cut = cutText(words, MAX_AUTO_TITLE_CHARS - 1)
  const lastBlank = cut.lastIndexOf(' ')
  const isInsideWord = /[^\s\p{P}]/u.test(words[cut.length] ?? '')
  // Languages without blanks, and very long words, are cut where they are.
  const whole = isInsideWord && lastBlank > cut.length / 2 ? cut.slice(0, lastBlank) : cut
  // Short text: a title.
  return `${whole.replace(/[\s,;:，、；：]+$/u, '')}…`
}

const oneLine = (text: string) => text.slice(0, SCANNED_CHARS).replace(/\s+/g, ' ').trim()

/** For a message without words: what it refers to, or the name of a file. */
function describeAttached({ agentReferences = [], files, images }: PersistedUserContent): string {
  const labels = [...agentReferences.map(describeAgentInputReference), ...[...files, ...images].map(({ name }) => name)]
  return labels.find((label) => typeof label === 'string' && label !== '') ?? ''
}

/** Never ends inside a character of two units. */
function cutText(text: string, length: number): string {
  if (text.length <= length) return text
  const last = text.charCodeAt(length - 1)
  return text.slice(0, last >= 0xd800 && last < 0xdc00 ? length - 1 : length)
}
