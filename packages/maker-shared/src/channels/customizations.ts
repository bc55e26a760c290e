/** Skills, commands, subagents, hooks and servers of a folder, and how they carry over between agents. */
export const customizationChannels = {}
