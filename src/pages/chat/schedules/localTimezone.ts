/**
 * Asks the runtime for its time zone anew at each call, by name, such as Asia/Tokyo.
 */
export const localTimezone = () => Intl.DateTimeFormat().resolvedOptions().timeZone
