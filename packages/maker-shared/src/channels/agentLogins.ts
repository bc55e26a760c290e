/** The logins and homes of the agents' own programs. */
export const agentLoginChannels = {}
