import { LocalPreference } from './LocalPreference'

/** Whether the user wants detailed logs. The host has to be told after each start. */
export const debugLog = new LocalPreference<boolean>('marnu.debugLog', (stored) => stored === true)
