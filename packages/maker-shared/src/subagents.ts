import type { AgentMeta } from './agentEvents'

const TRANSCRIPT_UUID = /^[0-9a-f]{8}(-[0-9a-f]{4}){3}-[0-9a-f]{12}$/i

/** The tool call whose subagent said this. Older transcripts name the message before it in the same field. */
export function parentToolUseIdOf(meta: AgentMeta): string | undefined {
  const parent = meta.parentToolUseId ?? meta.parentUuid
  return typeof parent === 'string' && parent && !TRANSCRIPT_UUID.test(parent) ? parent : undefined
}
