import { parseJsonRecord } from '@marnu/maker-shared/records'
import { readLines } from '../../foundation/readLines'
import type { PiEntry } from './protocol'

interface Stretch {
  from: number
  to: number
}

/**
 * Where the entries lie that lead from the beginning to this one, without the branches beside them. An answer can be
 * named by its time.
 */
export async function findBranch(file: string, lastEntryId: string): Promise<readonly Stretch[]> {
  const entries = new Map<unknown, Stretch & { readonly parentId: unknown }>()
  let answer: unknown
  for await (const { bytes, from, to } of readLines(file)) {
    if (!from) continue // It only says what record this is.
    const { id, parentId } = readPlace(bytes)
    entries.set(id, { from, to, parentId })
    if (answer === undefined && isAnswerOf(bytes, lastEntryId)) answer = id
  }
  const branch: Stretch[] = []
  let at: unknown = entries.has(lastEntryId) ? lastEntryId : answer
  for (let entry = entries.get(at); entry; entry = entries.get(at)) {
    entries.delete(at)
    const next = branch.at(-1)
    if (next?.from === entry.to) next.from = entry.from
    else branch.push({ from: entry.from, to: entry.to })
    at = entry.parentId
  }
  if (!branch.length) throw new Error(`the conversation has no entry ${lastEntryId}`)
  return branch.reverse()
}

/** pi writes these first. What follows can be a picture of megabytes. */
const HEAD = /^\{"type":"\w+","id":"([^"\\]+)","parentId":(?:"([^"\\]+)"|null),/
const MAX_HEAD_BYTES = 300

function readPlace(bytes: Buffer): Pick<PiEntry, 'id' | 'parentId'> {
  const head = HEAD.exec(bytes.toString('latin1', 0, MAX_HEAD_BYTES))
  return head?.[1] ? { id: head[1], parentId: head[2] ?? null } : (parseJsonRecord(bytes.toString('utf8')) ?? {})
}

function isAnswerOf(bytes: Buffer, time: string): boolean {
  if (!bytes.includes(`"timestamp":${time}`)) return false
  const { message } = (parseJsonRecord(bytes.toString('utf8')) ?? {}) as PiEntry
  return message?.role === 'assistant' && String(message.timestamp) === time
}
