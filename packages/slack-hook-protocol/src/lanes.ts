/** The group in which a Telegram task was given. */
export interface HookGroupLane {
  readonly chatId: string
  /** Empty for a group without topics. */
  readonly threadId: string
  readonly principalId: string
}

/** Null for a key of any other conversation. */
export function groupLaneOf(externalKey: string): HookGroupLane | null {
  const parts = externalKey.split(':')
  const [service, kind, , chatId = '', topic = ''] = parts
  if (service !== 'telegram' || (kind !== 'group' && kind !== 'topic')) return null
  // A conversation that was begun anew has a number at the end.
  const place = parts.length - (/^g\d+$/.test(parts.at(-1) ?? '') ? 2 : 1)
  const principalId = parts[place] ?? ''
  const threadId = kind === 'topic' ? topic : ''
  const isWhole = chatId && principalId && (kind === 'group' || threadId) && place > (kind === 'group' ? 3 : 4)
  return isWhole ? { chatId, threadId, principalId } : null
}
