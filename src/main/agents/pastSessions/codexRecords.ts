/*
 * Finds the rollouts of Codex and turns them into summaries and rows to import. A conversation may
 * be spread over several files, so findSegments first follows the history_base of each header back
 * to older files and sets where each one stops; readCodexLine needs that segment to skip what was
 * taken back. partsOf then sends a record on by the type of its payload to the readers of
 * messages, reasoning, calls and outputs. The summary uses the same readMessage, so its title
 * passes the same filter as the rows.
 */
import fs from 'node:fs'
import path from 'node:path'
import { showCodexCitations } from '@marnu/maker-shared/codexCitations'
import { isRecord, type JsonRecord, parseJson, parseJsonRecord, textOf } from '@marnu/maker-shared/records'
import { COMMAND_TOOL } from '../codex/toolCalls'
import { listFolder } from './claudeRecords'
import { type Line, lastTime, readLastRecords, readRecords, readTime } from './recordLines'
import { blocksOf, readPicture, textsOf, titleOf, withoutOpenedFile } from './recordTexts'
import type { ImportedPicture, ImportedRow, RecordSummary } from './types'

// The rollouts of Codex. A thread begins with one file; taking turns back starts another, which holds only what follows
// and names the place in the older one from which it goes on. So do forks.

const MAX_HEAD_BYTES = 4 * 1024 * 1024
/**
 * A record may lie up to this many folders below sessions or archived_sessions.
 */
const MAX_DEPTH = 6
/**
 * Where a name holds two ids joined by an underscore, the first is captured: it is the thread's.
 */
const ROLLOUT = /^rollout-.*?([\da-f]{8}(?:-[\da-f]{4}){3}-[\da-f]{12})(?:_[\da-f-]{36})?\.jsonl$/i
/** What the app calls itself where it starts Codex. */
const OWN_ORIGINATOR = 'marnu'

interface Rollout {
  /** Of its thread. */
  readonly id: string
  readonly file: string
}

export function listCodexRecords(home: string): readonly Rollout[] {
  return ['sessions', 'archived_sessions'].flatMap((name) => collect(path.join(home, name), MAX_DEPTH))
}

/** The home in whose folders a record lies. */
export function codexHomeOf(file: string): string {
  // For /h/.codex/sessions/a/r.jsonl the first search gives the place after /h/.codex and the
  // second -1, so the greater one cuts off the home. The file must lie in one of both folders.
  const places = ['sessions', 'archived_sessions'].map((name) => file.lastIndexOf(path.sep + name + path.sep))
  return file.slice(0, Math.max(...places))
}

function collect(folder: string, depth: number): readonly Rollout[] {
  return listFolder(folder).flatMap((name) => {
    const id = ROLLOUT.exec(name)?.[1]
    if (id) return { id: id.toLowerCase(), file: path.join(folder, name) }
    // A name with a dot is taken for a file and not opened as a folder.
    return depth > 0 && !name.includes('.') ? collect(path.join(folder, name), depth - 1) : []
  })
}

export function summarizeCodexRecord(file: string): RecordSummary | null {
  const header = readHeader(file)
  if (!header) return null
  let title = ''
  for (const { record } of readRecords(file, MAX_HEAD_BYTES)) {
    const [said] = readMessage(record)
    if (said?.role === 'user') title = titleOf(said.content)
    if (title) break
  }
  if (!title) return null
  const { originator, cwd } = header
  // The originator is asked first, so a subagent's thread that carries the app's name counts as
  // app, not as agent.
  return {
    origin: originator === OWN_ORIGINATOR ? 'app' : isLedByAgent(header) ? 'agent' : 'user',
    title,
    workingDir: textOf(cwd) ?? '',
    updatedAt: lastTime(file, readLastRecords(file)),
    isArchived: file.split(path.sep).includes('archived_sessions'),
  }
}

/** Subagents, reviews and the like. */
const isLedByAgent = ({ source, thread_source }: JsonRecord) =>
  (isRecord(source) && !('custom' in source)) || (textOf(thread_source) ?? 'user') !== 'user'

/** The first line of a file, which says whose it is. */
function readHeader(file: string): JsonRecord | undefined {
  const [line] = readRecords(file, MAX_HEAD_BYTES)
  const { type, payload, timestamp } = line?.record ?? {}
  // A timestamp in the payload wins over that of the line, because it is spread later.
  return type === 'session_meta' && isRecord(payload) ? { timestamp, ...payload } : undefined
}

