import { request } from './define'

export interface MediaModelOption {
  /** As `encodeMediaPreference` writes it. */
  readonly id: string
  readonly name: string
  readonly providerName: string
}

export interface MediaModelChoice {
  /** Those that can be used now. */
  readonly options: readonly MediaModelOption[]
  /** Null: the first one that can do what is asked for. */
  readonly chosen: string | null
}

export type MediaModelChoices = Readonly<Record<'image' | 'video', MediaModelChoice>>

/** Which models make pictures and films when nobody names one. */
export const mediaGenerationChannels = {
  mediaModels: {
    get: request<() => MediaModelChoices>('media-models:get'),
    set: request<(kind: 'image' | 'video', id: string | null) => MediaModelChoices>('media-models:set'),
  },
}
