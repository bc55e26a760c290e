import { request } from './define'

/** The app's own tools, as the user switches them: "code" is what a compiler knows of it. */
export const TOOL_GROUPS = [
  'documents',
  'media',
  'web',
  'browser',
  'android',
  'computer',
  'code',
  'sessions',
  'teams',
  'schedules',
] as const
export type ToolGroup = (typeof TOOL_GROUPS)[number]

export const TOOL_SERVER_TRANSPORTS = ['http', 'sse'] as const
export type ToolServerTransport = (typeof TOOL_SERVER_TRANSPORTS)[number]

/** A server of tools that the user has added. What its headers say lies in the secret store. */
export interface CustomToolServer {
  readonly id: string
  readonly name: string
  readonly transport: ToolServerTransport
  readonly url: string
  readonly headerNames: readonly string[]
  readonly hasToken: boolean
}

export interface CustomToolServerInput {
  readonly name: string
  readonly transport: ToolServerTransport
  readonly url: string
  /** One without a value keeps the value that it has. */
  readonly headers: readonly { readonly name: string; readonly value?: string }[]
  /** Missing: it stays as it is. Null: there is none any more. */
  readonly token?: string | null
}

export interface SavedToolServer {
  readonly server: CustomToolServer
  /** False: the computer keeps no secrets for the app now, so the server will refuse its calls. */
  readonly isSecretKept: boolean
}

export type ToolServerCheck =
  { readonly ok: true; readonly tools: readonly string[] } | { readonly ok: false; readonly message: string }

/** The app's own tools and the user's servers. */
export const toolServerChannels = {
  toolServers: {
    list: request<() => readonly CustomToolServer[]>('maker:custom-mcp:list'),
    create: request<(server: CustomToolServerInput) => SavedToolServer>('maker:custom-mcp:create'),
    /** Null when it is gone. */
    update: request<(id: string, server: CustomToolServerInput) => SavedToolServer | null>('maker:custom-mcp:update'),
    remove: request<(id: string) => void>('maker:custom-mcp:remove'),
    /** Asks the server which tools it has. */
    check: request<(id: string) => ToolServerCheck>('maker:custom-mcp:check'),
  },
  toolGroups: {
    /** Those that the agents get in a project. */
    list: request<(folder: string) => readonly ToolGroup[]>('maker:plugins:list'),
    setEnabled: request<(folder: string, group: ToolGroup, isEnabled: boolean) => void>('maker:plugins:set-enabled'),
    /** Those that the agents get in no project, whatever is chosen there. */
    listOffEverywhere: request<() => readonly ToolGroup[]>('maker:plugins:list-off-everywhere'),
    setEnabledEverywhere: request<(group: ToolGroup, isEnabled: boolean) => void>(
      'maker:plugins:set-enabled-everywhere',
    ),
  },
}
