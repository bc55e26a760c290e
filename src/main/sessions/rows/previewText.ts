import { readPersistedUserContent } from '@marnu/maker-shared/persistedUserContent'
import { describeAgentInputReference, projectLiteralUserText } from '@marnu/maker-shared/references/agentReferences'
import type { PersistedUserContent } from '@marnu/maker-shared/userContent'
import { MAX_AUTO_TITLE_CHARS, MAX_PREVIEW_CHARS } from '../limits'

/** So much of a message is looked at for one line. */
const SCANNED_CHARS = 2000

/** The one line that lists show of a message. */
export function extractMessagePreview(content: string, role: string): string {
  const written = role === 'user' ? readPersistedUserContent(content) : null
  const line = markdownPreviewText(written ? projectLiteralUserText(written) : content)
  return cutText(line || (written ? describeAttached(written) : ''), MAX_PREVIEW_CHARS)
}

/** A session's first title: the first words of its first message. Empty when there is nothing to go by. */
export function titleFromMessage(content: string): string {
  const written = readPersistedUserContent(content)
  if (!written) return ''
  const text = projectLiteralUserText(written).slice(0, SCANNED_CHARS)
  const line = text.split('\n').map(markdownPreviewText).find(Boolean) ?? describeAttached(written)
  const words = line.replace(/^["'「『]+|["'」』]+$/g, '').trim()
  if (words.length <= MAX_AUTO_TITLE_CHARS) return words
  const cut = cutText(words, MAX_AUTO_TITLE_CHARS)
  const lastBlank = cut.lastIndexOf(' ')
  const isInsideWord = /[^\s\p{P}]/u.test(words[cut.length] ?? '')
  // Languages without blanks, and very long words, are cut where they are.
  return (isInsideWord && lastBlank > cut.length / 2 ? cut.slice(0, lastBlank) : cut).replace(/[\s,;:，、；：]+$/u, '')
}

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

/** Markdown as plain text on one line: the words stay, their marks go. */
export function markdownPreviewText(markdown: string): string {
  return markdown
    .slice(0, SCANNED_CHARS)
    .replace(/^[ \t]*(?:```|~~~).*$/gm, ' ')
    .replace(/!?\[([^\]]*)\]\([^)\s]*(?:\s+"[^"]*")?\)/g, '$1')
    .replace(/^[ \t]{0,3}(?:#{1,6}[ \t]+|(?:>[ \t]?)+|[-*+][ \t]+(?:\[[ xX]\][ \t]+)?|(?:[-*_][ \t]*){3,}$)/gm, ' ')
    .replace(/(`+)([^`]+)\1/g, '$2')
    .replace(/(\*\*|__|~~)(?=\S)(.+?)(?<=\S)\1/g, '$2')
    .replace(/(?<![\w*])([*_])(?=[^\s*_])([^*_\n]+?)(?<=\S)\1(?![\w*])/g, '$2')
    .replace(/\s+/g, ' ')
    .trim()
}
