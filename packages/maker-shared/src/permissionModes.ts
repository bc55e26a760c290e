/** What an agent may do without asking, from the least to the most. Not every agent offers all of them. */
export const PERMISSION_MODES = ['ask', 'acceptEdits', 'auto', 'bypassPermissions'] as const

export type PermissionMode = (typeof PERMISSION_MODES)[number]

interface ModeRules {
  /** Writes in its folders unasked. */
  readonly edits: boolean
  /** Who settles what else it wants to do. The reviewer hands on to the user what he can't settle. */
  readonly decides: 'user' | 'reviewer' | 'nobody'
}

const RULES: Readonly<Record<PermissionMode, ModeRules>> = {
  ask: { edits: false, decides: 'user' },
  acceptEdits: { edits: true, decides: 'user' },
  auto: { edits: false, decides: 'reviewer' },
  bypassPermissions: { edits: true, decides: 'nobody' },
}

/** What a mode lets agents do. One that nobody knows allows the least. */
export const rulesOfMode = (mode: string): ModeRules =>
  Object.hasOwn(RULES, mode) ? RULES[mode as PermissionMode] : RULES.ask
