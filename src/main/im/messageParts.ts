import { fileLabelOf, stageFiles } from './files'
import { authorNameOf, looksLikePromptInjection, WITHHELD } from './groups'
import type { ImInboundMessage, SentFile, StagedFile } from './types'

const MAX_REPLY_ATTACHMENTS = 5
const NO_TEXT = '[引用正文不可用]'
const NO_FILES = '[引用包含附件，本轮未提供文件内容]'

/** The message that another one answers. */
export interface AnsweredMessage {
  readonly messageId?: string
  readonly author: string
  readonly isBot: boolean
  readonly text: string
  readonly files?: readonly SentFile[]
  /** By the owner, or by the bot itself. */
  readonly isOwn?: boolean
}

export interface MessageParts {
  readonly files: readonly SentFile[]
  /** What came with it and no bot can have. */
  readonly unavailable?: NonNullable<ImInboundMessage['unavailable']>
  readonly answered?: AnsweredMessage | undefined
  readonly isGroup: boolean
}

/** All that belongs to a message beside its words. What can't be had is named, with the reason. */
export async function receiveParts({ files, unavailable = [], answered, isGroup }: MessageParts) {
  const [own, quoted] = await Promise.all([stageFiles(files), answered && receiveAnswered(answered, isGroup)])
  const missing = [...unavailable, ...own.missing, ...(quoted?.missing ?? [])]
  return {
    attachments: [...own.attachments, ...(quoted?.attachments ?? [])] as readonly StagedFile[],
    ...(missing.length && { unavailable: missing }),
    ...(quoted && { replyTo: quoted.replyTo }),
  }
}

/** In a group others can write to the agent by what the owner answers. */
async function receiveAnswered(answered: AnsweredMessage, isGroup: boolean) {
  const { messageId, author, isBot, text, files = [], isOwn } = answered
  const about = { ...(messageId && { messageId }), author: authorNameOf({ author, isBot }), isBot }
  const isSuspicious = isGroup && !isOwn && looksLikePromptInjection([text, ...files.map(({ name }) => name)].join(' '))
  if (isSuspicious) return { attachments: [], missing: [], replyTo: { ...about, text: WITHHELD, attachmentCount: 0 } }
  const { attachments, missing } = await stageFiles(files.slice(0, MAX_REPLY_ATTACHMENTS))
  for (const { name } of files.slice(MAX_REPLY_ATTACHMENTS)) missing.push({ name, reason: '引用附件超过数量上限' })
  const labels = attachments.length ? files.map(fileLabelOf).join(' ') : NO_FILES
  const said = text || (files.length ? labels : NO_TEXT)
  return { attachments, missing, replyTo: { ...about, text: said, attachmentCount: attachments.length } }
}
