import type { GhostSetupAssessment, GhostSetupField, GhostSetupItem, GhostSetupStatus } from '../ghosts/setup'
import { push, request } from './define'

export interface GhostSetupView {
  readonly assessment: GhostSetupAssessment
  readonly status: GhostSetupStatus
  /** All that the user can give the plug-in, also what it does without. */
  readonly items: readonly GhostSetupItem[]
}

/** An action of the set-up that the page has shown. */
export interface GhostSetupCommand {
  readonly ghostKey: string
  readonly actionId: string
  readonly expectedRevision: number
}

/** The field holds something that can't be what it asks for. */
export type GhostSubmitResult = { readonly ok: true } | { readonly ok: false; readonly field: GhostSetupField['id'] }

export type GhostConnectResult =
  | { readonly status: 'connected' | 'cancelled' | 'late' }
  | { readonly status: 'failed'; readonly message: string }
  /** Another program waits where the service leads back to. */
  | { readonly status: 'port_in_use'; readonly port: number; readonly program: string | null }

/** Keys and logins of plug-ins. Only the app's own windows may ask: what is typed there reaches the secret store alone. */
export const ghostSetupChannels = {
  ghostSetup: {
    /** With the id of a question, what that one asks for. */
    read: request<(ghostKey: string, requestId?: string) => GhostSetupView>('ghost-setup:read'),
    submit:
      request<(command: GhostSetupCommand, values: Readonly<Record<string, string>>) => GhostSubmitResult>(
        'ghost-setup:submit',
      ),
    /** Signs in with the browser. An earlier attempt ends. */
    connect: request<(command: GhostSetupCommand) => GhostConnectResult>('ghost-setup:connect'),
    cancelConnect: request<() => void>('ghost-setup:cancel-connect'),
    remove: request<(ghostKey: string, ref: string, id?: string) => void>('ghost-setup:remove'),
    setUsual: request<(ghostKey: string, ref: string, id: string) => void>('ghost-setup:set-usual'),
    onChanged: push<{ readonly ghostKey: string }>('ghost-setup:changed'),
  },
}
