/** Models that run on this computer. */
export const localModelChannels = {}
