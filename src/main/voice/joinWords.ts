import { isWrittenClose } from '@marnu/maker-shared/voice/closeWriting'

/** Texts that were said one after the other. */
export function joinWords(texts: readonly string[]): string {
  return texts.reduce((joined, next) => continueText(joined, tidy(next)), '')
}

/** Both as they are, with a blank between them where their writing has one. */
export function continueText(before: string, text: string): string {
  if (!before || !text) return before || text
  const isClose = isWrittenClose(before.at(-1) ?? '') || isWrittenClose(text.charAt(0)) || /^[\s,.;:!?]/.test(text)
  return before + (isClose ? '' : ' ') + text
}

/** What a service says goes into a message as one line, without signs that steer something. */
const tidy = (text: string): string => text.replace(/[\p{Cc}\s]+/gu, ' ').trim()
