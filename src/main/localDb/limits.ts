// Values that bound the database's work.

/** Requests handed to the worker at once. Few, so that an urgent one never waits behind a long row of others. */
export const MAX_REQUESTS_IN_FLIGHT = 16
export const MAX_BACKGROUND_IN_FLIGHT = 1
export const MAX_QUEUED_REQUESTS = 20_000
export const MAX_QUEUED_BACKGROUND = 5_000
export const RPC_TIMEOUT_MS = 60_000
/** A timer that fires this late has slept with the machine. */
export const TIMER_DELAY_AFTER_SLEEP_MS = 5_000

/** What has lost its worker this often may well be what ends it. */
export const MAX_REQUEST_TRIES = 3
/** A database whose worker ends again and again is not opened for ever. */
export const MAX_REOPENINGS = 5
export const REOPENINGS_WITHIN_MS = 60_000

/** How long a client that is given up may still finish what it was asked before. */
export const DRAIN_MS = 3_000

export const MAX_CACHED_STATEMENTS = 256
/** A power failure loses at most the writes of this time; a killed process loses none. */
export const FLUSH_AFTER_WRITE_MS = 1_000

export const SCHEMA_LEASE_WAIT_MS = 30_000
/** How long an older process, such as the one that an update replaces, may take to let go of the database. */
export const SCHEMA_IN_USE_WAIT_MS = 10_000
export const SCHEMA_LEASE_POLL_MS = 50

export const MAX_ISO_BACKUPS = 5
export const BACKUP_DISK_MARGIN_BYTES = 64 * 1024 * 1024
const MIN_BACKUP_BUDGET_BYTES = 1024 * 1024 * 1024
/** What all backups of a database may take together. */
export const isoBackupTotalBudgetBytes = (databaseBytes: number) => Math.max(2 * databaseBytes, MIN_BACKUP_BUDGET_BYTES)
/** A request that takes longer, its wait included, is in the log. */
export const SLOW_REQUEST_MS = 40
/** All of so much time are one line. */
export const SLOW_REQUESTS_LOG_MS = 1000

/** Nobody reads a longer answer in a chat, and a service that gets more at once takes it for spam. */
export const MAX_OUTBOX_CHUNKS = 32
