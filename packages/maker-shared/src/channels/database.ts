import { push, request } from './define'

/** What the database of the active owner takes on disk; null while that is unknown. */
export interface DatabaseSizeStatus {
  readonly databaseBytes: number | null
}

export interface DatabaseSizeWarningSettings {
  /** The size above which the app warns, in GiB (2^30 bytes). */
  readonly thresholdGiB: number
  readonly disabled: boolean
}

export interface DatabaseSizeWarningState extends DatabaseSizeWarningSettings {
  readonly isCustomized: boolean
  readonly defaultThresholdGiB: number
}

/** The size as the start found it, together with the settings that say what to make of it. */
export type DatabaseSizeWarningStatus = DatabaseSizeStatus & DatabaseSizeWarningState

export const databaseChannels = {
  localDb: {
    databaseSizeWarning: {
      getStatus: request<() => DatabaseSizeWarningStatus>('database-size-warning:get-status'),
      /** Looks at the files anew. */
      measure: request<() => DatabaseSizeStatus>('database-size-warning:measure'),
      setSettings: request<(patch: Partial<DatabaseSizeWarningSettings>) => DatabaseSizeWarningState>(
        'database-size-warning:set-settings',
      ),
      resetSettings: request<() => DatabaseSizeWarningState>('database-size-warning:reset-settings'),
      onChanged: push<DatabaseSizeWarningStatus>('database-size-warning:changed'),
    },
  },
}
