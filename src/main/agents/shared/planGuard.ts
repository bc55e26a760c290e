/** The app's own tools that write documents. */
export const writesDocuments = (toolName: string): boolean => /^mcp__marnu_docs__(?:make|render)_/.test(toolName)

export const PLANNING_REFUSAL = 'You are planning: files are not changed before the user has approved the plan.'
