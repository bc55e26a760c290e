/** Conversations that the agents' own programs have kept, listed and imported. */
export const pastSessionChannels = {}
