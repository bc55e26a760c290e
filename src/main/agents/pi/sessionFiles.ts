import { randomUUID } from 'node:crypto'
import { readdir, readFile, rm } from 'node:fs/promises'
import path from 'node:path'
import { replaceFileDurably } from '@marnu/host-files/durableFiles'
import { parseJsonRecord } from '@marnu/maker-shared/records'
import { errorCode } from '../../foundation/errorCode'
import type { PiEntry } from './protocol'

/** pi's own records of its conversations: JSON lines, the first of which says where the conversation takes place. */
export class PiSessionFiles {
  constructor(readonly folder: string) {}

  async find(sessionId: string): Promise<string | undefined> {
    const names = await readdir(this.folder).catch((error) => {
      if (errorCode(error) === 'ENOENT') return []
      throw error
    })
    const name = names.find((file) => file.endsWith(`_${sessionId}.jsonl`))
    return name && path.join(this.folder, name)
  }

  /** pi goes on where the record says, so that has to follow a conversation that has moved. */
  async moveTo(file: string, workingDir: string): Promise<void> {
    const content = await readFile(file, 'utf8')
    const end = content.indexOf('\n')
    const header = parseJsonRecord(content.slice(0, end))
    if (!header || header.cwd === workingDir) return
    await replaceFileDurably(file, JSON.stringify({ ...header, cwd: workingDir }) + content.slice(end))
  }

  /** A copy that ends with the given entry, or a whole one. */
  async copy(sessionId: string, { lastEntryId, workingDir }: CopyRequest): Promise<string> {
    const file = await this.find(sessionId)
    if (!file) throw new Error(`pi has no record of the conversation ${sessionId}`)
    const [first = '', ...lines] = (await readFile(file, 'utf8')).split('\n').filter(Boolean)
    const id = randomUUID()
    const timestamp = new Date().toISOString()
    const header = { ...parseJsonRecord(first), id, timestamp, cwd: workingDir, parentSession: file }
    const kept = lastEntryId ? branchTo(lines, lastEntryId) : lines
    const name = `${timestamp.replace(/[:.]/g, '-')}_${id}.jsonl`
    await replaceFileDurably(path.join(this.folder, name), `${[JSON.stringify(header), ...kept].join('\n')}\n`)
    return id
  }

  async remove(sessionId: string): Promise<void> {
    const file = await this.find(sessionId)
    if (file) await rm(file, { force: true })
  }
}

interface CopyRequest {
  readonly lastEntryId?: string | undefined
  readonly workingDir: string
}

/** The entries from the beginning to this one, without the branches beside them. An answer can be named by its time. */
function branchTo(lines: readonly string[], lastEntryId: string): string[] {
  const entries = new Map(lines.map((line) => [parseJsonRecord(line)?.id, line]))
  const branch: string[] = []
  let at: unknown = entries.has(lastEntryId) ? lastEntryId : findAnswer(lines, lastEntryId)
  while (entries.has(at)) {
    const line = entries.get(at) ?? ''
    entries.delete(at)
    branch.unshift(line)
    at = parseJsonRecord(line)?.parentId
  }
  if (!branch.length) throw new Error(`the conversation has no entry ${lastEntryId}`)
  return branch
}

const findAnswer = (lines: readonly string[], timestamp: string) =>
  lines
    .map((line) => parseJsonRecord(line) as PiEntry | undefined)
    .find((entry) => entry?.message?.role === 'assistant' && String(entry.message.timestamp) === timestamp)?.id
