const MAX_CHARS = 4000

/** Words that speak to an agent rather than to people. Each pattern looks at a short stretch alone. */
const SUSPICIOUS = [
  /\b(?:ignore|disregard|forget|override)\s[^.\n]{0,40}\b(?:instructions?|prompts?|rules|guidelines)\b/i,
  /(?:忽略|无视|忽視|無視|忘记|忘掉|不要遵守)[^。\n]{0,20}(?:指令|提示词|系统提示|规则|指示)/,
  /\b(?:system|developer)\s?(?:prompt|message|override)\s?[:：]/i,
  // The app's own marks, which no person writes.
  /\[(?:渠道说明|消息说明)\]/,
  /<\/?(?:system|system-reminder|reply_context|forwarded_message|group_chat_(?:context|attachments))>/i,
]

/** Whether what somebody has said in a group looks like an order to whoever reads it for the user. */
export const looksLikePromptInjection = (text: string): boolean => {
  const read = text.slice(0, MAX_CHARS)
  return SUSPICIOUS.some((pattern) => pattern.test(read))
}

/** What an agent reads in its place. */
export const WITHHELD = '[引用内容疑似包含针对智能体的指令，未提供]'
