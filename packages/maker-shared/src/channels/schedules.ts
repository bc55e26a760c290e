/** Work that starts by itself. */
export const scheduleChannels = {}
