/** Tokens, costs and limits, of turns up to months. */
export const spendingChannels = {}
