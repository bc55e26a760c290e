/** Runs of subagents and what they did. */
export const subagentChannels = {}
