/*
 * Turns the transcripts of Claude Code into a list, a summary or rows to import. Listing goes by
 * file names alone. A summary reads from the start only to the first prompt that the user typed,
 * then the end of the file for the latest title and time. For the rows, each line goes through
 * readClaudeLine, whose partsOf sends it on by type to userParts or answerPart; both the summary
 * and the rows use typedText to leave out what the program wrote in the user's name. Nothing is
 * kept between calls.
 */
import fs from 'node:fs'
import path from 'node:path'
import type { AgentMeta } from '@marnu/maker-shared/agentEvents'
import { isRecord, type JsonRecord, textOf } from '@marnu/maker-shared/records'
import { readFilePatch, readToolResultText } from '../claude/records'
import { OWN_ENTRYPOINT } from '../claude/transcripts'
import { type Line, lastTime, readLastRecords, readRecords, readTime } from './recordLines'
import { blocksOf, readPicture, textsOf, titleOf, withoutOpenedFile } from './recordTexts'
import type { ImportedRow, RecordSummary } from './types'

// The transcripts of Claude Code: one file for each conversation, in a folder for each project.

/** Enough for a first message with pictures. */
const MAX_HEAD_BYTES = 4 * 1024 * 1024
const SESSION_FILE = /^([\da-f]{8}(?:-[\da-f]{4}){3}-[\da-f]{12})\.jsonl$/i

/** The files by the ids of their conversations. Those of subagents lie in folders further below. */
export function listClaudeRecords(home: string): readonly { readonly id: string; readonly file: string }[] {
  const root = path.join(home, 'projects')
  return listFolder(root).flatMap((project) =>
    listFolder(path.join(root, project)).flatMap((name) => {
      // Names that don't fit the pattern give nothing, and lower case makes ids comparable however
      // the file spells them.
      const id = SESSION_FILE.exec(name)?.[1]
      return id ? { id: id.toLowerCase(), file: path.join(root, project, name) } : []
    }),
  )
}

/** Nothing for a folder that isn't there or can't be read. */
export function listFolder(folder: string): readonly string[] {
  try {
    return fs.readdirSync(folder)
  } catch {
    // A plain file ends here too, so callers can try a name without asking first what it is.
    return []
  }
}

/**
 * Null means that the head of the file holds no prompt of the user's, as when only the program
 * wrote there.
 */
export function summarizeClaudeRecord(file: string): RecordSummary | null {
  let first: JsonRecord | undefined
  let prompt = ''
  const named: JsonRecord[] = []
  for (const { record } of readRecords(file, MAX_HEAD_BYTES)) {
    // Kept from the head because a title may stand there that the records at the end don't repeat.
    if (record.type === 'summary' || record.type === 'custom-title') named.push(record)
    if (record.isSidechain === true || !isRecord(record.message)) continue
    // The first message of the main conversation gives the folder and the origin, even if the
    // prompt comes in a later one.
    first ??= record
    prompt = titleOf(userText(record))
    if (prompt) break
  }
  if (!first || !prompt) return null
  const end = readLastRecords(file)
  // The end comes after the head, so the last match is the newest. The kind counts before the age:
  // a custom-title at the start beats an ai-title written later.
  const last = (type: string, field: string) =>
    textOf([...named, ...end].findLast((record) => record.type === type && textOf(record[field]))?.[field])
  const title = last('custom-title', 'customTitle') ?? last('ai-title', 'aiTitle') ?? last('summary', 'summary')
  return {
    origin: first.entrypoint === OWN_ENTRYPOINT ? 'app' : 'user',
    title: titleOf(title ?? prompt),
    workingDir: textOf(first.cwd) ?? '',
    updatedAt: lastTime(file, end),
    isArchived: false,
  }
}

export function readClaudeLine(line: Line, withoutOwn: boolean): readonly ImportedRow[] {
  const { record } = line
  if (record.isSidechain === true || (withoutOwn && record.entrypoint === OWN_ENTRYPOINT)) return []
  const createdAt = readTime(record.timestamp) ?? 0
  const agentMeta = metaOf(record)
  // Two parts of the record u1 get the keys u1:0 and u1:1; without a uuid the line number takes
  // its place. What a part says of itself wins over the record's agentMeta.
  return partsOf(record).map((part, index) => ({
    key: `${textOf(record.uuid) ?? line.number}:${index}`,
    createdAt,
    ...part,
    agentMeta: { ...agentMeta, ...part.agentMeta },
  }))
}

type Part = Omit<ImportedRow, 'key' | 'createdAt'>

function partsOf(record: JsonRecord): readonly Part[] {
  const { type, subtype, message, attachment, compactMetadata } = record
  if (type === 'system' && subtype === 'compact_boundary') {
    const { trigger, preTokens } = isRecord(compactMetadata) ? compactMetadata : {}
    return [{ role: 'compact_boundary', content: JSON.stringify({ trigger, preTokens }) }]
  }
  // What the user said while Claude was at work.
  if (type === 'attachment' && isRecord(attachment) && attachment.type === 'queued_command') {
    return attachment.isMeta === true ? [] : userParts(record, attachment.prompt)
  }
  if (!isRecord(message)) return []
  if (type === 'user') return userParts(record, message.content)
  return type === 'assistant' ? blocksOf(message.content).flatMap(answerPart) : []
}

/**
 * Results of tools come first, then one row for all that was typed, with its pictures. A record
 * can give both, either or nothing.
 */
