/** The roles of stored messages. A reader meets others too: peers and older versions write their own. */
export const MESSAGE_ROLES = [
  'user',
  'assistant',
  'thinking',
  'tool_use',
  'tool_result',
  /** A picture that a tool has made. */
  'image',
  'ask_user',
  'plan_review',
  'error',
  /** Of what came before, the agent knows only a summary, and after a clear nothing at all. */
  'compact_boundary',
  'agent_switch',
  'context_rebuild',
  /** What another agent has found in the changes. */
  'review_run',
  /** How the app learns a skill. */
  'learn_run',
  /** What an agent has noted in the memory that all share. */
  'memory_change',
  /** With what the user has let a subagent go on. */
  'task_prompt',
  'message_tombstone',
  'lease',
] as const

export type MessageRole = (typeof MESSAGE_ROLES)[number]

/** Roles whose text a conversation search looks through. */
export const SEARCHED_MESSAGE_ROLES = ['user', 'assistant', 'ask_user', 'plan_review'] as const satisfies MessageRole[]

/** Roles that can be a session's preview in lists. */
export function isPreviewRole(role: string): role is 'user' | 'assistant' {
  return role === 'user' || role === 'assistant'
}
