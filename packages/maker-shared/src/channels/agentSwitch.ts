/** A running session that goes on with another agent. */
export const agentSwitchChannels = {}
