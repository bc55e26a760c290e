/** What Claude Code answers in place of a tool that the user has stopped, and what those of the others say last. */
const STOPPED = /^The user doesn't want to proceed with this tool use\.|(?:^|\n)(?:Command|Operation) aborted$/

/** Whether this whole result of a tool says that the user has stopped it. The beginning of a long one can't tell. */
export const saysStopped = (result: string): boolean => STOPPED.test(result)
