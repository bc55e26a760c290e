import type { SettingsGroup } from './settingsGroup'
import { booleanOr, membersOf } from './values'

interface PrivacyConsentSettings {
  /** Without it none of the others counts. */
  readonly privacyConsentAccepted: boolean
  readonly analyticsEnabled: boolean
  /** What was switched on before anybody could agree has been looked at. */
  readonly legacyConsentMigrationClosed: boolean
}

export interface PrivacySettings extends PrivacyConsentSettings {
  readonly heartbeatEnabled: boolean
  readonly crashAutoUploadEnabled: boolean
}

const NOTHING: PrivacySettings = {
  privacyConsentAccepted: false,
  analyticsEnabled: false,
  legacyConsentMigrationClosed: false,
  heartbeatEnabled: false,
  crashAutoUploadEnabled: false,
}

/** What is told to the makers of the app: nothing, until the user agrees. `src/main/privacy` serves the pages. */
export const privacy: SettingsGroup<PrivacySettings> = {
  name: 'privacy',
  defaults: NOTHING,
  parse(stored) {
    const members = membersOf(stored)
    const entries = Object.entries(NOTHING).map(([key, fallback]) => [key, booleanOr(members[key], fallback)])
    return Object.fromEntries(entries) as PrivacySettings
  },
  whose: 'owner',
}
