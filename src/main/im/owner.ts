import { randomInt } from 'node:crypto'
import { parseJsonRecord, textOf } from '@marnu/maker-shared/records'
import { sanitizeSourceName } from '@marnu/maker-shared/references/messageSource'
import type { ImSecrets } from './types'

const OWNER_KEY = 'owner'
const CODE_KEY = 'owner-code'
/** With the id of whom it names: the bot can have another owner since. */
const NAME_KEY = 'owner-name'
/** Without letters and digits that look alike. */
const LETTERS = 'ABCDEFGHJKLMNPQRSTUVWXYZ23456789'
const CODE_LENGTH = 10
/** Every code has a digit, which tells it from a word. */
const LIKE_A_CODE = new RegExp(`^(?=.*\\d)[${LETTERS}]{${CODE_LENGTH}}$`)
/** So many wrong codes of one person, then nobody listens to him until there is a new one. */
const MAX_WRONG_OF_ONE = 10
/** So many in all, then there is a new one. */
const MAX_WRONG = 100

/**
 * Who commands agents through a bot. Anybody can find a bot and write to it, so whoever sends the code that only the
 * settings show, in a private chat, becomes its owner.
 */
export function createOwner(secrets: ImSecrets, onNewCode: () => void) {
  /** How often each person was wrong. */
  const wrong = new Map<string, number>()
  let wrongInAll = 0
  const read = (key: string) => {
    const reading = secrets.read(key)
    return reading.kind === 'value' && reading.value ? reading.value : undefined
  }
  /** Nobody else gets the place of an owner whose name can't be read. */
  const openCode = () => (secrets.read(OWNER_KEY).kind === 'missing' ? read(CODE_KEY) : undefined)

  function renewCode(): boolean {
    wrong.clear()
    wrongInAll = 0
    let code = ''
    while (!LIKE_A_CODE.test(code)) {
      code = Array.from({ length: CODE_LENGTH }, () => LETTERS[randomInt(LETTERS.length)]).join('')
    }
    return secrets.write(CODE_KEY, code)
  }

  const wordsOf = (text: string) =>
    text
      .slice(0, 200)
      .toUpperCase()
      .split(/[^A-Z0-9]+/)

  function noteWrong(userId: string): void {
    wrong.set(userId, (wrong.get(userId) ?? 0) + 1)
    if (++wrongInAll >= MAX_WRONG && renewCode()) onNewCode()
  }

  function nameOfOwner(): string | undefined {
    const { id, name } = parseJsonRecord(read(NAME_KEY)) ?? {}
    return id === read(OWNER_KEY) ? textOf(name) : undefined
  }

  return {
    id: () => read(OWNER_KEY),
    /** As the platform calls him, once it has. */
    name: nameOfOwner,
    /** True when that is news. */
    noteName(given: string): boolean {
      const [id, name] = [read(OWNER_KEY), sanitizeSourceName(given)]
      return Boolean(id && name) && name !== nameOfOwner() && secrets.write(NAME_KEY, JSON.stringify({ id, name }))
    },
    /** What the settings show while there is no owner. */
    code: openCode,
    isOwner: (userId: string) => userId !== '' && read(OWNER_KEY) === userId,
    /** The bot waits for its owner. False when that can't be stored. */
    await: (): boolean => renewCode() && secrets.remove(OWNER_KEY),
    /** The platform itself has named the person who made the bot. */
    set: (userId: string): boolean => secrets.write(OWNER_KEY, userId),
    /** For a private message of somebody while there is no owner: true when it holds the code, and he is the owner now. */
    claim(userId: string, text: string): boolean {
      const code = openCode()
      if (!code || !userId || (wrong.get(userId) ?? 0) >= MAX_WRONG_OF_ONE) return false
      const words = wordsOf(text)
      if (words.includes(code)) return secrets.write(OWNER_KEY, userId)
      if (words.some((word) => LIKE_A_CODE.test(word))) noteWrong(userId)
      return false
    },
    /**
     * The code that has made him the owner, once more: platforms repeat messages. Or that of another computer with the same
     * bot. It orders nothing.
     */
    isCode(text: string): boolean {
      const code = read(CODE_KEY)
      return LIKE_A_CODE.test(text.trim()) || (code !== undefined && wordsOf(text).includes(code))
    },
    forget: (): boolean => [CODE_KEY, OWNER_KEY, NAME_KEY].every((key) => secrets.remove(key)),
  }
}

export type Owner = ReturnType<typeof createOwner>
