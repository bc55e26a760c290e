import { projectAgentFacingText } from './references/agentReferences'
import type { PersistedUserContent } from './userContent'
import { QUOTE_MARK } from './userTextParts'

// What an agent reads though the user did not type it. Claude Code sends the file behind an at-sign to its model and runs
// the command that a message begins with, and asks about neither. A sign without looks and width parts them from what
// follows or stands before. At-signs within addresses do nothing.

const JOINER = '\u2060'
/** In place of the signs while the places of others still count. No text has them. */
const AT = '\ufdd0'
const SLASH = '\ufdd1'
const LEADING_AT = new RegExp(`(?<!\\w)@(?!${JOINER})`, 'g')

const mark = (text: string) => text.replace(LEADING_AT, AT).replace(/^(\s*)\//, `$1${SLASH}`)
const part = (text: string) => text.replaceAll(AT, `@${JOINER}`).replaceAll(SLASH, `${JOINER}/`)

export const inertText = (text: string): string => part(mark(text))

/** As it was before. */
export const withoutJoiners = (text: string): string => text.replaceAll(JOINER, '')

/** The user's message as the agent reads it. Only what was typed into it can name a file or a command. */
export function typedAgentText({ quotesEncoded = false, pastedTextRanges = [], ...content }: PersistedUserContent) {
  let { text } = content
  for (const { start, end } of pastedTextRanges) {
    const pasted = text.slice(start, end)
    text = text.slice(0, start) + (start ? pasted.replace(LEADING_AT, AT) : mark(pasted)) + text.slice(end)
  }
  if (quotesEncoded) {
    const lines = text.split('\n')
    text = lines.map((line) => (line.startsWith(QUOTE_MARK) ? mark(line) : line)).join('\n')
  }
  return part(projectAgentFacingText({ ...content, text, quotesEncoded }))
}
