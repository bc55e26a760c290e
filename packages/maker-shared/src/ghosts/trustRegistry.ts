import shipped from '../../../../resources/ghost-trust.json'
import { isRecord, recordOf } from '../records'

export interface TrustedSigner {
  readonly name: string
  /** Ed25519, as SPKI in Base64. */
  readonly publicKey: string
}

/** Whose signatures under plug-ins are known, by the ids of their keys. */
export interface GhostTrustRegistry {
  readonly publishers: ReadonlyMap<string, TrustedSigner>
  readonly reviewers: ReadonlyMap<string, TrustedSigner>
}

export function readGhostTrustRegistry(value: unknown): GhostTrustRegistry {
  const { publishers, reviewers } = recordOf(value)
  return { publishers: readSigners(publishers), reviewers: readSigners(reviewers) }
}

/** What comes with the app. */
export const GHOST_TRUST_REGISTRY = readGhostTrustRegistry(shipped)

function readSigners(value: unknown): ReadonlyMap<string, TrustedSigner> {
  const isSigner = (entry: [string, unknown]): entry is [string, TrustedSigner] =>
    isRecord(entry[1]) && typeof entry[1].name === 'string' && typeof entry[1].publicKey === 'string'
  return new Map(Object.entries(recordOf(value)).filter(isSigner))
}
