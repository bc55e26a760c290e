import type { AuthState } from '@marnu/maker-shared/channels'
import { errorText } from '../foundation/errorCode'
import type { Logger } from '../foundation/types'
import type { PrivacySettingsFile } from './logUpload/gate'

/** All that a consent can bring about. */
export const NOTHING_ALLOWED = { analyticsEnabled: false, heartbeatEnabled: false, crashAutoUploadEnabled: false }

/**
 * Earlier versions could switch something on before anybody had agreed to anything. Once, when it is known who uses the
 * app, that is undone for whoever is signed in. It never agrees in the user's place.
 */
export function noteAuthColdStartState(
  { mode, isAuthenticated }: Pick<AuthState, 'mode' | 'isAuthenticated'>,
  settings: PrivacySettingsFile,
  log: Logger,
): void {
  const { privacyConsentAccepted, legacyConsentMigrationClosed } = settings.read()
  if (legacyConsentMigrationClosed) return
  const mustUndo = mode === 'cloud' && isAuthenticated && !privacyConsentAccepted
  try {
    settings.writePatch({ ...(mustUndo && NOTHING_ALLOWED), legacyConsentMigrationClosed: true })
  } catch (error) {
    log.warn('cold-start consent migration failed', { error: errorText(error) })
  }
}
