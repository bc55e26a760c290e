/** Where a session came from: the values of a session's `source`. */
export const SESSION_SOURCES = [
  'desktop',
  'feishu',
  'slack',
  'telegram',
  'x',
  'discord',
  'wechat',
  'dingtalk',
  'wecom',
  'scheduler',
  'learn',
  'review',
  'shared',
  'plugin',
  'bot',
  'marnu-make',
  'marnu-make-merge',
] as const

export type SessionSource = (typeof SESSION_SOURCES)[number]
