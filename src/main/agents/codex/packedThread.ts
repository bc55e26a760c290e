import path from 'node:path'
import { parseJsonRecord, recordOf } from '@marnu/maker-shared/records'
import type { PackedConversation } from '../../engine/types'
import { nextConversationId } from '../../foundation/conversationIds'
import { findSegments, listCodexRecords } from '../pastSessions/codexRecords'
import { copyRecordFile } from '../shared/packedRecord'

const HEAD_BYTES = 200

/** With the rollouts on which it builds: a thread that was taken back or copied holds only what is new. */
export async function packThread(homes: readonly string[], threadId: string, folder: string): Promise<boolean> {
  for (const home of homes) {
    const own = listCodexRecords(home).filter(({ id }) => id === threadId.toLowerCase())
    // Their names begin with the time.
    const [newest] = own.map(({ file }) => file).sort((a, b) => path.basename(b).localeCompare(path.basename(a)))
    if (!newest) continue
    const kept = []
    for (const { file } of findSegments(home, newest)) {
      kept.push(await copyRecordFile(file, path.join(folder, 'sessions', path.basename(file))))
    }
    return kept.at(-1) ?? false
  }
  return false
}

export async function unpackThread(home: string, packed: PackedConversation): Promise<boolean> {
  const { folder, packedId, sdkSessionId, workingDir } = packed
  const records = listCodexRecords(folder)
  const ids = new Map([[packedId, sdkSessionId]])
  for (const { id } of records) if (!ids.has(id)) ids.set(id, nextConversationId(id))
  let isThere = false
  for (const { id, file } of records) {
    const name = [...ids].reduce((changed, [from, to]) => changed.replaceAll(from, to), path.basename(file))
    const [, year, month, day] = /^rollout-(\d{4})-(\d\d)-(\d\d)T/.exec(name) ?? []
    if (!year || !month || !day) continue
    const target = path.join(home, 'sessions', year, month, day, name)
    const change = (line: Buffer) => settleHeader(line, workingDir)
    const isCopied = await copyRecordFile(file, target, { names: ids, change })
    isThere ||= isCopied && id === packedId
  }
  return isThere
}

/**
 * The first line would have the thread go on where it was before, with instructions that stand above all others. It keeps its
 * length: threads that build on this one name places in the file.
 */
function settleHeader(line: Buffer, cwd: string): Buffer {
  const isHeader = line.subarray(0, HEAD_BYTES).includes('"type":"session_meta"')
  const header = isHeader ? parseJsonRecord(line.toString('utf8')) : undefined
  if (!header) return line
  const { base_instructions: _, ...payload } = recordOf(header.payload)
  const places = { cwd, runtime_workspace_roots: [cwd] }
  const [settled, plain] = [places, {}].map((more) => JSON.stringify({ ...header, payload: { ...payload, ...more } }))
  const fits = (text = '') => Buffer.byteLength(text) <= line.length
  // Whoever opens the thread names its folder anyway.
  const text = (fits(settled) ? settled : plain) ?? ''
  return Buffer.from(text + ' '.repeat(Math.max(0, line.length - Buffer.byteLength(text))))
}
