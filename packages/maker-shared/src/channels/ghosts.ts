import type { GhostConsentRequest, InspectedGhost } from '../ghosts/permissions'
import type { GhostState, InstalledGhostView } from '../ghosts/types'
import { push, request, sync } from './define'

/** What must still hold when a package takes the place of an installed one. */
export interface ExpectedGhost {
  readonly expectedInstalledInstanceId: string
  readonly expectedInstalledApproval: string
}

/** Plug-ins: what is installed, and what the user does with it. All are named by their keys. */
export const ghostChannels = {
  ghosts: {
    listSync: sync<() => readonly InstalledGhostView[]>('ghosts:list', asList, []),
    onChanged: push<{ readonly ghosts: readonly InstalledGhostView[] }>('ghosts:changed'),
    pickFile: request<() => { readonly canceled: true } | { readonly filePath: string }>('ghosts:pick-file'),
    inspect: request<(filePath: string, expected?: ExpectedGhost) => InspectedGhost>('ghosts:inspect'),
    /** Asks the user first. Another package than the inspected one is refused. */
    install:
      request<
        (
          filePath: string,
          options: { readonly enable: boolean; readonly expectedPackageSha256: string },
        ) => { readonly ghost: InstalledGhostView }
      >('ghosts:install'),
    update:
      request<
        (
          filePath: string,
          options: ExpectedGhost & { readonly expectedPackageSha256: string },
        ) => { readonly ghost: InstalledGhostView }
      >('ghosts:update'),
    uninstall: request<(key: string) => void>('ghosts:uninstall'),
    setEnabled:
      request<(key: string, isEnabled: boolean, approval: string) => InstalledGhostView>('ghosts:set-enabled'),
    /** Starts its logic anew, also after too many crashes. */
    reload: request<(key: string) => { readonly state: GhostState }>('ghosts:reload'),
    states: request<() => Readonly<Record<string, GhostState>>>('ghosts:states'),
    onStates: push<Readonly<Record<string, GhostState>>>('ghosts:states-changed'),
    /** The window shows the question and answers it. */
    onConsentRequested: push<GhostConsentRequest>('ghosts:install-consent:requested'),
    onConsentDismissed: push<{ readonly requestId: string }>('ghosts:install-consent:dismissed'),
    resolveConsent: request<
      (answer: { readonly requestId: string; readonly confirmed: boolean }) => { readonly handled: boolean }
    >('ghosts:install-consent:resolve'),
  },
}

function asList(value: unknown): readonly InstalledGhostView[] | undefined {
  return Array.isArray(value) ? value : undefined
}
