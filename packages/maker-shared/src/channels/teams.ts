/** Teams of agents. */
export const teamChannels = {}
