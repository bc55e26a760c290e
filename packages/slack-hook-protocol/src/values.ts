// What relay and desktop have agreed on word for word.

export const RELAY_PROVIDERS = ['slack', 'telegram', 'x'] as const
export type RelayProvider = (typeof RELAY_PROVIDERS)[number]

/** Those whose binding begins with a link that the user opens. */
export const LINKED_PROVIDERS = ['telegram', 'x'] as const
export type LinkedProvider = (typeof LINKED_PROVIDERS)[number]

export const PROTOCOL_VERSION = 1
export const MAX_ATTACHMENTS = 10

export const TASK_ACK_RESULTS = ['accepted', 'queued', 'rejected'] as const
export const TASK_REJECT_REASONS = [
  'busy',
  'unknown-workspace',
  'session-unusable',
  'no-credentials',
  'invalid',
] as const
export const TURN_STATUSES = ['done', 'error', 'aborted', 'cancelled'] as const
export const QUERY_KINDS = ['workspaces', 'models', 'sessions', 'session-new'] as const
export const PREFS_PATCH_FIELDS = ['model', 'effort', 'agentKind', 'permissionMode'] as const

export const HOOK_FEATURE_LIFECYCLE_ANNOUNCEMENT = 'lifecycle'
/** The relay serves several Slack workspaces for one desktop. */
export const HOOK_FEATURE_MULTI_TEAM = 'multi-team'
export const HOOK_FEATURE_SLACK_COMMUNICATIONS = 'slack-communications'
/** The relay offers to bind an account of the provider. */
export const HOOK_FEATURE_BIND = 'bind'
export const HOOK_FEATURE_PROVIDER_BEHAVIOR = 'behavior'
export const HOOK_FEATURE_TELEGRAM_PROGRESS_OPS = 'progress-ops'
export const HOOK_FEATURE_TELEGRAM_CARD_OPS = 'card-ops'
/** Each end of a turn is acknowledged; until then the desktop repeats it. */
export const HOOK_FEATURE_DELIVERY_ACKS = 'delivery-acks'

export const HOOK_BIND_REASON_NOT_INSTALLED = 'app-not-installed'
export const MESSAGE_OP_ERROR_RATE_LIMITED = 'rate-limited'

export const TELEGRAM_EMOJI_REACTIONS = ['off', 'status'] as const
export const TELEGRAM_REPLY_QUOTE_DM = ['off', 'always'] as const
export const TELEGRAM_REPLY_QUOTE_GROUP = ['off', 'always'] as const
export const TELEGRAM_GROUP_ACTIVATION_ALWAYS = 'always'
