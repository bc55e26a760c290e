import { createHash } from 'node:crypto'
import { isRecord, parseJsonRecord } from '@marnu/maker-shared/records'
import { readTail } from './recovery'

// Codex tells a thread its instructions when it begins, and never again. A conversation that goes on with others, such as
// one that has become the lead of a team, has to be told them.

const PREFIX = '<!-- marnu-instructions:'
const TAIL_BYTES = 1024 * 1024

/** With a mark by which they are found again in the record of the thread. */
export const markInstructions = (instructions: string): string =>
  `${PREFIX}${createHash('sha256').update(instructions).digest('hex')} -->\n${instructions}`

/** False also when nobody can tell: to hear them twice does no harm. */
export async function isToldInstructions(record: string, marked: string): Promise<boolean> {
  const [mark = ''] = marked.split('\n', 1)
  const lines = (await readTail(record, TAIL_BYTES)).split('\n')
  for (const line of lines.reverse()) {
    const isTold = line.includes(mark)
    if (!isTold && !line.includes(PREFIX) && !line.includes('"compacted"')) continue
    const { type, payload } = parseJsonRecord(line) ?? {}
    // What was summed up is gone, but for what stands there.
    if (type === 'compacted') return isTold
    if (type === 'response_item' && isRecord(payload) && payload.role === 'developer') return isTold
  }
  return false
}

export function toldInstructions(marked: string) {
  const [mark = '', ...instructions] = marked.split('\n')
  const about =
    'Current teammate runtime instructions replace earlier host-provided teammate operating instructions and capability snapshots. Conversation history remains intact.'
  const text = `${mark}\n${about}\n\n${instructions.join('\n')}`
  return { type: 'message', role: 'developer', content: [{ type: 'input_text', text }] }
}
