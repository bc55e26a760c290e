import { redactSensitiveText } from '@marnu/maker-shared/redactSensitiveText'
import type { OwnerWork } from '../../foundation/ownerWork'
import {
  CONTEXT_RADIUS,
  MAX_CONVERSATION_CHARS,
  MAX_FOUND_SESSION_CHARS,
  MAX_FOUND_SESSIONS,
  MAX_KEYWORDS,
  MAX_MESSAGE_CHARS,
} from './limits'
import type { FoundSession, LearningOptions, Told } from './types'

export interface Evidence {
  readonly title: string
  readonly text: string
}

type Reader = Pick<LearningOptions, 'search' | 'tell'>

/** What was said and done in a session, but for the wishes to learn from it. */
export async function readConversation(
  { tell }: Pick<Reader, 'tell'>,
  owner: OwnerWork,
  sessionId: string,
): Promise<readonly Told[]> {
  const told = await tell(owner, sessionId)
  return told.filter(({ text, isFromUser }) => !isFromUser || !/^User: \/learn(?:\s|$)/i.test(text))
}

/** The session that the user is in, and others that are about the topic. Without credentials. */
export async function collectEvidence(
  reader: Reader,
  owner: OwnerWork,
  { sessionId, topic }: { readonly sessionId: string; readonly topic: string },
): Promise<readonly Evidence[]> {
  const own = formatConversationBlock(await readConversation(reader, owner, sessionId), MAX_CONVERSATION_CHARS)
  const keywords = extractKeywords(topic)
  const others: Evidence[] = []
  for (const found of await findSessions(reader, owner, keywords, sessionId)) {
    const told = await readConversation(reader, owner, found.sessionId)
    const text = formatConversationBlock(aboutKeywords(told, keywords), MAX_FOUND_SESSION_CHARS)
    if (text) others.push({ title: found.title, text })
  }
  return [...(own ? [{ title: 'The session that the user is in', text: own }] : []), ...others]
}

/** The sessions that hold most of the words. A word that many of them hold says little. */
async function findSessions(
  { search }: Reader,
  owner: OwnerWork,
  keywords: readonly string[],
  ownSessionId: string,
): Promise<readonly FoundSession[]> {
  const ranked = new Map<string, { readonly found: FoundSession; readonly score: number }>()
  for (const keyword of keywords) {
    const hits = (await search(owner, keyword)).filter(({ sessionId }) => sessionId !== ownSessionId)
    for (const found of hits) {
      const score = (ranked.get(found.sessionId)?.score ?? 0) + 1 / hits.length
      ranked.set(found.sessionId, { found, score })
    }
  }
  const best = [...ranked.values()].toSorted((a, b) => b.score - a.score)
  return best.slice(0, MAX_FOUND_SESSIONS).map(({ found }) => found)
}

const RUNS =
  /\p{Script=Han}{2,}|\p{Script=Hangul}{2,}|[\p{Script=Hiragana}\p{Script=Katakana}ー]{2,}|(?:(?!\p{Script=Han})[\p{L}\p{N}]){3,}/gu

/** The words of a text, each once. Where writing has no blanks, every two characters may be one. */
export function extractKeywords(text: string): readonly string[] {
  const kept = new Map<string, string>()
  const words = [...text.matchAll(RUNS)].flatMap(([run]) => (/^\p{Script=Han}{4}/u.test(run) ? pairsIn(run) : [run]))
  for (const word of words) if (!kept.has(word.toLowerCase())) kept.set(word.toLowerCase(), word)
  return [...kept.values()].slice(0, MAX_KEYWORDS)
}

function pairsIn(run: string): readonly string[] {
  const characters = [...run]
  return characters.slice(1).map((character, index) => `${characters[index]}${character}`)
}

/** What holds one of the words, and what stands around it. All, when only the title has it. */
function aboutKeywords(told: readonly Told[], keywords: readonly string[]): readonly Told[] {
  const words = keywords.map((keyword) => keyword.toLowerCase())
  const hits = told.map(({ text }) => words.some((word) => text.toLowerCase().includes(word)))
  const near = told.filter((_, at) =>
    hits.slice(Math.max(0, at - CONTEXT_RADIUS), at + CONTEXT_RADIUS + 1).some(Boolean),
  )
  return near.length ? near : told
}

/** The latest of it, as much as there is room for. */
export function formatConversationBlock(told: readonly Told[], room: number): string {
  const entries = told.map(({ text }) => {
    const clean = redactSensitiveText(text)
    return clean.length > MAX_MESSAGE_CHARS ? `${clean.slice(0, MAX_MESSAGE_CHARS)}\n[...truncated]` : clean
  })
  let first = entries.length
  for (let left = room; first > 0; first--) {
    left -= entries[first - 1]?.length ?? 0
    if (left < 0) break
  }
  const omitted = first > 0 ? `(${first} earlier message(s) omitted due to size budget.)\n` : ''
  const kept = entries.slice(first)
  return kept.length ? omitted + kept.join('\n\n') : ''
}