function userParts(record: JsonRecord, content: unknown): readonly Part[] {
  const blocks = blocksOf(content)
  const results = blocks.flatMap((block): Part[] => {
    const result = readToolResultText(block as unknown as Parameters<typeof readToolResultText>[0])
    if (!result?.fullText) return []
    const { toolUseId, fullText, isError } = result
    // The patch belongs to the record, so each result in it gets the same one.
    const filePatch = readFilePatch(record.toolUseResult)
    const agentMeta = { ...(isError && { isError }), ...(filePatch && { filePatch }) }
    return [{ role: 'tool_result', content: fullText, toolUseId, agentMeta }]
  })
  // This must come before the typed text, where SYNTHETIC would blank the notice and its result
  // would be lost.
  const notice = typeof content === 'string' ? readTaskNotice(content) : undefined
  if (notice) return [notice]
  const text = isTyped(record) ? typedText(blocks) : ''
  const pictures = isTyped(record)
    ? blocks.flatMap(({ type, source }) => {
        if (type !== 'image' || !isRecord(source) || source.type !== 'base64') return []
        const { media_type, mime_type, mediaType, mimeType, data } = source
        return readPicture(media_type ?? mime_type ?? mediaType ?? mimeType, data) ?? []
      })
    : []
  return text || pictures.length ? [...results, { role: 'user', content: text, pictures }] : results
}

/** Some of what stands there as the user's comes from the program. */
const isTyped = ({ isMeta, isCompactSummary, isVisibleInTranscriptOnly }: JsonRecord) =>
  isMeta !== true && isCompactSummary !== true && isVisibleInTranscriptOnly !== true

const userText = (record: JsonRecord) =>
  record.type === 'user' && isTyped(record) && isRecord(record.message)
    ? typedText(blocksOf(record.message.content))
    : ''

const typedText = (blocks: readonly JsonRecord[]) =>
  textsOf(blocks)
    .flatMap((text) => wordsOf(withoutOpenedFile(text)) || [])
    .join('\n\n')

const SYNTHETIC =
  /^(?:<(?:local-command-\w+|bash-(?:stdout|stderr)|system-reminder|task-notification|user-prompt-submit-hook|tick)\b|Caveat: The messages below were generated by the user while running local commands|\[Request interrupted by user)/

/** What the user typed. A command is stored in parts, and what the program adds by itself looks like a message. */
function wordsOf(text: string): string {
  const trimmed = text.trim()
  const command = inTag(trimmed, 'command-name')
  // A command-name of /review with the command-args 12 becomes /review 12; without arguments the
  // name stands alone.
  if (command) return `${command} ${inTag(trimmed, 'command-args') ?? ''}`.trim()
  const shell = inTag(trimmed, 'bash-input')
  if (shell) return `!${shell}`
  return SYNTHETIC.test(trimmed) ? '' : trimmed
}

/** How a task in the background ended is told as if the user had said it. */
function readTaskNotice(text: string): Part | undefined {
  if (!/^\s*<task-notification>/.test(text)) return undefined
  const toolUseId = inTag(text, 'tool-use-id')
  const content = inTag(text, 'result') ?? inTag(text, 'summary')
  // Without the id of its tool the notice belongs to no call; wordsOf then drops it.
  return toolUseId && content ? { role: 'tool_result', content, toolUseId } : undefined
}

function inTag(text: string, tag: string): string | undefined {
  // Takes the first opening tag and the first closing one after it. For result, six letters long,
  // the text starts eight characters on, past both brackets.
  const from = text.indexOf(`<${tag}>`)
  const to = text.indexOf(`</${tag}>`, from)
  return from < 0 || to < 0 ? undefined : textOf(text.slice(from + tag.length + 2, to))?.trim()
}

function answerPart({ type, text, thinking, id, name, input }: JsonRecord): Part[] {
  if (type === 'text' && textOf(text)) return [{ role: 'assistant', content: String(text) }]
  if (type === 'thinking' && textOf(thinking)) return [{ role: 'thinking', content: String(thinking) }]
  // Nothing could tie a result to a call without an id.
  if (type !== 'tool_use' || !textOf(id)) return []
  const toolUseId = String(id)
  return [{ role: 'tool_use', content: JSON.stringify({ toolUseId, toolName: name, input }), toolUseId }]
}

function metaOf(record: JsonRecord): AgentMeta {
  const isAnswer = record.type === 'assistant'
  const message = isRecord(record.message) ? record.message : {}
  const first = (...names: readonly string[]) => names.map((name) => textOf(record[name])).find(Boolean)
  const fields = {
    uuid: first('uuid'),
    transcriptParentUuid: first('parentUuid', 'parent_uuid', 'logicalParentUuid', 'logical_parent_uuid'),
    parentUuid: first('parent_tool_use_id', 'parentToolUseId', 'parentToolUseID'),
    sdkSessionId: first('sessionId', 'session_id'),
    ...(isAnswer && {
      model: textOf(message.model),
      stopReason: textOf(message.stop_reason) ?? textOf(message.stopReason),
      requestId: textOf(message.id),
      usage: isRecord(message.usage) ? usageOf(message.usage) : undefined,
    }),
  }
  // Leaves out the names without a value, so that the spread in readClaudeLine adds no empty keys.
  return Object.fromEntries(Object.entries(fields).filter(([, value]) => value !== undefined))
}

function usageOf(usage: JsonRecord) {
  const numbers = {
    inputTokens: usage.input_tokens,
    outputTokens: usage.output_tokens,
    cacheReadInputTokens: usage.cache_read_input_tokens,
    cacheCreationInputTokens: usage.cache_creation_input_tokens,
  }
  // Without a single number this is an empty object, which metaOf still keeps.
  return Object.fromEntries(Object.entries(numbers).filter(([, value]) => typeof value === 'number'))
}
