/** For what the settings show, while adb has its server already. */
export const STATUS_MS = 5_000
/** A first start makes keys and looks for devices. */
export const COLD_START_MS = 20_000
export const COLD_START_POLL_MS = 300
export const CALL_MS = 20_000
export const DOWNLOAD_MS = 5 * 60_000
export const MAX_DOWNLOAD_BYTES = 64 * 1024 * 1024
export const MAX_UNPACKED_BYTES = 64 * 1024 * 1024
export const MAX_OUTPUT_BYTES = 64 * 1024 * 1024
export const ARTIFACTS_KEPT_MS = 24 * 3_600_000
export const ARTIFACT_CLEANING_MS = 3_600_000
