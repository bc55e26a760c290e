/** What an agent may do without asking, from the least to the most. Not every agent offers all of them. */
export const PERMISSION_MODES = ['ask', 'acceptEdits', 'auto', 'bypassPermissions'] as const

export type PermissionMode = (typeof PERMISSION_MODES)[number]
