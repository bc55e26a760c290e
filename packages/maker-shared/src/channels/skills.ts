/** Skills that every agent can use. */
export const skillChannels = {}
