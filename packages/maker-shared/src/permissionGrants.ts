/*
 * Turns the permission updates suggested with a request into the sentences a user reads before
 * granting them for good. Each update is worded first, and one that yields no words is dropped
 * from the grant too, so the returned updates and words stay in step.
 */
import type { PermissionRequest, PermissionUpdate } from './interactions'
import type { TextKey } from './texts'
import { parseToolName } from './toolCalls/toolNames'
import { visibleText } from './visibleText'

type Translate = (key: TextKey, values?: Readonly<Record<string, string | number>>) => string

/** What "always" can mean, in words: only what is told is granted. */
export function grantsOf(
  t: Translate,
  { suggestions = [], metadata }: PermissionRequest,
  workingDir: string | null,
): {
  readonly updates: readonly PermissionUpdate[]
  readonly words: readonly string[]
  /**
   * Also true when nothing is granted, because every() holds for an empty list; look at updates
   * first.
   */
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
  // Other kinds of update get no words, which keeps them out of the grant.
  if (type !== 'addRules' || behavior !== 'allow') return []
  return rules.map(({ toolName, ruleContent }) => {
    if (!ruleContent) {
      const name = parseToolName(toolName)
      return t('chat.permission.everyUse', { tool: name.kind === 'mcp' ? `${name.server}: ${name.tool}` : toolName })
    }
    const folder = /^\/(\/.*)\/\*\*$/.exec(ruleContent)?.[1]?.replace(/\\([*?[\]\\])/g, '$1')
    if (toolName === 'Read' && folder) return t('chat.permission.readFolder', { folder })
    if (toolName === 'Edit' && folder) return t('chat.permission.editFolder', { folder })
    return toolName === 'Bash' ? ruleContent : `${toolName} ${ruleContent}`
  })
}

/**
 * The lookbehind needs a character that is no slash, so a bare / stays whole.
 */
const withoutSlash = (folder: string) => folder.replace(/(?<=[^\\/])[\\/]+$/, '')
