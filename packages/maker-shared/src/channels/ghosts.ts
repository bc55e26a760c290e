import type { GhostConsentRequest, InspectedGhost } from '../ghosts/permissions'
import type { GhostTaskConfig } from '../ghosts/taskConfig'
import type { GhostState, InstalledGhostView } from '../ghosts/types'
import type { GhostComposerEntry, GhostSuggestions, RestorableGhost } from '../ghosts/views'
import { push, request } from './define'

/** What must still hold when a package takes the place of an installed one. */
export interface ExpectedGhost {
  readonly expectedInstalledInstanceId: string
  readonly expectedInstalledApproval: string
}

/** Plug-ins: what is installed, and what the user does with it. All are named by their keys. */
export const ghostChannels = {
  ghosts: {
    list: request<() => readonly InstalledGhostView[]>('ghosts:list'),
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
    /** What can be called in a folder, and what is switched off there. Another one after `onChanged`. */
    composerEntries: request<(workingDir?: string) => readonly GhostComposerEntry[]>('ghosts:composer-list'),
    /** The keys of those that are switched off in a folder's project. */
    listDisabledIn: request<(workingDir: string) => readonly string[]>('ghosts:workdir-prefs:list'),
    setDisabledIn:
      request<(workingDir: string, key: string, isDisabled: boolean) => { readonly disabled: boolean }>(
        'ghosts:workdir-prefs:set',
      ),
    suggestions: request<() => GhostSuggestions>('ghosts:recommendations'),
    /** The user has called it. Answers the keys of those that he used, the latest first. */
    markUsed: request<(key: string) => { readonly ids: readonly string[] }>('ghosts:mark-used'),
    /** With which agent and model its tasks run. */
    readTaskConfig: request<(key: string) => GhostTaskConfig>('ghosts:errand-prefs:read'),
    setTaskConfig:
      request<(key: string, config: GhostTaskConfig | null) => { readonly config: GhostTaskConfig }>(
        'ghosts:errand-prefs:set',
      ),
    /** Asks the user whether it may start tasks of its own. */
    requestTaskApproval: request<(key: string) => { readonly granted: boolean }>('ghosts:request-task-approval'),
    withdrawTaskApproval: request<(key: string) => void>('ghosts:withdraw-task-approval'),
    /** Those that came with the app and were removed. */
    listRestorable: request<() => readonly RestorableGhost[]>('ghosts:builtin-status'),
    restoreBuiltin: request<(ghostId: string) => void>('ghosts:restore-builtin'),
    acknowledgeRetirement: request<(key: string) => void>('ghosts:acknowledge-retirement'),
    /** The window shows the question and answers it. */
    onConsentRequested: push<GhostConsentRequest>('ghosts:install-consent:requested'),
    onConsentDismissed: push<{ readonly requestId: string }>('ghosts:install-consent:dismissed'),
    resolveConsent: request<
      (answer: { readonly requestId: string; readonly confirmed: boolean }) => { readonly handled: boolean }
    >('ghosts:install-consent:resolve'),
  },
}
