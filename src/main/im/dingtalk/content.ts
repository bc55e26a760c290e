/*
 * Turns the raw record of a DingTalk callback into typed data without asking the network for
 * anything. The envelope comes first: it settles who wrote, where and through which robot, and is
 * undefined when one of these is missing. It keeps the raw record, from which the content and the
 * quoted message are read later and separately. Rich text is walked recursively, with texts and
 * picture codes collected into two arrays that the caller owns. What can't be read ends up in a
 * list of unsupported items instead of throwing.
 */
import { isRecord, textOf } from '@marnu/maker-shared/records'
import type { AnsweredMessage } from '../messageParts'

export interface DingTalkEnvelope {
  readonly conversationId: string
  readonly isGroup: boolean
  readonly messageId: string
  readonly messageType: string
  readonly robotCode: string
  readonly senderId: string
  readonly senderName: string
  /** Of a group. */
  readonly chatName: string | undefined
  readonly sentAt: number
  /** In a group the robot is meant only where it is named. */
  readonly isCalled: boolean
  readonly webhook: { readonly url: string; readonly expiresAt: number } | undefined
  readonly raw: Readonly<Record<string, unknown>>
}

export interface DingTalkContent {
  readonly text: string
  readonly downloadCodes: readonly string[]
  readonly unsupported: readonly { readonly name: string; readonly reason: string }[]
}

/** Undefined for what is no message of a person to a robot. */
export function parseInboundEnvelope(raw: Readonly<Record<string, unknown>> | undefined): DingTalkEnvelope | undefined {
  const { conversationType } = raw ?? {}
  // The names stand in the same order as the variables they fill, so a change to one list needs
  // the same change in the other.
  const [conversationId, messageId, messageType, robotCode] = ['conversationId', 'msgId', 'msgtype', 'robotCode'].map(
    (name) => textOf(raw?.[name]),
  )
  // The staff id goes first, since answers to a single person are addressed with this id.
  const senderId = textOf(raw?.senderStaffId) || textOf(raw?.senderId)
  if (!raw || !conversationId || !messageId || !messageType || !robotCode || !senderId) return undefined
  if (conversationType !== '1' && conversationType !== '2') return undefined
  const url = textOf(raw.sessionWebhook)
  // Answers are posted to this address, so only one on exactly this origin is kept. Without it the
  // webhook is undefined and answers take the way through the robot.
  const isOwn = url !== undefined && URL.canParse(url) && new URL(url).origin === 'https://oapi.dingtalk.com'
  return {
    ...{ conversationId, messageId, messageType, robotCode, senderId, raw, isGroup: conversationType === '2' },
    ...{ senderName: textOf(raw.senderNick) || '钉钉用户', chatName: textOf(raw.conversationTitle) },
    ...{ sentAt: inMs(raw.createAt) || Date.now(), isCalled: raw.isInAtList !== false },
    webhook: isOwn ? { url, expiresAt: inMs(raw.sessionWebhookExpiredTime) } : undefined,
  }
}

/** Some give seconds. */
function inMs(given: unknown): number {
  // What is no number becomes 0, which lets sentAt fall back to the present and makes a webhook
  // count as expired. Anything below 1e12 is taken for seconds: 1700000000 becomes 1700000000000,
  // while 1700000000000 stays.
  const time = Number(given) || 0
  return time < 1e12 ? time * 1000 : time
}

/** The message that this one answers. */
export function readAnswered({ raw }: Pick<DingTalkEnvelope, 'raw'>): AnsweredMessage | undefined {
  const { repliedMsg } = isRecord(raw.text) ? raw.text : {}
  if (!isRecord(repliedMsg)) return undefined
  const text = (isRecord(repliedMsg.content) && textOf(repliedMsg.content.text)) || ''
  return { author: '引用消息', isBot: false, text }
}

export function parseInboundContent({
  messageType,
  raw,
}: Pick<DingTalkEnvelope, 'messageType' | 'raw'>): DingTalkContent {
  const content = isRecord(raw.content) ? raw.content : {}
  const nothing = { text: '', downloadCodes: [], unsupported: [] }
  const cannot = (name: string) => ({ ...nothing, unsupported: [{ name, reason: 'DingTalk gives it to no robot' }] })
  switch (messageType) {
    case 'text':
      return { ...nothing, text: (isRecord(raw.text) && textOf(raw.text.content)) || '' }
    case 'richText': {
      const [texts, downloadCodes]: [string[], string[]] = [[], []]
      // The list may stand in the record itself or inside its content; the walk finds it in either
      // place.
      visitRichText(raw.richText ?? content, texts, downloadCodes)
      return { ...nothing, text: texts.join(''), downloadCodes }
    }
    case 'picture': {
      const code = textOf(content.downloadCode) || textOf(raw.downloadCode)
      return { ...nothing, downloadCodes: code ? [code] : [] }
    }
    case 'audio': {
      // Speech counts only as the text that was recognised in it; without one it is listed as
      // unsupported.
      const heard = textOf(raw.recognition) || textOf(content.recognition)
      return heard ? { ...nothing, text: heard } : cannot('语音（没有可用的文字识别结果）')
    }
    case 'video':
      return cannot('视频')
    case 'file':
      return cannot('文件')
    default:
      // The type comes from outside and is shown to people, hence the cut to 40 characters.
      return cannot(`暂不支持的消息类型 ${messageType.slice(0, 40)}`)
  }
}

const MAX_DEPTH = 20

/**
 * Appends to the two arrays in the order of the walk. Arrays and records each use up a level, and
 * nodes deeper than 20 are left out silently.
 */
function visitRichText(node: unknown, texts: string[], codes: string[], depth = 0): void {
  if (depth > MAX_DEPTH) return
  if (typeof node === 'string') texts.push(node)
  else if (Array.isArray(node)) {
    for (const [index, part] of node.entries()) {
      visitRichText(part, texts, codes, depth + 1)
      // Records in a list become lines of their own: [{text: 'a'}, {text: 'b'}] gives 'a', a line
      // break and 'b'. Plain strings are joined without a break, and nothing follows the last
      // part.
      if (index < node.length - 1 && isRecord(part)) texts.push('\n')
    }
  } else if (isRecord(node)) {
    const code = textOf(node.downloadCode) || (node.type === 'picture' ? textOf(node.pictureUrl) : undefined)
    if (code) codes.push(code)
    for (const name of ['text', 'content', 'title']) if (typeof node[name] === 'string') texts.push(node[name])
    for (const name of ['richText', 'children', 'items']) visitRichText(node[name], texts, codes, depth + 1)
  }
}
