import type { AgentKind } from '../agentKinds'

/** What an installation on a host tells while it goes on. */
export type InstallEvent =
  | { readonly kind: 'probe' | 'install-done' }
  | { readonly kind: 'install-dir'; readonly path: string }
  | {
      readonly kind: 'node-cached' | 'node-install-start' | 'node-install-done' | 'already-installed' | 'ready'
      readonly version: string
    }
  | { readonly kind: 'node-download'; readonly url: string }
  | { readonly kind: 'node-extract'; readonly basename: string }
  | { readonly kind: 'install-start'; readonly pkg: string }
  | { readonly kind: 'install-log'; readonly line: string }
  | { readonly kind: 'error'; readonly message: string }

/** One that the app has begun by itself, because a session needs it. */
export interface HostInstall {
  readonly hostId: string
  readonly agentKind: AgentKind
  readonly event: InstallEvent
}

const MAX_LINES = 500
const MAX_LINE_LENGTH = 500

/** The log of the installations on a host with one event more. Each look at the host begins anew. */
export function addToInstallLog(log: readonly string[], event: InstallEvent): readonly string[] {
  const before = event.kind === 'probe' ? [] : log.slice(1 - MAX_LINES)
  return [...before, logLine(event).slice(0, MAX_LINE_LENGTH)]
}

/** The texts stand below each other. */
function logLine(event: InstallEvent): string {
  switch (event.kind) {
    case 'probe':
      return '[probe] starting…'
    case 'install-dir':
      return `[dir]   ${event.path}`
    case 'node-cached':
      return `[node]  cached ${event.version} (reusing)`
    case 'node-install-start':
      return `[node]  downloading bundled Node v${event.version}…`
    case 'node-download':
      return `[node]  ${event.url}`
    case 'node-extract':
      return `[node]  extracting ${event.basename}`
    case 'node-install-done':
      return `[node]  ready (${event.version})`
    case 'already-installed':
      return `[skip]  already installed (${event.version})`
    case 'install-start':
      return `[npm]   installing ${event.pkg}`
    case 'install-log':
      return `[npm]   ${event.line}`
    case 'install-done':
      return '[npm]   done'
    case 'ready':
      return `[done]  ${event.version}`
    case 'error':
      return `[ERR]   ${event.message}`
  }
}
