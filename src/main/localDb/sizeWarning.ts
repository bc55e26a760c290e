/*
 * Measures how many bytes the database takes on disk and keeps the settings for a warning about
 * that size. The size that status reports comes from the last startup check, while threshold and
 * off switch are read through the settings file each time. A change or reset is written first and
 * then announced, so listeners get a status that already contains it. The size is not compared
 * with the threshold here: the status hands out both. The last part connects these operations and
 * the announcements to the router.
 */
import fs from 'node:fs'
import path from 'node:path'
import {
  type DatabaseSizeStatus,
  type DatabaseSizeWarningSettings,
  type DatabaseSizeWarningState,
  type DatabaseSizeWarningStatus,
  databaseChannels,
} from '@marnu/maker-shared/channels/database'
import { throwIpcError } from '@marnu/maker-shared/ipcErrors'
import { Listeners } from '../foundation/listeners'
import { createOverrideSettingsFile } from '../foundation/overrideSettings'
import type { Router } from '../foundation/router'
import { createStops } from '../foundation/stops'
import type { Logger } from '../foundation/types'
import { DB_SIDECAR_SUFFIXES } from './databaseFiles'

const MIN_THRESHOLD_GIB = 1
const MAX_THRESHOLD_GIB = 1024
const DEFAULT_DATABASE_SIZE_WARNING_THRESHOLD_GIB = 5
const DEFAULTS: DatabaseSizeWarningSettings = {
  thresholdGiB: DEFAULT_DATABASE_SIZE_WARNING_THRESHOLD_GIB,
  disabled: false,
}

export interface DatabaseSizeWarning {
  /** The size that the start found, with the settings. */
  getStatus(): DatabaseSizeWarningStatus
  /**
   * Reads the file sizes anew on each call and leaves the size in getStatus as it was.
   */
  measure(): Promise<DatabaseSizeStatus>
  /** Fails with INVALID_PARAMS and writes nothing when any part of the patch is wrong. */
  setSettings(patch: unknown): DatabaseSizeWarningState
  resetSettings(): DatabaseSizeWarningState
  /** Measures once for an owner whose database has just become ready. */
  checkAtStartup(): Promise<void>
  onChanged(listener: (status: DatabaseSizeWarningStatus) => void): () => void
}

export interface DatabaseSizeWarningOptions {
  readonly userDataDir: string
  /**
   * Asked again for each measurement, because the path can change while the app runs. Null gives
   * an unknown size.
   */
  readonly getDbPath: () => string | null
  readonly logger: Logger
}

export function createDatabaseSizeWarning(options: DatabaseSizeWarningOptions): DatabaseSizeWarning {
  const { userDataDir, getDbPath, logger } = options
  const settings = createOverrideSettingsFile<DatabaseSizeWarningSettings>({
    filePath: () => path.join(userDataDir, 'database-size-warning.json'),
    defaults: DEFAULTS,
    normalize: normalizeDatabaseSizeWarningSettings,
    log: logger,
    label: 'database size warning',
  })
  const listeners = new Listeners<[DatabaseSizeWarningStatus]>('database size', logger)
  // Null means not known, which differs from zero bytes. It stays so until checkAtStartup has
  // stored a result.
  let startupStatus: DatabaseSizeStatus = { databaseBytes: null }

  function state(): DatabaseSizeWarningState {
    const { value, isCustomized } = settings.readState()
    return { ...value, isCustomized, defaultThresholdGiB: DEFAULT_DATABASE_SIZE_WARNING_THRESHOLD_GIB }
  }

  // Reads startupStatus when called, so it joins the latest startup size with the settings as they
  // are now.
  const getStatus = () => ({ ...startupStatus, ...state() })

  // Listeners get the size with the settings, the caller only the settings. It has to run after
  // the write, since both are read back from the settings file object.
  function announce(): DatabaseSizeWarningState {
    listeners.call(getStatus())
    return state()
  }

  return {
    getStatus,
    measure: () => collectDatabaseSizeWarningStatus(getDbPath()),
    setSettings(value) {
      const result = parseDatabaseSizeWarningSettingsPatch(value)
      // The return narrows result to the branch that has a patch, which the next step needs.
      if ('error' in result) return throwIpcError('INVALID_PARAMS', result.error)
      settings.writePatch(result.patch)
      return announce()
    },
    resetSettings() {
      settings.reset()
      return announce()
    },
    async checkAtStartup() {
      const dbPath = getDbPath()
      const status = await collectDatabaseSizeWarningStatus(dbPath)
      // The database may have been switched while its files were measured. The size would then
      // belong to the earlier one, so it is neither stored, logged nor announced.
      if (getDbPath() !== dbPath) return
      startupStatus = status
      logger.info('database size warning startup check completed', status)
      announce()
    },
    onChanged: (listener) => listeners.add(listener),
  }
}

