import { push, request } from './define'

/** "rsb-webview": tabs beside the conversation. "external": a browser with a window and logins of its own. */
export const BROWSER_BACKEND_KINDS = ['rsb-webview', 'external'] as const
export type BrowserBackendKind = (typeof BROWSER_BACKEND_KINDS)[number]

/** What the settings show of the browser that agents use. */
export interface AgentBrowserState {
  readonly active: BrowserBackendKind
  /** The logins of the user's own browser are copied into that of the agents. */
  readonly useRealProfile: boolean
  /** The browser whose logins are, or would be, copied. Null: there is none, or agents browse where none can be used. */
  readonly source: string | null
  readonly copiedAt: number | null
  /** Some sites may want a new login all the same. */
  readonly isCopyPartial: boolean
  /** The browser with its own window runs. */
  readonly isRunning: boolean
  readonly userBrowser: UserBrowserAccess
}

/** Agents may use the browser that the user has open. */
export interface UserBrowserAccess {
  readonly enabled: boolean
  /** Empty where the browser is to be found by itself. */
  readonly address: string
}

export interface AgentBrowserHealth {
  readonly status: 'ready' | 'no-browser' | 'no-window' | 'proxy-refused' | 'failed'
  /** What the browser itself said. */
  readonly message?: string
}

export const agentBrowserChannels = {
  agentBrowser: {
    getState: request<() => AgentBrowserState>('agent-browser:get-state'),
    onChanged: push('agent-browser:changed'),
    setKind:
      request<
        (choice: { readonly kind: BrowserBackendKind }) => { readonly ok: true; readonly active: BrowserBackendKind }
      >('agent-browser:set-kind'),
    /** Copies the logins, or deletes the copy. */
    setUseRealProfile: request<
      (choice: { readonly enabled: boolean }) => { readonly ok: true; readonly enabled: boolean }
    >('agent-browser:set-use-real-profile'),
    /** Answers the address as it is understood. */
    setUserBrowser: request<(choice: UserBrowserAccess) => UserBrowserAccess>('agent-browser:set-user-browser'),
    /** Agents begin anew, without any login. */
    reset: request<() => { readonly ok: true; readonly active: BrowserBackendKind }>('agent-browser:reset'),
    getHealth: request<() => AgentBrowserHealth>('agent-browser:get-health'),
    /** Ends the browser, copies the logins anew where they are wanted, and forgets earlier failures. */
    recover: request<() => AgentBrowserHealth>('agent-browser:recover'),
    /** Whether the system lets the app read the user's browser. */
    probeSourceRead: request<() => { readonly readable: boolean }>('agent-browser:probe-source-read'),
  },
}
