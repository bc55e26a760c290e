import { oneLine } from '@marnu/maker-shared/references/agentReferences'
import type { GroupMessage } from '../types'

const MAX_NAME_CHARS = 80

type Said = Pick<GroupMessage, 'author' | 'authorId' | 'isBot'>

/** No name looks like another author, or like the end of one. */
export const authorNameOf = ({ author, isBot }: Pick<Said, 'author' | 'isBot'>): string =>
  oneLine(author.replace(/[[\]()]/g, ' ')).slice(0, MAX_NAME_CHARS) || (isBot ? 'bot' : 'user')

/** Of a person, as far as it can't be taken for anything else. */
const idOf = ({ authorId = '', isBot }: Said) =>
  !isBot && /^[\w-]{1,128}$/.test(authorId.trim()) ? authorId.trim() : ''

/** Who has said each of these, as agents read it: with an id where somebody is heard first, and where two share a name. */
export function authorsOf(said: readonly Said[]): readonly string[] {
  const idsOfName = new Map<string, Set<string>>()
  for (const one of said) {
    const id = idOf(one)
    if (id) idsOfName.set(authorNameOf(one), (idsOfName.get(authorNameOf(one)) ?? new Set()).add(id))
  }
  const known = new Set<string>()
  return said.map((one) => {
    const [name, id] = [authorNameOf(one), idOf(one)]
    const isShown = id && id !== name && (!known.has(id) || (idsOfName.get(name)?.size ?? 0) > 1)
    known.add(id)
    return `${name}${isShown ? ` (user_id: ${id})` : ''}${one.isBot ? ' (bot)' : ''}`
  })
}
