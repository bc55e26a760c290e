/*
 * Does the two tasks of the reader as generators: scanning the homes of all agents for
 * conversations, and reading one conversation into rows. Nothing goes on until the consumer asks
 * for the next part. A scan ends by giving out a memory of the files it saw, which the next scan
 * takes back so as not to read unchanged files again.
 */
import fs from 'node:fs'
import { AGENT_KINDS, type AgentKind } from '@marnu/maker-shared/agentKinds'
import { listClaudeRecords, readClaudeLine, summarizeClaudeRecord } from './claudeRecords'
import {
  codexHomeOf,
  findSegments,
  listCodexRecords,
  readCodexLine,
  readProjectless,
  readThreadNames,
  summarizeCodexRecord,
} from './codexRecords'
import { findConversations } from './conversations'
import { listPiRecords, readPiLine, summarizePiRecord } from './piRecords'
import { type Line, readRecords } from './recordLines'
import type { ImportedRow, ReadRows, ReadTask, RecordFile, RecordSummary, ScannedPart, ScanTask } from './types'

// What is done in a thread of its own. Each part of the outcome is small enough to be taken over at once.

const CONVERSATIONS_AT_ONCE = 100
const ROWS_AT_ONCE = 40
/** Of texts and pictures together. */
const SIZE_AT_ONCE = 128 * 1024
/** The agents themselves shorten what a tool wrote to far less. */
const MAX_RESULT_CHARACTERS = 250_000
/** For the progress, where a record holds nothing to show for long. */
const BYTES_AT_ONCE = 8 * 1024 * 1024

interface Format {
  readonly list: (home: string) => readonly { readonly id: string; readonly file: string }[]
  readonly summarize: (file: string) => RecordSummary | null
}

const FORMATS: Readonly<Record<AgentKind, Format>> = {
  'claude-code': { list: listClaudeRecords, summarize: summarizeClaudeRecord },
  codex: { list: listCodexRecords, summarize: summarizeCodexRecord },
  pi: { list: listPiRecords, summarize: summarizePiRecord },
}

export function* scanRecords({ homes, memory }: ScanTask): Generator<ScannedPart> {
  const before = new Map(recall(memory).map((record) => [record.file, record]))
  // The current home comes last, so its names replace those of former homes for the same thread.
  const codexHomes = [...(homes.formerCodex ?? []), homes.codex]
  const names = new Map(codexHomes.flatMap((home) => [...readThreadNames(home)]))
  const projectless = new Set(codexHomes.flatMap((home) => [...readProjectless(home)]))
  const files = AGENT_KINDS.flatMap((agent) =>
    (agent === 'codex' ? codexHomes : [homes[agent]])
      .flatMap((home) => FORMATS[agent].list(home))
      .flatMap(({ id, file }) => readFile(agent, id, file, before.get(file)) ?? []),
  )
  const conversations = findConversations(files).map((conversation) => {
    const { agent, id, workingDir } = conversation
    const name = agent === 'codex' && names.get(id)
    const isDialogue = !workingDir || workingDir === homes.user || projectless.has(id)
    return { ...conversation, isDialogue, ...(name && { title: name }) }
  })
  for (let from = 0; from < conversations.length; from += CONVERSATIONS_AT_ONCE) {
    yield { conversations: conversations.slice(from, from + CONVERSATIONS_AT_ONCE) }
  }
  // The memory comes in a part of its own, even if nothing was found: 250 conversations make parts
  // of 100, 100 and 50, then this one.
  yield { conversations: [], memory: memorize(files) }
}

function memorize(files: readonly RecordFile[]): Uint8Array {
  const text = Buffer.from(JSON.stringify(files))
  // Shared memory can be passed between threads without copying its bytes.
  const memory = new Uint8Array(new SharedArrayBuffer(text.length))
  memory.set(text)
  return memory
}

const recall = (memory: Uint8Array | null): readonly RecordFile[] =>
  memory ? JSON.parse(Buffer.from(memory).toString('utf8')) : []

function readFile(agent: AgentKind, id: string, file: string, known: RecordFile | undefined): RecordFile | undefined {
  try {
    const { size, mtimeMs: modifiedAt } = fs.statSync(file)
    // Same size and time of change mean the earlier summary still holds. That includes null, so
    // files without a conversation aren't read again either.
    if (known?.size === size && known.modifiedAt === modifiedAt) return known
    return { agent, id, file, size, modifiedAt, summary: FORMATS[agent].summarize(file) }
  } catch {
    return undefined // It has gone meanwhile, or belongs to somebody else.
  }
}

export function* readConversation({ agent, file, withoutOwn }: ReadTask): Generator<ReadRows> {
  const parts: readonly { readonly file: string; readonly rowsOf: (line: Line) => readonly ImportedRow[] }[] =
    agent === 'codex'
      ? findSegments(codexHomeOf(file), file).map((segment) => ({
          file: segment.file,
          rowsOf: (line) => readCodexLine(line, segment),
        }))
      : [{ file, rowsOf: (line) => (agent === 'pi' ? readPiLine(line) : readClaudeLine(line, withoutOwn)) }]
  // Sizes are taken once, before reading. A record may grow meanwhile, hence the limit of 1 on the
  // progress; a total of 0 becomes 1 to keep the division valid.
  const sizes = parts.map((part) => fs.statSync(part.file).size)
  const total = sizes.reduce((sum, size) => sum + size, 0) || 1
  let before = 0
  // Carried on across all files, so times strictly rise: rows dated 5000, 5000 and 4000 leave as
  // 5000, 5001 and 5002. A row without a time, dated 0, lands just after the one before it.
  let latest = 0
  let handedOver = 0
  let rows: ImportedRow[] = []
  let size = 0
  for (const [index, part] of parts.entries()) {
    for (const line of readRecords(part.file)) {
      for (const row of part.rowsOf(line)) {
        // What was written within one moment keeps its order.
        latest = Math.max(latest + 1, row.createdAt)
        rows.push({ ...row, createdAt: latest, ...(row.role === 'tool_result' && { content: shorten(row.content) }) })
        size += (row.pictures ?? []).reduce((sum, { bytes }) => sum + bytes.length, row.content.length)
      }
      const place = before + line.end
      // Checked after a whole line, whose rows stay together, so a part may exceed both limits.
      const isFull = rows.length >= ROWS_AT_ONCE || size >= SIZE_AT_ONCE
      if (!isFull && place - handedOver < BYTES_AT_ONCE) continue
      yield { rows, progress: Math.min(1, place / total) }
      handedOver = place
      // A new array instead of emptying the old one, which the consumer may still hold.
      rows = []
      size = 0
    }
    before += sizes[index] ?? 0
  }
  // Given even without rows, so that the progress reaches 1 for an empty record too.
  yield { rows, progress: 1 }
}

const shorten = (text: string) =>
  text.length > MAX_RESULT_CHARACTERS ? `${text.slice(0, MAX_RESULT_CHARACTERS)}\n…` : text
