import fs from 'node:fs/promises'
import path from 'node:path'
import { withoutJoiners } from '@marnu/maker-shared/inertText'
import { parseJson } from '@marnu/maker-shared/records'
import { errorCode } from '../../foundation/errorCode'
import { listCodexRecords } from '../pastSessions/codexRecords'
import { AppServerError } from './appServer/appServerClient'
import type { AppServerHost } from './appServer/appServerHost'
import type { CodexThread } from './appServer/protocol'
import { type Recorded, readHistory, type Said } from './history'

const MAX_LINE_BYTES = 1024 * 1024
const MAX_REASON = 2000

/** Codex has no record of the thread, or one that it doesn't go on with, such as one that an older version has written to. */
export const isHistoryLost = (error: unknown): boolean =>
  error instanceof AppServerError &&
  /no rollout found|thread not found|no thread found|rollout at .* is empty|expected ordinal \d+, got \d+|missing an ordinal/i.test(
    error.reason.slice(0, MAX_REASON),
  )

/**
 * The file that holds a thread. Codex looks for it in one place only: one that was moved within its home is put there
 * again. Nothing when there is none that says anything.
 */
export async function findRecord(host: AppServerHost, threadId: string): Promise<string | undefined> {
  const { thread } = await host
    .request<{ thread?: CodexThread }>('thread/read', { threadId, includeTurns: false })
    .catch((error): { thread?: CodexThread } => {
      if (error instanceof AppServerError) return {}
      throw error
    })
  const expected = thread?.path
  if (!expected || (await sizeOf(expected))) return expected ?? undefined
  const { codexHome } = await host.ensureStarted()
  const moved = listCodexRecords(codexHome).filter(({ id, file }) => id === threadId.toLowerCase() && file !== expected)
  for (const { file } of moved) {
    if (!(await sizeOf(file))) continue
    await fs.mkdir(path.dirname(expected), { recursive: true })
    // Nobody's file is ever replaced.
    const isLinked = await fs.link(file, expected).then(
      () => true,
      (error) => {
        if (errorCode(error) === 'EEXIST') return false
        throw error
      },
    )
    if (isLinked) return expected
  }
  return undefined
}

const sizeOf = async (file: string) => (await fs.stat(file).catch(() => undefined))?.size ?? 0

/** What a full disk or a crash has cut off ends with half a line. Codex drops that line when it opens the record. */
export async function isCutOff(record: string): Promise<boolean> {
  const line = (await readTail(record, MAX_LINE_BYTES)).split('\n').at(-1)
  return Boolean(line) && parseJson(line ?? '') === undefined
}

/** The end of the file. It may begin in the middle of a line. */
export async function readTail(record: string, maxBytes: number): Promise<string> {
  const file = await fs.open(record)
  try {
    const { size } = await file.stat()
    const length = Math.min(size, maxBytes)
    const { buffer } = await file.read(Buffer.alloc(length), 0, length, size - length)
    return buffer.toString('utf8')
  } finally {
    await file.close()
  }
}

/** What was said in a conversation with which Codex doesn't go on: its record may still be read, and the app has kept the rest. */
export async function readLostHistory(
  host: AppServerHost,
  threadId: string,
  kept: readonly Said[],
): Promise<readonly Recorded[]> {
  const recorded = (await readHistory(host, threadId)) ?? []
  return recorded.length ? [...recorded, ...(await findLostPart(host, threadId, kept))] : kept
}

/** What the app has kept of a conversation, and its record lacks at the end. */
export async function findLostPart(
  host: AppServerHost,
  threadId: string,
  kept: readonly Said[],
): Promise<readonly Said[]> {
  const recorded = (await readHistory(host, threadId)) ?? []
  const isRecorded = ({ role, text }: Said) => {
    const said = withoutJoiners(text.trim())
    return recorded.some((message) => message.role === role && withoutJoiners(message.text).includes(said))
  }
  return kept.slice(kept.findLastIndex(isRecorded) + 1)
}
