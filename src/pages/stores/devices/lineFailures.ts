import { extractIpcError } from '../../ipcError'

const OF_THE_LINE: ReadonlySet<string | undefined> = new Set([
  'DEVICE_LINK_UNAVAILABLE',
  'DEVICE_LINK_NOT_CONNECTED',
  'DEVICE_LINK_BUSY',
  'DEVICE_LINK_STANDBY',
  'DEVICE_LINK_DEVICE_OFFLINE',
  'DEVICE_LINK_TIMEOUT',
  'DEVICE_LINK_DEVICE_UNRESPONSIVE',
])

/** The line has failed, and not the other computer. Whether that has done what it was asked nobody knows. */
export const hasLineFailed = (failure: unknown): boolean => OF_THE_LINE.has(extractIpcError(failure)?.code)
