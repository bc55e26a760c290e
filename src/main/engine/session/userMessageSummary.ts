/*
 * Reduces a user's message to sizes, counts and a short preview. String content is measured
 * directly. Block content is counted by type, and its text blocks alone supply the summed length
 * and, from the first of them, the preview.
 */
import type { AgentContentBlock, AgentUserMessage } from '../types'

const PREVIEW_LENGTH = 80

export type UserMessageSummary =
  | { readonly contentType: 'string'; readonly textLen: number; readonly textPreview: string }
  | {
      readonly contentType: 'array'
      readonly blockCount: number
      readonly textLen: number
      readonly imageCount: number
      readonly fileCount: number
      readonly mentionCount: number
      readonly textPreview?: string
    }

/** What a log may know of a user's message. Its preview is the user's own text: redact the message first, or drop it. */
export function summarizeUserMessage({ content }: AgentUserMessage): UserMessageSummary {
  if (typeof content === 'string') {
    return { contentType: 'string', textLen: content.length, textPreview: preview(content) }
  }
  const count = (type: AgentContentBlock['type']) => content.filter((block) => block.type === type).length
  const texts = content.flatMap((block) => (block.type === 'text' ? [block.text] : []))
  // Without a text block this is undefined and the preview key is left out; an empty first text
  // still yields an empty preview.
  const [first] = texts
  return {
    contentType: 'array',
    blockCount: content.length,
    textLen: texts.reduce((sum, text) => sum + text.length, 0),
    imageCount: count('image'),
    fileCount: count('file'),
    mentionCount: count('mention'),
    ...(first !== undefined && { textPreview: preview(first) }),
  }
}

function preview(text: string): string {
  // 80 characters pass unchanged; 81 become the first 80 and an ellipsis.
  return text.length > PREVIEW_LENGTH ? `${text.slice(0, PREVIEW_LENGTH)}…` : text
}
