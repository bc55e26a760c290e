/** Something a running turn asks the user. */
export type InteractionRequest =
  | PermissionRequest
  | UserQuestionRequest
  | PlanReviewRequest
  | FolderTrustRequest
  | InputHandoffRequest
  | PluginSetupRequest

interface RequestBase {
  /** Unique within the session. */
  readonly requestId: string
  readonly toolUseId?: string
  readonly metadata?: Readonly<Record<string, unknown>>
}

export interface PermissionRequest extends RequestBase {
  readonly kind: 'permission'
  readonly toolName: string
  readonly input: Readonly<Record<string, unknown>>
  readonly title?: string
  readonly description?: string
  /** Permission updates that the user may accept for the rest of the session. */
  readonly suggestions?: readonly PermissionUpdate[]
}

/** Marks the questions of the app itself, whose title and description are its own words, and not an agent's. */
export const HOST_OWNED_CONFIRMATION = 'marnu-host'

export const isHostOwned = ({ metadata }: PermissionRequest): boolean =>
  metadata?.hostOwnedConfirmation === HOST_OWNED_CONFIRMATION

/** What only the user at this very computer can allow: elsewhere not all of it can be seen. */
export const isForDesk = ({ metadata }: InteractionRequest): boolean => metadata?.isForDesk === true

export interface UserQuestionRequest extends RequestBase {
  readonly kind: 'ask_user_question'
  readonly questions: readonly UserQuestion[]
  /** An asynchronous question does not hold the turn. */
  readonly delivery?: 'async'
}

export interface UserQuestion {
  readonly question: string
  readonly header?: string
  readonly id?: string
  readonly options?: readonly { readonly label: string; readonly description?: string }[]
  readonly multiSelect?: boolean
  /** The answer is a secret: pages mask it, and no row and no search text holds it. */
  readonly isSecret?: boolean
}

export interface PlanReviewRequest extends RequestBase {
  readonly kind: 'plan_review'
  readonly plan: string
  readonly planFilePath: string
}

/** A program that a project's own settings start without anybody asking for it, or a text that the agent would follow. */
export interface FolderProgram {
  readonly kind:
    | 'hook'
    | 'mcp_server'
    | 'helper'
    | 'import'
    | 'permission_rule'
    | 'instructions'
    | 'own_extension'
    | 'unread'
  /** The event of a hook, the name of a server, the setting of a helper. */
  readonly name: string
  /** The command line, the address or the rule, as it stands in the file. */
  readonly command: string
  /** The file that asks for it, below the folder. */
  readonly source: string
}

/** Whether what a folder brings along may run. Asked once for each folder, and again when that has changed. */
export interface FolderTrustRequest extends RequestBase {
  readonly kind: 'folder_trust'
  readonly folder: string
  readonly programs: readonly FolderProgram[]
  /** It was allowed before, and something else stands there now. */
  readonly hasChanged: boolean
}

/** What only a person may type, such as a password. The agent waits and sees nothing of it. */
export interface InputHandoffRequest extends RequestBase {
  readonly kind: 'input_handoff'
  /** In the words of the agent, or of the program that asks. */
  readonly purpose: string
  /** Where it goes: the page's address up to its path, or the program's command line. */
  readonly site: string
  /** A program asks that an agent has started. It is typed where the question stands, and goes to that program alone. */
  readonly program?: { readonly isSecret: boolean }
  /** The tab beside the conversation; without one the page lies in the window of the agents' browser. */
  readonly tabId?: string
  /** There a script of the agent could hear what is typed. A page beside the conversation says so itself. */
  readonly isScripted?: boolean
}

/**
 * A plug-in needs a key or a login before it can work. What it is, pages ask the host for, and there they send it: nothing of
 * it is part of the conversation. It ends by itself once the plug-in has all.
 */
export interface PluginSetupRequest extends RequestBase {
  readonly kind: 'plugin_setup'
  readonly ghostKey: string
  readonly ghostName: string
}

export interface PermissionUpdate {
  readonly type: string
  readonly rules?: readonly { readonly toolName: string; readonly ruleContent?: string }[]
  readonly behavior?: 'allow' | 'deny' | 'ask'
  readonly destination?: string
  readonly [field: string]: unknown
}

export type InteractionDecision =
  | {
      readonly kind: 'permission'
      readonly behavior: 'allow'
      readonly updatedInput?: Readonly<Record<string, unknown>>
      readonly permissionUpdates?: readonly PermissionUpdate[]
    }
  | { readonly kind: 'permission'; readonly behavior: 'deny'; readonly reason?: string }
  | {
      readonly kind: 'ask_user_question'
      /** Maps the question's text to the chosen label or the typed answer. */
      readonly answers: Readonly<Record<string, string>>
      readonly dismissed?: boolean
    }
  | {
      readonly kind: 'plan_review'
      readonly behavior: 'allow' | 'deny'
      readonly reason?: string
      readonly dismissed?: boolean
    }
  | {
      /** Of a hand-off, "allow" says that the user has typed it. */
      readonly kind: 'folder_trust' | 'input_handoff' | 'plugin_setup'
      readonly behavior: 'allow' | 'deny'
      /** Why there is no answer of the user's. */
      readonly reason?: string
    }
