import { randomInt } from 'node:crypto'
import type { ImSecrets } from './types'

const OWNER_KEY = 'owner'
const CODE_KEY = 'owner-code'
/** Without letters and digits that look alike. */
const LETTERS = 'ABCDEFGHJKLMNPQRSTUVWXYZ23456789'
const CODE_LENGTH = 10
/** So many wrong codes in all, then a new one has to be asked for at the desk. */
const MAX_WRONG = 20

/**
 * Who commands agents through a bot. Anybody can find a bot and write to it, so whoever sends the code that only the
 * settings show, in a private chat, becomes its owner.
 */
export function createOwner(secrets: ImSecrets) {
  let wrong = 0
  const read = (key: string) => {
    const reading = secrets.read(key)
    return reading.kind === 'value' && reading.value ? reading.value : undefined
  }
  const newCode = () => Array.from({ length: CODE_LENGTH }, () => LETTERS[randomInt(LETTERS.length)]).join('')
  const set = (userId: string) => secrets.write(OWNER_KEY, userId) && secrets.remove(CODE_KEY)
  return {
    id: () => read(OWNER_KEY),
    /** What the settings show while there is no owner. */
    code: () => (read(OWNER_KEY) ? undefined : read(CODE_KEY)),
    isOwner: (userId: string) => userId !== '' && read(OWNER_KEY) === userId,
    /** The bot waits for its owner. False when that can't be stored. */
    await(): boolean {
      wrong = 0
      return secrets.remove(OWNER_KEY) && secrets.write(CODE_KEY, newCode())
    },
    /** The platform itself has named the person who made the bot. */
    set,
    /** For a private message of somebody while there is no owner: true when it holds the code, and he is the owner now. */
    claim(userId: string, text: string): boolean {
      const code = read(CODE_KEY)
      if (read(OWNER_KEY) || !code || !userId || wrong >= MAX_WRONG) return false
      const words = text
        .toUpperCase()
        .slice(0, 200)
        .split(/[^A-Z0-9]+/)
      if (!words.includes(code)) {
        if (words.some((word) => word.length === CODE_LENGTH)) wrong++
        return false
      }
      return set(userId)
    },
    forget(): boolean {
      return secrets.remove(OWNER_KEY) && secrets.remove(CODE_KEY)
    },
  }
}

export type Owner = ReturnType<typeof createOwner>
