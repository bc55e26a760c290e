/*
 * Finds pi's records, sums each up for the list of candidates, and turns its lines into rows to
 * import. Both the summary and the rows go through partsOf, so what counts as a message of the
 * user is the same for the title and for the import. A line may give no row, one or several.
 */
import path from 'node:path'
import { isRecord, type JsonRecord, textOf } from '@marnu/maker-shared/records'
import { partInlineThinking } from '@marnu/model-bridges/responsesToChat/inlineThinking'
import { listFolder } from './claudeRecords'
import { type Line, lastTime, readLastRecords, readRecords, readTime } from './recordLines'
import { blocksOf, readPicture, textsOf, titleOf } from './recordTexts'
import type { ImportedRow, RecordSummary } from './types'

// The sessions of pi: one file for each conversation, in a folder for each project.

const MAX_HEAD_BYTES = 4 * 1024 * 1024

export function listPiRecords(home: string): readonly { readonly id: string; readonly file: string }[] {
  const root = path.join(home, 'sessions')
  return listFolder(root).flatMap((project) =>
    listFolder(path.join(root, project)).flatMap((name) => {
      // The id is the 36 characters between the last underscore and the ending, as in
      // 2026-05-01_<id>.jsonl. Files with other names are passed over.
      const id = /_([\da-f-]{36})\.jsonl$/i.exec(name)?.[1]
      return id ? { id: id.toLowerCase(), file: path.join(root, project, name) } : []
    }),
  )
}

export function summarizePiRecord(file: string): RecordSummary | null {
  let header: JsonRecord | undefined
  let title = ''
  // Stops at the first message that yields a title, so a long record is rarely read far. The
  // header has to come before that message; without either, there is no summary.
  for (const { record } of readRecords(file, MAX_HEAD_BYTES)) {
    if (record.type === 'session') header ??= record
    const said = partsOf(record).find(({ role }) => role === 'user')
    if (said) title = titleOf(said.content)
    if (title) break
  }
  if (!header || !title) return null
  const end = readLastRecords(file)
  // A name counts only if it is among the last records, and the latest one wins over the first
  // message.
  const name = textOf(end.findLast(({ type }) => type === 'session_info')?.name)
  return {
    origin: 'user',
    title: titleOf(name ?? title),
    workingDir: textOf(header.cwd) ?? '',
    updatedAt: lastTime(file, end),
    isArchived: false,
  }
}

export function readPiLine({ number, record }: Line): readonly ImportedRow[] {
  const createdAt = readTime(record.timestamp) ?? 0
  // The index tells apart the rows of one line. A record without an id goes by its line number, so
  // the key stays the same as long as lines are only added.
  return partsOf(record).map((part, index) => ({ key: `${textOf(record.id) ?? number}:${index}`, createdAt, ...part }))
}

type Part = Omit<ImportedRow, 'key' | 'createdAt'>

function partsOf({ type, message }: JsonRecord): readonly Part[] {
  if (type === 'compaction') return [{ role: 'compact_boundary', content: '{}' }]
  if (type !== 'message' || !isRecord(message)) return []
  const blocks = blocksOf(message.content)
  const text = textsOf(blocks).join('\n\n').trim()
  switch (message.role) {
    case 'user': {
      const pictures = blocks.flatMap(
        (block) => (block.type === 'image' && readPicture(block.mimeType, block.data)) || [],
      )
      // A message with pictures alone is kept, with empty text.
      return text || pictures.length ? [{ role: 'user', content: text, pictures }] : []
    }
    case 'toolResult':
      // A result without the id of its call could not be matched to it, and is left out.
      return text && textOf(message.toolCallId)
        ? [{ role: 'tool_result', content: text, toolUseId: String(message.toolCallId) }]
        : []
    case 'assistant':
      return blocks.flatMap((block) => answerPart(block, message))
    default:
      return []
  }
}

function answerPart(block: JsonRecord, { model, timestamp }: JsonRecord): Part[] {
  const { type, text, thinking, id, name, arguments: input } = block
  // pi's answers are known by their times.
  const agentMeta = { ...(textOf(model) && { model }), ...(timestamp !== undefined && { uuid: String(timestamp) }) }
  if (type === 'text' && textOf(text)) {
    const { thought, said } = partInlineThinking(String(text))
    // Thinking written into the text becomes a row of its own before the answer; whichever half is
    // empty is dropped.
    const parts: readonly Part[] = [
      { role: 'thinking', content: thought, agentMeta },
      { role: 'assistant', content: said, agentMeta },
    ]
    return parts.filter(({ content }) => content)
  }
  if (type === 'thinking' && textOf(thinking)) return [{ role: 'thinking', content: String(thinking), agentMeta }]
  if (type !== 'toolCall' || !textOf(id)) return []
  const toolUseId = String(id)
  return [{ role: 'tool_use', content: JSON.stringify({ toolUseId, toolName: name, input }), toolUseId, agentMeta }]
}
