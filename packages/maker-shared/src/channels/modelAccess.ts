import { push, request } from './define'

/** What the company's cloud says of models for the owner's account. */
export interface ModelAccessStatus {
  /**
   * "idle": nobody is signed in, or the cloud hasn't answered yet. "failed": it doesn't, and what it last said holds.
   * "disabled" and "unsupported": there are none, for now or for this organisation.
   */
  readonly state: 'idle' | 'ok' | 'failed' | 'disabled' | 'unsupported'
  readonly accountTier: string | null
}

export const modelAccessChannels = {
  modelAccess: {
    readStatus: request<() => ModelAccessStatus>('model-access:read-status'),
    /** Asks the cloud anew for keys and models, and fails with the reason when it gives none. */
    refresh: request<() => ModelAccessStatus>('model-access:refresh'),
    onStatusChanged: push<ModelAccessStatus>('model-access:status-change'),
  },
}
