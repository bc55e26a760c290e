import { request } from './define'

export interface HelpMessage {
  readonly id: string
  readonly role: 'user' | 'assistant'
  readonly text: string
}

/** No agent of this computer has a model; it took too long; or it said nothing. */
export type HelpFailure = 'no-agent' | 'timed-out' | 'failed'

export type HelpAnswer =
  { readonly ok: true; readonly text: string } | { readonly ok: false; readonly reason: HelpFailure | 'stopped' }

/** Questions about the app itself. */
export const helpChannels = {
  help: {
    /** The conversation so far, which ends with the question. */
    ask: request<(conversation: readonly Omit<HelpMessage, 'id'>[]) => HelpAnswer>('help:ask'),
    /** The question that is being answered is answered with "stopped". */
    stop: request<() => void>('help:stop'),
  },
}
