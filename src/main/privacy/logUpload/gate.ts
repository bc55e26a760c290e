/*
 * Decides whether logs may go out for a given reason, from the target and the privacy settings
 * read anew at that moment. Callers act on the difference between a firm denial, after which crash
 * markers are deleted, and an unknown answer, after which they are kept.
 */
import type { OverrideSettingsFile } from '../../foundation/overrideSettings'
import type { PrivacySettings } from '../../foundation/settings'
import type { LogUploadTarget } from '../reportTargets'

export type UploadReason = 'manual' | 'crash-immediate' | 'crash-backfill'

export type GateDecision =
  | { readonly kind: 'allowed' }
  | { readonly kind: 'denied'; readonly reason: 'not-configured' | 'no-consent' | 'crash-auto-off' }
  /** The settings can't be read. */
  | { readonly kind: 'unknown' }

export type PrivacySettingsFile = Pick<
  OverrideSettingsFile<PrivacySettings>,
  'read' | 'readState' | 'writePatch' | 'isReadable' | 'invalidateIfChanged'
>

/** Whether the logs may be sent now, as the settings on disk say it. */
export function evaluateGate(
  target: LogUploadTarget | null,
  settings: PrivacySettingsFile,
  reason: UploadReason,
): GateDecision {
  if (!target) return { kind: 'denied', reason: 'not-configured' }
  settings.invalidateIfChanged()
  const { privacyConsentAccepted, crashAutoUploadEnabled } = settings.read()
  // Comes before the consent check: otherwise an unreadable file could pass for a refusal and cost
  // the pending markers.
  if (!settings.isReadable()) return { kind: 'unknown' }
  if (!privacyConsentAccepted) return { kind: 'denied', reason: 'no-consent' }
  // Asking by hand needs consent, but not the crash switch.
  if (reason === 'manual' || crashAutoUploadEnabled) return { kind: 'allowed' }
  return { kind: 'denied', reason: 'crash-auto-off' }
}
