import { redactSensitiveText } from '@marnu/maker-shared/redactSensitiveText'
import type { Locale } from '@marnu/maker-shared/texts'
import { MAX_LABEL_CHARS, PROMPT_DIFF_CHARS, PROMPT_USER_TEXT_CHARS } from './limits'
import type { TreeDiff } from './worktreeTree'

/** For a change that no model has described. */
export const PLAIN_LABEL = '本轮改动'

const LANGUAGES: Readonly<Record<Locale, string>> = {
  en: '英文',
  'zh-CN': '中文',
  'zh-TW': '繁体中文',
  ja: '日文',
  ko: '韩文',
}

/** Asks the utility model what a turn did. */
export function buildAfterEditPrompt({
  diff,
  userPrompt = '',
  locale = 'zh-CN',
}: {
  readonly diff: TreeDiff
  readonly userPrompt?: string | undefined
  readonly locale?: Locale | undefined
}): string {
  const request = redactSensitiveText(userPrompt).trim()
  const changes = redactSensitiveText(diff.diffText)
  const isCut = changes.length > PROMPT_DIFF_CHARS
  return [
    `用一句简短的${LANGUAGES[locale]}描述这次改动做了什么。`,
    '要求：以动词开头，不超过 20 个字，不要引号，不要句号，直接输出这句话，不要解释。',
    ...(request ? ['', '[本轮用户请求, 仅供参考]:', request.slice(0, PROMPT_USER_TEXT_CHARS)] : []),
    '',
    '[改动文件]:',
    diff.diffStat.trim(),
    '',
    '[改动内容]:',
    isCut ? `${changes.slice(0, PROMPT_DIFF_CHARS)}\n...[truncated]` : changes,
  ].join('\n')
}

const WRAPPING = /^["'`“”‘’「」『』《》【】*]|["'`“”‘’「」『』《》【】*]$/gu

/** The sentence alone, whatever the model has put around it; empty when there is none. */
export function sanitizeLabel(answer: string): string {
  const line = answer.split(/\r?\n/).find((one) => one.trim()) ?? ''
  // What surrounds the sentence is short. Some models answer with a whole page in one line.
  let label = line.trim().slice(0, 4 * MAX_LABEL_CHARS)
  for (let earlier: string | undefined; earlier !== label; ) {
    earlier = label
    label = label
      .trim()
      .replace(WRAPPING, '')
      .replace(/[。.!！?？、，,；;]+$/u, '')
  }
  const cut = Array.from(label).slice(0, MAX_LABEL_CHARS).join('')
  return /[\p{L}\p{N}]/u.test(cut) ? cut : ''
}
