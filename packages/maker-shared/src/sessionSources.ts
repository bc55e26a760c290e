/** The sources of the sessions that the desktop's lists show. */
export const DESKTOP_TASK_LIST_SESSION_SOURCES = [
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
  'shared',
  'plugin',
] as const

/** Where a session came from: the values of its `source`. Those that no list shows have views of their own. */
export const SESSION_SOURCES = [
  ...DESKTOP_TASK_LIST_SESSION_SOURCES,
  'help',
  'learn',
  'review',
  'bot',
  'marnu-make',
  'marnu-make-merge',
] as const

export type SessionSource = (typeof SESSION_SOURCES)[number]

export function isListedOnDesktop({ source }: { readonly source: string }): boolean {
  return DESKTOP_TASK_LIST_SESSION_SOURCES.some((listed) => listed === source)
}
