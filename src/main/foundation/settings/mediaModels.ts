import { decodeMediaPreference } from '@marnu/maker-shared/mediaPreferences'
import { recordOf } from '@marnu/maker-shared/records'
import type { SettingsGroup } from './settingsGroup'

/** What the user has chosen; null for the first model that can do it. */
export interface MediaModelSettings {
  readonly image: string | null
  readonly video: string | null
}

/** Which models make pictures and films. It goes with the owner, like the keys that pay for them. */
export const mediaModels: SettingsGroup<MediaModelSettings> = {
  name: 'media-models',
  whose: 'owner',
  defaults: { image: null, video: null },
  parse(stored) {
    const { image, video } = recordOf(stored)
    return { image: readChoice(image), video: readChoice(video) }
  },
}

const readChoice = (value: unknown) => (typeof value === 'string' && decodeMediaPreference(value) ? value : null)
