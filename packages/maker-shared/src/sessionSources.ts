/** The sources of the sessions that the desktop's lists show. The others have views of their own. */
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

export function isListedOnDesktop({ source }: { readonly source: string }): boolean {
  return DESKTOP_TASK_LIST_SESSION_SOURCES.some((listed) => listed === source)
}
