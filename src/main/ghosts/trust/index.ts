import { createHash, createPublicKey, verify } from 'node:crypto'
import { isOfficialGhostId } from '@marnu/maker-shared/ghosts/identity'
import { GHOST_TRUST_REGISTRY, type TrustedSigner } from '@marnu/maker-shared/ghosts/trustRegistry'
import type { GhostTrust } from '@marnu/maker-shared/ghosts/types'
import { throwIpcError } from '@marnu/maker-shared/ipcErrors'
import { parseJson } from '@marnu/maker-shared/records'
import * as z from 'zod'
import { GhostInstallError, type GhostPackage } from '../packages'

/**
 * Lies in the package and says what else does. The statement is a text, so that what was signed is just what is read;
 * it holds `{ schemaVersion: 1, ghostId, ghostVersion, files: [{ path, sha256, bytes }] }`.
 */
export const SIGNATURE_FILE = 'ghost.signature.json'
const MAX_BYTES = 2 * 1024 * 1024

const signature = z.object({ keyId: z.string().min(1).max(128), signature: z.base64().max(1024) })
const signatureFile = z.object({
  statement: z.string(),
  publisher: signature,
  /** Of somebody who has looked at it. */
  review: signature.optional(),
})
const statement = z.object({
  schemaVersion: z.literal(1),
  ghostId: z.string(),
  ghostVersion: z.string(),
  files: z.array(z.object({ path: z.string(), sha256: z.string(), bytes: z.int() })),
})

type Signed = Pick<GhostPackage, 'manifest' | 'files'>

/** How the makers of a package are known. One whose signature doesn't fit it is refused. */
export function readGhostTrust(found: Signed, registry = GHOST_TRUST_REGISTRY): GhostTrust {
  const own = found.files.find(({ path }) => path === SIGNATURE_FILE)
  if (!own) return { level: 'unverified', publisherSigned: false, publisherVerified: false, reviewed: false }
  const read = signatureFile.safeParse(own.bytes.length <= MAX_BYTES && parseJson(own.bytes.toString('utf8')))
  if (!read.success || !isStated(found, read.data.statement))
    refuse('says something else than what lies in the package')

  const { publisher, review, statement } = read.data
  const check = (by: z.infer<typeof signature>, signer: TrustedSigner | undefined) => {
    if (signer && !isSignedBy(signer, statement, by.signature)) refuse(`is not that of ${signer.name}`)
    return signer
  }
  const maker = check(publisher, registry.publishers.get(publisher.keyId))
  const reviewer = review && check(review, registry.reviewers.get(review.keyId))
  return {
    level: reviewer ? 'reviewed' : maker ? 'verified-publisher' : 'unverified',
    ...{ publisherSigned: true, publisherVerified: maker !== undefined, reviewed: reviewer !== undefined },
    ...{ publisherKeyId: publisher.keyId, ...(maker && { publisherName: maker.name }) },
    ...(reviewer && { reviewerName: reviewer.name }),
    ...(review && !reviewer && { unknownReviewer: true }),
  }
}

function refuse(why: string): never {
  throw new GhostInstallError('file-invalid', `the signature of the plug-in ${why}`)
}

/** Each file as it is, and no other one. In which order they are named depends on who has signed. */
function isStated({ manifest, files }: Signed, text: string): boolean {
  const read = statement.safeParse(parseJson(text))
  if (!read.success || read.data.ghostId !== manifest.id || read.data.ghostVersion !== manifest.version) return false
  const stated = new Map(read.data.files.map((file) => [file.path, file]))
  const others = files.filter(({ path }) => path !== SIGNATURE_FILE)
  return (
    stated.size === others.length &&
    others.every(({ path, bytes }) => {
      const file = stated.get(path)
      return file?.bytes === bytes.length && file.sha256 === createHash('sha256').update(bytes).digest('hex')
    })
  )
}

function isSignedBy({ publicKey }: TrustedSigner, text: string, signed: string): boolean {
  const key = createPublicKey({ key: Buffer.from(publicKey, 'base64'), format: 'der', type: 'spki' })
  return verify(null, Buffer.from(text), key, Buffer.from(signed, 'base64'))
}

/** What only the makers of the app may ship: their names, and logins that their servers finish. */
export function assertMayBeInstalled({ manifest: { id, network } }: Pick<GhostPackage, 'manifest'>, trust: GhostTrust) {
  if (trust.level === 'marnu-official') return
  if (isOfficialGhostId(id)) throwIpcError('GHOST_ID_RESERVED', `"${id}" begins like the plug-ins of the app's makers`)
  if (network?.secrets?.some(({ oauth }) => oauth?.tokenBroker)) {
    const text = `id "${id}" 声明了 oauth.tokenBroker——仅限官方插件使用`
    throwIpcError('GHOST_BROKER_MANUAL_INSTALL_NOT_AUTHORIZED', text)
  }
}
