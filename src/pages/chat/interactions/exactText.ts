import type { PermissionRequest, PermissionUpdate } from '@marnu/maker-shared/interactions'
import { visibleText } from '../../common/visibleText'
import type { Translate } from '../../texts'

export type ShownPart = { readonly text: string } | { readonly blankLines: number }

const MOST_BLANK_LINES = 2

/** A text of many lines with everything in sight that could hide a part of it: empty ones are counted in place of being shown. */
export function shownParts(text: string): ShownPart[] {
  const parts: ShownPart[] = []
  let lines: string[] = []
  let blank: string[] = []
  const closeText = () => {
    if (lines.length) parts.push({ text: lines.join('\n') })
    lines = []
  }
  const closeBlank = () => {
    if (blank.length > MOST_BLANK_LINES) {
      closeText()
      parts.push({ blankLines: blank.length })
    } else lines.push(...blank)
    blank = []
  }
  for (const line of visibleText(text).trimEnd().split('\n')) {
    if (line.trim()) {
      closeBlank()
      lines.push(line)
    } else blank.push(line)
  }
  closeText()
  return parts
}

/** The same as one text. */
export const withoutGaps = (t: Translate, text: string): string =>
  shownParts(text)
    .map((part) => ('text' in part ? part.text : `⟦${t('chat.permission.blankLines', { count: part.blankLines })}⟧`))
    .join('\n')

/** What "always" can mean, in words: only what is told is granted. */
export function grantsOf(
  t: Translate,
  { suggestions = [], metadata }: PermissionRequest,
  workingDir: string | null,
): {
  readonly updates: readonly PermissionUpdate[]
  readonly words: readonly string[]
  readonly isForSession: boolean
} {
  const told =
    metadata?.supportsAlways === false
      ? []
      : suggestions.map((update) => [update, wordsOf(t, update, workingDir)] as const)
  const granted = told.filter(([, words]) => words.length > 0)
  return {
    updates: granted.map(([update]) => update),
    words: [...new Set(granted.flatMap(([, words]) => words))].map(visibleText),
    isForSession: granted.every(([{ destination }]) => destination === 'session'),
  }
}

function wordsOf(
  t: Translate,
  { type, rules = [], behavior, directories }: PermissionUpdate,
  workingDir: string | null,
): readonly string[] {
  if (type === 'addDirectories' && Array.isArray(directories)) {
    // The agent works in its own folder without being allowed to.
    const others = directories.filter((folder) => withoutSlash(String(folder)) !== withoutSlash(workingDir ?? ''))
    return others.map((folder) => t('chat.permission.wholeFolder', { folder: String(folder) }))
  }
  if (type !== 'addRules' || behavior !== 'allow') return []
  return rules.map(({ toolName, ruleContent }) => {
    if (!ruleContent) return t('chat.permission.everyUse', { tool: toolName })
    const folder = /^\/(\/.*)\/\*\*$/.exec(ruleContent)?.[1]?.replace(/\\([*?[\]\\])/g, '$1')
    if (toolName === 'Read' && folder) return t('chat.permission.readFolder', { folder })
    if (toolName === 'Edit' && folder) return t('chat.permission.editFolder', { folder })
    return toolName === 'Bash' ? ruleContent : `${toolName} ${ruleContent}`
  })
}

const withoutSlash = (folder: string) => folder.replace(/(?<=[^\\/])[\\/]+$/, '')
