const LINE_BREAK = /[\r\n\u2028\u2029]/
const ROLE_LABEL_RE =
  /^(?:user|assistant|agent|system|human|ai|用户|用戶|使用者|助手|助理|ユーザー|アシスタント|사용자|어시스턴트)\s*[:：]/i
const META_PREFIX_RE =
  /^(?:(?:here(?:'s| is)|sure|certainly|okay|of course)\b.*|(?:session |conversation |chat )?title\s*[:：].*|(?:标题|標題|タイトル|제목)\s*[:：].*|(?:i can't|i cannot|i'm sorry|sorry,).*)/i
// Short text: of at most MAX_LINE letters.
const TRAILING_SENTENCE_PUNCT_RE = /[.!?。！？…]+$/u
/** No title is as long, whatever stands around it. */
const MAX_LINE = 2000
/** What a model says that repeats its task in place of doing it. */
const INSTRUCTION_ECHO_RES = [
  /^(?:a |the )?(?:concise |short )?(?:session |conversation )?title(?: for (?:the|this) conversation(?: below)?)?$/i,
  /^(?:generate|write|output) (?:a|the|only)\b.*\btitle\b/i,
  /^(?:recent conversation|conversation opening)$/i,
  /^(?:untitled|new (?:session|conversation|chat))$/i,
  /<\/?(?:conversation_opening|recent_conversation)>/,
]
const QUOTES = [
  ['"', '"'],
  ["'", "'"],
  ['`', '`'],
  ['“', '”'],
  ['‘', '’'],
  ['「', '」'],
  ['『', '』'],
  ['《', '》'],
] as const

/** The title in what a model has said; nothing when it said something else. */
export function validateTitleOutput(output: unknown, maxCodePoints: number): string | undefined {
  if (typeof output !== 'string' || !Number.isFinite(maxCodePoints) || maxCodePoints <= 0) return undefined
  const line = output.trim()
  if (!line || line.length > MAX_LINE || LINE_BREAK.test(line)) return undefined
  const title = withoutQuotes(line)
    .replace(/[\t\f\v ]+/g, ' ')
    .trim()
  if (!title || title.includes('```') || /^#{1,6} /.test(title)) return undefined
  if (ROLE_LABEL_RE.test(title) || META_PREFIX_RE.test(title)) return undefined
  const words = withoutQuotes(title.replace(TRAILING_SENTENCE_PUNCT_RE, ''))
  if (INSTRUCTION_ECHO_RES.some((echo) => echo.test(words))) return undefined
  return [...title].length > maxCodePoints ? undefined : title
}

export function withoutQuotes(text: string): string {
  const pair = QUOTES.find(([open, close]) => text.length > 1 && text.startsWith(open) && text.endsWith(close))
  return pair ? withoutQuotes(text.slice(1, -1).trim()) : text
}
