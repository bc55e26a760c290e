import { randomInt } from 'node:crypto'
import type { CrashMarker } from './crashMarkers'
import type { UploadReason } from './gate'

/** What belongs to the computer and to whoever uses it. */
export interface ReporterFacts {
  /** Empty without an account. */
  readonly userId: string
  readonly deviceId: string
  readonly appVersion: string
  readonly region: string
  readonly platform: string
  readonly arch: string
  readonly osVersion: string
  readonly uiLanguage: string
}

export interface UploadMetadata extends ReporterFacts {
  readonly uploadCode: string
  readonly reason: UploadReason
  readonly crashToken?: string
  readonly crashAtMs?: number
}

export function buildMeta(
  facts: ReporterFacts,
  reason: UploadReason,
  crash?: Pick<CrashMarker, 'token' | 'crashAtMs'>,
): UploadMetadata {
  const ofCrash = crash && { crashToken: crash.token, crashAtMs: crash.crashAtMs }
  return { ...facts, uploadCode: makeUploadCode(), reason, ...ofCrash }
}

/** All as texts; what is unknown is missing. */
export function toWireTags({ userId, crashToken, crashAtMs, ...always }: UploadMetadata): Record<string, string> {
  return {
    ...always,
    ...(userId && { userId }),
    ...(crashToken && { crashToken }),
    ...(crashAtMs !== undefined && { crashAtMs: String(crashAtMs) }),
  }
}

/** Without letters and digits that look or sound alike: users read it out. */
const CODE_SIGNS = '23456789ACDEFGHJKMNPQRTUVWXYZ'

function makeUploadCode(): string {
  const part = () => Array.from({ length: 4 }, () => CODE_SIGNS[randomInt(CODE_SIGNS.length)]).join('')
  return `${part()}-${part()}`
}
