/** How much of a subscription is used. */
export const accountUsageChannels = {}
