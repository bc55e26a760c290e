/*
 * Checks a downloaded file in two steps, first its SHA-256 digest against the release's list, then
 * its Sigstore bundle against the trusted root and the expected signer. Either failure throws a
 * `ComputerDriverError`, and returning normally means that both passed.
 */
import { createHash } from 'node:crypto'
import { parseJson } from '@marnu/maker-shared/records'
import { bundleFromJSON } from '@sigstore/bundle'
import { TrustedRoot } from '@sigstore/protobuf-specs'
import { toSignedEntity, toTrustMaterial, Verifier } from '@sigstore/verify'
import { errorText } from '../../foundation/errorCode'
import { ComputerDriverError } from '../types'
import { REPOSITORY, tagOf } from './release'

const ISSUER = 'https://token.actions.githubusercontent.com'
const WORKFLOW = `https://github.com/${REPOSITORY}/.github/workflows/cd-rust-cua-driver.yml`

interface SignedFile {
  readonly name: string
  readonly bytes: Buffer
  readonly version: string
  /** The release's list of digests. */
  readonly sums: string
  readonly bundle: string
}

const untrusted = (why: string) => new ComputerDriverError(`The installer is not the one that was published: ${why}`)

/** Fails unless these are the bytes that the driver's makers have built and signed for this very version. */
export function verifyPublishedFile({ name, bytes, version, sums, bundle }: SignedFile, trustedRoot: unknown): void {
  const digest = createHash('sha256').update(bytes).digest('hex')
  const listed = sums.split('\n').map((line) => /^([\da-f]{64}) [ *](\S+)\s*$/i.exec(line))
  // A file that isn't listed leaves `known` undefined, which never equals the digest, so it fails
  // as well.
  const known = listed.find((entry) => entry?.[2] === name)?.[1]
  if (known?.toLowerCase() !== digest) throw untrusted(`${name} has another digest`)
  const signer = `${WORKFLOW}@refs/tags/${tagOf(version)}`
  try {
    const entity = toSignedEntity(bundleFromJSON(parseJson(bundle)), bytes)
    const trust = toTrustMaterial(TrustedRoot.fromJSON(trustedRoot))
    // The name is matched as a pattern, hence the escaping and the anchors: without the `$`, a
    // signature made for tag `1.4.0-rc.1` would also pass for `1.4.0`.
    new Verifier(trust).verify(entity, {
      subjectAlternativeName: `^${signer.replace(/[.*+?^${}()|[\]\\]/g, '\\$&')}$`,
      extensions: { issuer: ISSUER },
    })
  } catch (error) {
    throw untrusted(errorText(error))
  }
}
