/*
 * Sorts a plug-in into a category by looking for known words in its id and name.
 */
import type { GhostManifest } from '@marnu/maker-shared/ghosts/manifest'

/** Words by which a plug-in tells what it is about, the first match counts. */
const WORDS = {
  diagram: ['mermaid', 'diagram', 'flow', 'chart', 'draw', '绘图', '流程', '图表'],
  media: ['nubel', 'art', 'image', 'video', 'media', 'photo', '图片', '图像', '视频'],
  search: ['search', 'browser', 'web', '网页', '搜索'],
  communication: ['feishu', 'lark', 'slack', 'chat', 'message', 'mail', '飞书', '消息'],
  code: ['github', 'gitlab', 'git', 'code', 'dev', '代码'],
  calendar: ['calendar', 'schedule', '日历', '日程'],
} as const

export type PluginCategory = keyof typeof WORDS | 'generic'

/**
 * Words match anywhere in the lowercased text, and the order of WORDS decides between several
 * matches: github-chat becomes communication, which stands before code. Without a match it is
 * generic.
 */
export function pluginCategory({ id, name }: Pick<GhostManifest, 'id' | 'name'>): PluginCategory {
  const text = `${id} ${name}`.toLowerCase()
  const found = Object.entries(WORDS).find(([, words]) => words.some((word) => text.includes(word)))
  return (found?.[0] as PluginCategory | undefined) ?? 'generic'
}
