import type { StartClaudeQuery } from './protocol'

/** It is large, and many runs of the app never need it. */
export async function loadSdk(): Promise<StartClaudeQuery> {
  const { query } = await import('@anthropic-ai/claude-agent-sdk')
  return query as unknown as StartClaudeQuery
}