/** Serves the storage settings page. The answer takes the handlers away again. */
export function registerDatabaseSizeWarning(router: Router, sizeWarning: DatabaseSizeWarning): () => void {
  const channels = databaseChannels.localDb.databaseSizeWarning
  // The four handlers and the change listener are collected here, so that one call ends them
  // together.
  const stops = createStops()
  stops.add(
    router.handle(channels.getStatus, () => sizeWarning.getStatus()),
    router.handle(channels.measure, () => sizeWarning.measure()),
    router.handle(channels.setSettings, (_caller, patch) => sizeWarning.setSettings(patch)),
    router.handle(channels.resetSettings, () => sizeWarning.resetSettings()),
    sizeWarning.onChanged((status) => router.push(channels.onChanged, status)),
  )
  return stops.dispose
}

/** The database with the files that SQLite keeps beside it. Whatever can't be read counts as not there. */
async function collectDatabaseSizeWarningStatus(dbPath: string | null): Promise<DatabaseSizeStatus> {
  if (!dbPath) return { databaseBytes: null }
  const sizes = await Promise.all(
    ['', ...DB_SIDECAR_SUFFIXES].map(async (suffix) => {
      // A failed stat becomes null instead of rejecting, so one absent sidecar does not spoil the
      // whole measurement.
      const status = await fs.promises.stat(dbPath + suffix).catch(() => null)
      return status?.isFile() ? status.size : null
    }),
  )
  // Compares with null, so an empty file still counts as known. With 4096 bytes in the database,
  // 1024 in one sidecar and no other file the sum is 5120; with no file at all the answer is null,
  // not 0.
  const known = sizes.filter((size) => size !== null)
  return { databaseBytes: known.length ? known.reduce((sum, size) => sum + size, 0) : null }
}

function parseDatabaseSizeWarningSettingsPatch(
  value: unknown,
): { readonly patch: Partial<DatabaseSizeWarningSettings> } | { readonly error: string } {
  // An array gets past this check, but has neither field and ends at the last error below.
  if (typeof value !== 'object' || value === null) return { error: 'database size warning settings payload required' }
  const { thresholdGiB, disabled } = value as Record<string, unknown>
  // Undefined means that the field was left out. Null does not, and is refused.
  if (thresholdGiB !== undefined && !isThreshold(thresholdGiB)) {
    return { error: `thresholdGiB must be between ${MIN_THRESHOLD_GIB} and ${MAX_THRESHOLD_GIB}` }
  }
  if (disabled !== undefined && typeof disabled !== 'boolean') return { error: 'disabled must be a boolean' }
  if (thresholdGiB === undefined && disabled === undefined) return { error: 'at least one setting is required' }
  // Spreading false adds no key, so the patch names only what was given and an absent field can't
  // overwrite a stored one with undefined.
  return { patch: { ...(thresholdGiB !== undefined && { thresholdGiB }), ...(disabled !== undefined && { disabled }) } }
}

/**
 * Never fails on odd content: each field falls back by itself. A threshold of 2000 with disabled
 * true becomes 5 with disabled true.
 */
export function normalizeDatabaseSizeWarningSettings(value: unknown): DatabaseSizeWarningSettings {
  const { thresholdGiB, disabled } = (typeof value === 'object' && value !== null ? value : {}) as Record<
    string,
    unknown
  >
  return {
    thresholdGiB: isThreshold(thresholdGiB) ? thresholdGiB : DEFAULTS.thresholdGiB,
    disabled: typeof disabled === 'boolean' ? disabled : DEFAULTS.disabled,
  }
}

/**
 * Both bounds are allowed, and so are fractions such as 2.5. NaN fails both comparisons.
 */
function isThreshold(value: unknown): value is number {
  return typeof value === 'number' && value >= MIN_THRESHOLD_GIB && value <= MAX_THRESHOLD_GIB
}
