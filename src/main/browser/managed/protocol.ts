import type { ProxyCredentials } from './proxyPassword'

/** How the host wants its browser. Not on a command line, which others can read: it may hold the proxy's password. */
export interface LaunchOrder {
  readonly program: string
  readonly userDataDir: string
  readonly args: readonly string[]
  readonly env: Readonly<Record<string, string>>
  readonly proxy?: ProxyCredentials
}

/** What the host says beside the calls of the page engine. */
export type ManagedOrder = { readonly managed: 'start'; readonly order: LaunchOrder } | { readonly managed: 'close' }

/** What the process with the browser tells beside the events of the page engine. */
export type ManagedEvent =
  | { readonly managed: 'running'; readonly pid: number }
  | { readonly managed: 'failed'; readonly message: string; readonly complaints: string }
  /** How many are open, those that only the user has opened among them. */
  | { readonly managed: 'pages'; readonly count: number }
  /** Somebody has used mouse or keys there. */
  | { readonly managed: 'touched'; readonly tabId: string }
  /** The proxy doesn't take its password. */
  | { readonly managed: 'proxy-refused' }