/**
 * A header without a readable time counts as the oldest.
 */
const startOf = (header: JsonRecord | undefined) => readTime(header?.timestamp) ?? 0

/** The names that threads have got, by their ids. Later lines count more. */
export function readThreadNames(home: string): ReadonlyMap<string, string> {
  const names = new Map<string, string>()
  const file = path.join(home, 'session_index.jsonl')
  if (!fs.existsSync(file)) return names
  for (const { record } of readRecords(file)) {
    const name = textOf(record.thread_name) ?? textOf(record.title)
    if (typeof record.id === 'string' && name) names.set(record.id.toLowerCase(), titleOf(name))
  }
  return names
}

/** The threads that belong to no project. */
export function readProjectless(home: string): ReadonlySet<unknown> {
  try {
    const state = parseJsonRecord(fs.readFileSync(path.join(home, '.codex-global-state.json'), 'utf8'))
    const ids = state?.['projectless-thread-ids']
    return new Set(Array.isArray(ids) ? ids : [])
  } catch {
    return new Set()
  }
}

export interface Segment {
  readonly file: string
  /** Only what stands before it belongs to the conversation. */
  readonly endOrdinal: number
}

/** The files that hold a conversation, oldest first. One that is gone is left out, with what came before it. */
export function findSegments(home: string, file: string): readonly Segment[] {
  const all = listCodexRecords(home)
  const segments: Segment[] = [{ file, endOrdinal: Number.POSITIVE_INFINITY }]
  for (let at = file, header = readHeader(file); header && isRecord(header.history_base); header = readHeader(at)) {
    const { thread_id, end_ordinal_exclusive } = header.history_base
    const startedAt = startOf(header)
    // Of the thread's files that started no later than this one, the newest is taken: with starts
    // at 10, 20 and 30 and this one at 25, that of 20. Leaving out files already in segments keeps
    // two that name each other from going round forever.
    const older = all
      .filter(({ id, file: other }) => id === thread_id && segments.every((segment) => segment.file !== other))
      .map((rollout) => ({ ...rollout, startedAt: startOf(readHeader(rollout.file)) }))
      .filter((rollout) => rollout.startedAt <= startedAt)
      .sort((a, b) => b.startedAt - a.startedAt)[0]
    if (!older) break
    const [next] = segments
    const end = typeof end_ordinal_exclusive === 'number' ? end_ordinal_exclusive : Number.POSITIVE_INFINITY
    // A limit holds for all older files too. If C goes on from ordinal 40 of B, and B from 60 of
    // A, then A also stops at 40, since nothing from 40 on belongs to C's past.
    segments.unshift({ file: older.file, endOrdinal: Math.min(end, next?.endOrdinal ?? end) })
    at = older.file
  }
  return segments
}

export function readCodexLine({ number, record }: Line, segment: Segment): readonly ImportedRow[] {
  // With a limit of 40, ordinal 39 passes and 40 does not. Records without an ordinal pass in any
  // case.
  if (typeof record.ordinal === 'number' && record.ordinal >= segment.endOrdinal) return []
  const createdAt = readTime(record.timestamp) ?? 0
  // The same file lies elsewhere once the thread is archived.
  const place = path.basename(segment.file, '.jsonl').slice('rollout-'.length)
  // In rollout-A.jsonl, the first part of the line numbered 7 gets the key A:7:0.
  return partsOf(record).map((part, index) => ({ key: `${place}:${number}:${index}`, createdAt, ...part }))
}

type Part = Omit<ImportedRow, 'key' | 'createdAt'>

function partsOf(record: JsonRecord): readonly Part[] {
  const { type, payload } = record
  if (type === 'compacted') return [{ role: 'compact_boundary', content: '{}' }]
  if (type !== 'response_item' || !isRecord(payload)) return []
  switch (payload.type) {
    case 'message':
      return readMessage(record)
    case 'reasoning':
      return readReasoning(payload)
    case 'function_call':
    case 'custom_tool_call':
    case 'local_shell_call':
      return readCall(payload)
    case 'function_call_output':
    case 'custom_tool_call_output':
      return readOutput(payload)
    default:
      return []
  }
}

