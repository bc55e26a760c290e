/** Some subagents take messages only from the agent that began them, so that one is asked to pass this on. */
export const resumeRequest = (tool: string, subagent: string, prompt: string): string =>
  `The user has more for your subagent ${subagent}. Pass this on with ${tool}, word for word, and leave the work to it:\n\n${prompt}`
