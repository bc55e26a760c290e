import { isUserSpeaking, readAuthority } from '../authority'
import { isRecord, type JsonRecord } from '../records'
import { oneLine } from './agentReferences'

// From where a message came that the user did not type in its own session.

export interface MessageSourceDevice {
  readonly deviceId: string
  readonly platform: 'mobile' | 'desktop'
  readonly name?: string
}

export type MessageSourceSender =
  | { readonly kind: 'plugin'; readonly pluginId: string; readonly name?: string }
  | {
      readonly kind: 'session'
      readonly group?: { readonly groupId: string; readonly name?: string }
      readonly sessionId?: string
      readonly title?: string
      readonly botId?: string
      readonly botName?: string
    }
  | { readonly kind: 'shared-member'; readonly memberId: string; readonly name?: string }
  | { readonly kind: 'relay'; readonly service: string; readonly name?: string }

export function messageSourceSenderFromMeta(meta: unknown): MessageSourceSender | undefined {
  if (!isRecord(meta)) return undefined
  const { sourcePlugin, origin, sharedTaskAuthor } = meta
  if (isRecord(sourcePlugin) && isText(sourcePlugin.pluginId)) {
    return { kind: 'plugin', pluginId: sourcePlugin.pluginId, ...texts({ name: sourcePlugin.name }) }
  }
  if (isRecord(origin) && origin.kind === 'session') {
    const { senderSessionId: sessionId, senderSessionTitle: title, senderBotId: botId, senderBotName } = origin
    const group = readMessageSourceGroup(meta)
    return {
      kind: 'session',
      ...(group && { group }),
      ...texts({ sessionId, title, botId, botName: isText(botId) ? senderBotName : undefined }),
    }
  }
  if (isRecord(origin) && origin.kind === 'hook' && isText(origin.source)) {
    return { kind: 'relay', service: origin.source, ...texts({ name: origin.label }) }
  }
  if (isRecord(sharedTaskAuthor) && isText(sharedTaskAuthor.memberId)) {
    const { memberId, displayName: name } = sharedTaskAuthor
    return { kind: 'shared-member', memberId, ...texts({ name }) }
  }
  return undefined
}

/** Whether the user wrote it, and not the app or somebody else in the user's place. For a message's metadata or an input. */
export const isUsersOwn = (about: unknown): boolean => isUserSpeaking(readAuthority(about))

/** The schedule whose run has asked this. */
export function scheduleFromMeta(meta: unknown): { readonly scheduleId: string; readonly name?: string } | undefined {
  const origin = isRecord(meta) && isRecord(meta.origin) ? meta.origin : {}
  const { kind, scheduleId, label: name } = origin
  return kind === 'scheduler' && isText(scheduleId) ? { scheduleId, ...texts({ name }) } : undefined
}

function readMessageSourceGroup({ sourceGroup }: JsonRecord) {
  if (!isRecord(sourceGroup) || !isText(sourceGroup.groupId)) return undefined
  return { groupId: sourceGroup.groupId, ...texts({ name: sourceGroup.name }) }
}

const UNKNOWN_SENDER = 'The user did not write this message, and it is not known who did.'

/**
 * For agents: who said what stands in the user's place. Nothing for the user's own words, and for those of the app, which
 * repeats the user's or says itself what it is.
 */
export function describeOtherSpeaker(about: unknown): string | undefined {
  const authority = readAuthority(about)
  if (isUserSpeaking(authority) || authority.speaker === 'app') return undefined
  const sender = messageSourceSenderFromMeta(about)
  return sender ? describeMessageSourceSender(sender) : UNKNOWN_SENDER
}

/** The line that tells the agent who sent a message. */
export function describeMessageSourceSender(sender: MessageSourceSender): string {
  if (sender.kind === 'plugin') return `由插件${formatSourceRef(sender.name, 'plugin_id', sender.pluginId)} 发送`
  if (sender.kind === 'shared-member') {
    return `由共享任务成员${formatSourceRef(sender.name, 'member_id', sender.memberId)} 发送`
  }
  if (sender.kind === 'relay') return `由聊天中继用户${formatSourceRef(sender.name, 'service', sender.service)} 发送`
  const { group, sessionId, title, botId, botName } = sender
  if (!botId) {
    const task = formatSourceRef(title, 'session_id', sessionId)
    return task ? `由任务${task} 发送` : '由其他任务发送'
  }
  const from = group ? ` 从群聊${formatSourceRef(group.name, 'group_id', group.groupId)}` : ''
  const id = sanitizeSourceId(sessionId)
  return `由伙伴${formatSourceRef(botName, 'bot_id', botId)}${from}${id && ` 通过任务 (session_id: ${id})`} 发送`
}

/** As in: “Ann” (bot_id: 42), with a blank before it. */
export function formatSourceRef(name: string | undefined, idLabel: string, id: string | undefined): string {
  const [shownName, shownId] = [sanitizeSourceName(name), sanitizeSourceId(id)]
  return `${shownName && ` “${shownName}”`}${shownId && ` (${idLabel}: ${shownId})`}`
}

const MAX_NAME_CHARS = 120

/** Names are chosen by others: they must not look like more than a name. */
export const sanitizeSourceName = (name: unknown): string =>
  typeof name === 'string' ? oneLine(name.replace(/[\p{C}“”]/gu, ' ')).slice(0, MAX_NAME_CHARS) : ''

const sanitizeSourceId = (id: unknown): string => oneLine(id).replace(/[^\w.:@-]/g, '')

const isText = (value: unknown): value is string => typeof value === 'string' && value !== ''

/** The fields that are texts. */
function texts<K extends string>(fields: Readonly<Record<K, unknown>>): Partial<Record<K, string>> {
  return Object.fromEntries(Object.entries(fields).filter(([, value]) => isText(value))) as Partial<Record<K, string>>
}
