/** Search through all that was said. */
export const conversationSearchChannels = {}
