/*
 * Describes the compaction thresholds of two agents, each a group of its own that belongs to the
 * data owner. Stored percentages are brought into the permitted range, while those from a settings
 * page are refused when they lie outside. A migration copies a customized Claude Code threshold
 * into pi's file once per directory, and a marker file there keeps later starts from doing it
 * again. It works on the files directly, so it has to run before pi's settings are read.
 */
import fs from 'node:fs'
import path from 'node:path'
import { atomicWriteFileSync, readAtomicFileSync } from '@marnu/host-files/atomicFiles'
import {
  type ClaudeCodeCompactionSettings,
  type PiCompactionSettings,
  settingsChannels,
} from '@marnu/maker-shared/channels'
import { DEFAULT_AUTO_COMPACT_PCT, MAX_AUTO_COMPACT_PCT, MIN_AUTO_COMPACT_PCT } from '@marnu/maker-shared/contextUse'
import { throwIpcError } from '@marnu/maker-shared/ipcErrors'
import { errorText } from '../errorCode'
import { createLogger } from '../logger'
import type { OverrideSettingsFile } from '../overrideSettings'
import type { SettingsGroup } from './settingsGroup'
import { clampedIntegerOr, membersOf } from './values'

// At which part of the context window the agents compact their context on their own, in percent.

export const claudeCodeCompaction: SettingsGroup<ClaudeCodeCompactionSettings> = {
  name: 'compaction',
  defaults: { claudeCodeAutoCompactPct: DEFAULT_AUTO_COMPACT_PCT },
  parse: (stored) => ({ claudeCodeAutoCompactPct: percentOf(membersOf(stored).claudeCodeAutoCompactPct) }),
  whose: 'owner',
  pages: {
    channels: settingsChannels.claudeCodeCompaction,
    parsePatch: (change) => ({ claudeCodeAutoCompactPct: requirePercent(change, 'claudeCodeAutoCompactPct') }),
  },
}

export const piCompaction: SettingsGroup<PiCompactionSettings> = {
  name: 'pi-compaction',
  defaults: { piAutoCompactPct: DEFAULT_AUTO_COMPACT_PCT },
  parse: (stored) => ({ piAutoCompactPct: percentOf(membersOf(stored).piAutoCompactPct) }),
  whose: 'owner',
  pages: {
    channels: settingsChannels.piCompaction,
    parsePatch: (change) => ({ piAutoCompactPct: requirePercent(change, 'piAutoCompactPct') }),
  },
}

/**
 * Takes the change as an object that holds the percentage under the given name. Both bounds are
 * permitted values themselves; a fraction or a number in quotes is refused.
 */
function requirePercent(value: unknown, name: string): number {
  const pct = membersOf(value)[name]
  const isPercent = typeof pct === 'number' && Number.isInteger(pct)
  if (isPercent && pct >= MIN_AUTO_COMPACT_PCT && pct <= MAX_AUTO_COMPACT_PCT) return pct
  const range = `${MIN_AUTO_COMPACT_PCT} to ${MAX_AUTO_COMPACT_PCT}`
  return throwIpcError('INVALID_PARAMS', `${name} must be a whole number from ${range}`)
}

/**
 * An owner who had set Claude Code's threshold before pi had its own starts with the same one for pi. To be called with a
 * directory before pi's threshold is read there.
 */
export function createPiCompactionMigration(
  claudeCode: Pick<OverrideSettingsFile<ClaudeCodeCompactionSettings>, 'readState'>,
): (directory: string) => void {
  // Remembers directories for the life of the returned function, so that calling it before each
  // read costs the disk work only once.
  const migrated = new Set<string>()
  return (directory) => {
    if (migrated.has(directory)) return
    // Noted before the attempt: one that fails is not repeated by this function, only by one made
    // anew, as at the next start.
    migrated.add(directory)
    migratePiCompaction(directory, claudeCode)
  }
}

function migratePiCompaction(
  directory: string,
  claudeCode: Pick<OverrideSettingsFile<ClaudeCodeCompactionSettings>, 'readState'>,
): void {
  const log = createLogger('settings')
  const marker = path.join(directory, 'pi-compaction-migrated.json')
  // Gives "pi-compaction-settings.json". The name has to match the file from which pi's settings
  // are read, or the copied value would go unnoticed.
  const piFile = path.join(directory, `${piCompaction.name}-settings.json`)
  try {
    // Without the directory there is nothing to carry over, and this must not make it.
    if (!fs.existsSync(directory) || readJsonObject(marker)) return
    // readState takes no directory, so the store must already stand for the owner whose directory
    // is being migrated.
    const { value, isCustomized } = claudeCode.readState()
    // A threshold that pi already has wins: with 70 in its file and 85 for Claude Code, 70 stays
    // and only the marker is written. An uncustomized default is not copied either.
    if (storedPiPercent(piFile) === undefined && isCustomized) {
      const pct = value.claudeCodeAutoCompactPct
      atomicWriteFileSync(piFile, `${JSON.stringify({ piAutoCompactPct: pct })}\n`)
      // Reads the file back before the marker is set. If the value is not there, the marker stays
      // out and a later start can try again.
      if (storedPiPercent(piFile) === undefined) {
        log.warn('pi compaction migration wrote an unreadable override; will retry next start', { pct })
        return
      }
      log.info('pi compaction migrated from customized claude setting', { pct })
    }
    // Also written when there was nothing to copy. From then on, a change to Claude Code's
    // threshold no longer reaches pi by this way.
    atomicWriteFileSync(marker, `${JSON.stringify({ migratedAt: Date.now() })}\n`)
  } catch (error) {
    // A failure is only logged, so the caller can go on to read pi's settings without a copied
    // value.
    log.warn('pi compaction migration failed; will retry next start', errorText(error))
  }
}

/**
 * Tells whether pi has a number at all, not whether it is in range: one beyond the maximum still
 * counts as set and is left for parse to mend.
 */
function storedPiPercent(file: string): number | undefined {
  const stored = readJsonObject(file)?.piAutoCompactPct
  return typeof stored === 'number' && Number.isFinite(stored) ? stored : undefined
}

function percentOf(value: unknown): number {
  return clampedIntegerOr(value, MIN_AUTO_COMPACT_PCT, MAX_AUTO_COMPACT_PCT, DEFAULT_AUTO_COMPACT_PCT)
}

/**
 * Gives undefined alike for no file, broken JSON and a bare value such as 5. A damaged marker
 * therefore counts as missing, and the migration runs again.
 */
function readJsonObject(file: string): Readonly<Record<string, unknown>> | undefined {
  const text = readAtomicFileSync(file)
  if (text === null) return undefined
  try {
    const parsed: unknown = JSON.parse(text)
    // The test for null is needed because typeof null is "object" as well.
    return typeof parsed === 'object' && parsed !== null ? membersOf(parsed) : undefined
  } catch {
    return undefined // Cut in half: as good as none.
  }
}
