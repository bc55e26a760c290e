/*
 * Keeps proposed updates in one JSON file of the form `{ "records": [...] }`. Reading checks each
 * entry and returns the sound ones, and the mode decides whether damage is merely logged or stops
 * the file from being overwritten. Removal works on the raw entries instead, so it can write back
 * what the check would reject. The calls are synchronous, so nothing else in this process comes
 * between a removal's read and its write.
 */
import fs from 'node:fs'
import { atomicWriteFileSync, readAtomicFileSync } from '@marnu/host-files/atomicFiles'
import { isRecord } from '@marnu/maker-shared/records'
import { errorText } from '../../foundation/errorCode'
import type { Logger } from '../../foundation/types'
import { maskHome } from '../maskHome'

/** An update that an agent has proposed. It outlives the restart, so that the next process can tell how it went. */
export interface RestartRecord {
  readonly requestId: string
  readonly sessionId: string
  readonly fromVersion: string
  readonly targetVersion?: string
  readonly requestedAt: number
  /** Of the app that was to make way. */
  readonly pid: number
}

type Log = Pick<Logger, 'warn'>

/** "before-write" moves a damaged file aside, so that it is not lost with what is written next. */
export function readRecords(file: string, mode: 'before-write' | 'report', log: Log): readonly RestartRecord[] {
  const isStrict = mode === 'before-write'
  let text: string | null
  try {
    text = readAtomicFileSync(file)
  } catch (error) {
    // The file may still hold good records. An empty answer would let the caller write over them.
    if (isStrict) throw error
    log.warn('agent app update marker read failed', { error: errorText(error) })
    return []
  }
  if (text === null) return []
  try {
    const parsed: unknown = JSON.parse(text)
    const records = isRecord(parsed) ? parsed.records : undefined
    if (!Array.isArray(records)) throw new Error('records missing')
    const sound = records.flatMap((record) => parseRecord(record) ?? [])
    // One bad entry condemns the whole file here. With three entries of which one lacks `pid`,
    // "report" returns two, while "before-write" moves all three aside and returns none.
    if (isStrict && sound.length < records.length) throw new Error('invalid record')
    return sound
  } catch (error) {
    if (isStrict) moveAside(file, log)
    else log.warn('agent app update marker is corrupt; ignoring it', { error: errorText(error) })
    return []
  }
}

function moveAside(file: string, log: Log): void {
  const place = `${file}.corrupt-${Date.now()}`
  // The backup gets the same time stamp, so the pair stays together. A rename that fails throws
  // out of `readRecords`, before the caller can write.
  if (fs.existsSync(`${file}.bak`)) fs.renameSync(`${file}.bak`, `${place}.bak`)
  if (fs.existsSync(file)) fs.renameSync(file, place)
  log.warn('agent app update marker was corrupt; moved aside', { path: maskHome(place) })
}

export function writeRecords(file: string, records: readonly unknown[]): void {
  atomicWriteFileSync(file, JSON.stringify({ records }))
}

/** All others stay as they are, also those that nobody here can read. */
export function removeRestartRecord(file: string, requestId: string, log: Log): void {
  let records: readonly unknown[]
  try {
    const text = readAtomicFileSync(file)
    const parsed: unknown = text === null ? null : JSON.parse(text)
    if (!isRecord(parsed) || !Array.isArray(parsed.records)) return
    records = parsed.records
  } catch (error) {
    log.warn('agent app update marker read failed', { error: errorText(error) })
    return
  }
  // Entries that are no records are kept. Duplicates with this id all go.
  const left = records.filter((record) => !isRecord(record) || record.requestId !== requestId)
  if (left.length === records.length) return
  try {
    writeRecords(file, left)
  } catch (error) {
    log.warn('agent app update marker update failed', { error: errorText(error) })
  }
}

function parseRecord(value: unknown): RestartRecord | undefined {
  if (!isRecord(value)) return undefined
  const { requestId, sessionId, fromVersion, targetVersion, requestedAt, pid } = value
  if (typeof requestId !== 'string' || typeof sessionId !== 'string' || typeof fromVersion !== 'string')
    return undefined
  if (typeof requestedAt !== 'number' || typeof pid !== 'number') return undefined
  if (targetVersion !== undefined && typeof targetVersion !== 'string') return undefined
  // Fields not listed here are dropped, and a missing `targetVersion` stays absent.
  return { requestId, sessionId, fromVersion, ...(targetVersion !== undefined && { targetVersion }), requestedAt, pid }
}
