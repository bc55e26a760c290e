/** Telegram takes only some emojis. Those of one line say the same, so that a chat with many messages reads less like a form. */
const POOLS: Readonly<Record<string, readonly string[]>> = {
  '👨‍💻': ['👨‍💻', '✍', '🤓', '⚡', '🫡'],
  '👍': ['👍', '👌', '🔥', '🎉', '💯', '🏆'],
  '👎': ['👎', '💔', '😢', '🙈'],
}

/** The end of a turn shows from afar. */
export const isEnd = (emoji: string): boolean => emoji === '👍' || emoji === '👎'

export function pickReaction(emoji: string, random: () => number = Math.random): string {
  const pool = POOLS[emoji] ?? []
  return pool[Math.floor(random() * pool.length)] ?? emoji
}