/** What Codex tells the model by itself stands there as the user's. */
const OF_CODEX =
  /^\s*(?:<(?:environment_context|user_instructions|skills_instructions|permissions instructions|turn_aborted|subagent_notification|user_shell_command)\b|# AGENTS\.md instructions)/

function readMessage({ type, payload }: JsonRecord): readonly Part[] {
  // Asked again here because the summary calls this with records of any type.
  if (type !== 'response_item' || !isRecord(payload) || payload.type !== 'message') return []
  const { role, content, id } = payload
  // Content that is a single object counts as one block, of type text unless it names its own.
  const blocks = isRecord(content) ? [{ type: 'text', ...content }] : blocksOf(content)
  const agentMeta = textOf(id) ? { uuid: id } : {}
  if (role === 'assistant') {
    const text = showCodexCitations(textsOf(blocks).join('\n\n').trim())
    return text ? [{ role, content: text, agentMeta }] : []
  }
  if (role !== 'user') return []
  // Blocks are tested one by one, so words typed next to an environment_context block stay.
  const text = textsOf(blocks)
    .filter((one) => !OF_CODEX.test(one))
    .map((one) => withoutOpenedFile(one).trim())
    .filter(Boolean)
    .join('\n\n')
  const pictures = blocks.flatMap(({ type: kind, image_url }) =>
    kind === 'input_image' ? readDataAddress(image_url) : [],
  )
  return text || pictures.length ? [{ role, content: text, pictures }] : []
}

function readDataAddress(address: unknown): ImportedPicture[] {
  // Only the first 100 characters are searched, as a picture can be megabytes long; what isn't a
  // data address in base64 gives no picture.
  const [, mimeType] = /^data:([\w/+.-]+);base64,/.exec(String(address).slice(0, 100)) ?? []
  const picture = mimeType && readPicture(mimeType, String(address).slice(String(address).indexOf(',') + 1))
  return picture ? [picture] : []
}

function readReasoning({ summary }: JsonRecord): readonly Part[] {
  const content = (Array.isArray(summary) ? summary : [])
    .flatMap((part) => (isRecord(part) && textOf(part.text)) || [])
    .join('\n\n')
  return content ? [{ role: 'thinking', content }] : []
}

const COMMAND_TOOLS: readonly unknown[] = ['shell', 'exec_command', 'shell_command', 'local_shell', 'container.exec']

/** Commands are shown like those that Codex runs for the app. */
function readCall({ type, name, call_id, arguments: given, input, action }: JsonRecord): readonly Part[] {
  const toolUseId = textOf(call_id)
  if (!toolUseId) return []
  // Arguments come as JSON text, those of a local shell call may come as an action; without
  // either, values is empty.
  const values = parseJsonRecord(textOf(given)) ?? (isRecord(action) ? action : {})
  // A list such as bash, -lc, ls -a is shown as ls -a; one that isn't three words with such a flag
  // in the middle is joined by spaces.
  const command = values.command ?? values.cmd
  const call =
    type === 'local_shell_call' || COMMAND_TOOLS.includes(name)
      ? { toolName: COMMAND_TOOL, input: { command: Array.isArray(command) ? bareCommand(command) : (command ?? '') } }
      : { toolName: textOf(name) ?? 'tool', input: textOf(input) ? { input } : values }
  return [{ role: 'tool_use', content: JSON.stringify({ toolUseId, ...call }), toolUseId }]
}

/** Without the shell that it was given to. */
const bareCommand = (words: readonly unknown[]) =>
  /^-\w*c$/.test(String(words[1])) && words.length === 3 ? String(words[2]) : words.join(' ')

function readOutput({ call_id, output }: JsonRecord): readonly Part[] {
  const toolUseId = textOf(call_id)
  if (!toolUseId) return []
  // The text may itself be JSON: one with an output of ok gives ok. If nothing readable is inside,
  // as in a bare number, the text stands as it came.
  const told = typeof output === 'string' ? (parseJson(output) ?? output) : output
  const inner = isRecord(told) ? (told.output ?? told.content) : told
  const text = typeof inner === 'string' || Array.isArray(inner) ? textsOf(blocksOf(inner)).join('\n') : String(output)
  // What Codex notes for the model about a command comes before what the command wrote.
  const content = text.replace(/^(?:Chunk ID|Wall time|Exit code|Process exited)[\s\S]*?\nOutput:\n/, '')
  // Trimmed only for the test, so indentation at the start stays.
  return content.trim() ? [{ role: 'tool_result', content, toolUseId }] : []
}
