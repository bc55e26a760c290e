/*
 * Builds a small Sigstore setup in memory, so that signature checks can run against files signed
 * on the spot. `createTestSigner` creates a certificate authority, a transparency log and a
 * certificate log, and describes their public keys in `trustedRoot`. `signFile` then issues a
 * certificate, signs the bytes, records the signature in the log and packs it all into a bundle.
 * The keys are new in each call of `createTestSigner`, so a bundle belongs to the root returned
 * beside its `signFile`.
 */
import { createHash, generateKeyPairSync, sign } from 'node:crypto'
import { initializeCA, initializeTLog } from '@sigstore/mock'

const ISSUER_OIDS = { old: '1.3.6.1.4.1.57264.1.1', current: '1.3.6.1.4.1.57264.1.8' }
const base64 = (bytes: Uint8Array | ArrayBuffer | string) => Buffer.from(bytes as Uint8Array).toString('base64')
const keyPair = () => generateKeyPairSync('ec', { namedCurve: 'P-256' })

/** Signs files as the publisher's build does, with a root of trust of its own. */
export async function createTestSigner() {
  const ctLog = createCertificateLog()
  // The authority is given the certificate log, so that log must exist first; its key also has to
  // stand under `ctlogs` in the root.
  const ca = await initializeCA(keyPair(), ctLog)
  const tLog = await initializeTLog('https://rekor.example', keyPair())
  const validFor = { start: '2000-01-01T00:00:00Z' }
  const logOf = (publicKey: Uint8Array, id: Uint8Array) => ({
    baseUrl: 'https://rekor.example',
    hashAlgorithm: 'SHA2_256',
    publicKey: { rawBytes: base64(publicKey), keyDetails: 'PKIX_ECDSA_P256_SHA_256', validFor },
    logId: { keyId: base64(id) },
  })
  const tLogKey = (tLog as unknown as { readonly publicKey: Buffer }).publicKey
  const trustedRoot = {
    mediaType: 'application/vnd.dev.sigstore.trustedroot+json;version=0.1',
    certificateAuthorities: [
      {
        subject: { organization: 'sigstore.mock', commonName: 'sigstore' },
        uri: 'https://fulcio.example',
        certChain: { certificates: [{ rawBytes: base64(ca.rootCertificate) }] },
        validFor,
      },
    ],
    tlogs: [logOf(tLogKey, createHash('sha256').update(tLogKey).digest())],
    ctlogs: [logOf(ctLog.publicKey, ctLog.logID)],
    timestampAuthorities: [],
  }

  async function signFile(bytes: Buffer, signer: string, issuer: string): Promise<string> {
    // A key pair for this one file: the certificate binds it to `signer`, and the private half is
    // not kept.
    const { publicKey, privateKey } = keyPair()
    const certificate = await ca.issueCertificate({
      publicKey: publicKey.export({ format: 'der', type: 'spki' }),
      subjectAltName: signer,
      extensions: [
        { oid: ISSUER_OIDS.old, value: issuer, legacy: true },
        { oid: ISSUER_OIDS.current, value: issuer },
      ],
    })
    const signature = sign('sha256', bytes, privateKey)
    const digest = createHash('sha256').update(bytes).digest()
    const lines = base64(certificate).match(/.{1,64}/g) ?? []
    const pem = `-----BEGIN CERTIFICATE-----\n${lines.join('\n')}\n-----END CERTIFICATE-----\n`
    const proposed = {
      apiVersion: '0.0.1',
      kind: 'hashedrekord',
      spec: {
        data: { hash: { algorithm: 'sha256', value: digest.toString('hex') } },
        signature: { content: base64(signature), publicKey: { content: base64(Buffer.from(pem)) } },
      },
    }
    const [entry] = Object.values(await tLog.log(proposed as never)) as {
      body: string
      integratedTime: number
      logID: string
      logIndex: number
      verification: {
        inclusionProof: { checkpoint: string; rootHash: string; treeSize: number }
        signedEntryTimestamp: string
      }
    }[]
    if (!entry) throw new Error('the log took no entry')
    const { checkpoint, rootHash, treeSize } = entry.verification.inclusionProof
    // Binary values go in as base64, so the hex of `logID` and `rootHash` is decoded first. An
    // empty `hashes` with index 0 fits a log tree whose only leaf is this entry.
    return JSON.stringify({
      mediaType: 'application/vnd.dev.sigstore.bundle.v0.3+json',
      verificationMaterial: {
        certificate: { rawBytes: base64(certificate) },
        tlogEntries: [
          {
            logIndex: String(entry.logIndex),
            logId: { keyId: base64(Buffer.from(entry.logID, 'hex')) },
            kindVersion: { kind: 'hashedrekord', version: '0.0.1' },
            integratedTime: String(entry.integratedTime),
            inclusionPromise: { signedEntryTimestamp: entry.verification.signedEntryTimestamp },
            inclusionProof: {
              logIndex: '0',
              rootHash: base64(Buffer.from(rootHash, 'hex')),
              treeSize: String(treeSize),
              hashes: [],
              checkpoint: { envelope: checkpoint },
            },
            canonicalizedBody: entry.body,
          },
        ],
      },
      messageSignature: {
        messageDigest: { algorithm: 'SHA2_256', digest: base64(digest) },
        signature: base64(signature),
      },
    })
  }
  return { trustedRoot, signFile }
}

/**
 * Big-endian in a fixed width: 258 in 2 bytes is 01 02. A value too large for `size` throws.
 */
const numberOf = (value: number, size: number) => {
  const bytes = Buffer.alloc(size)
  bytes.writeUIntBE(value, 0, size)
  return bytes
}

/** The log in which every certificate must stand. That of the package leaves its signatures out. */
function createCertificateLog() {
  const { publicKey, privateKey } = keyPair()
  const rawKey = publicKey.export({ format: 'der', type: 'spki' })
  const logID = createHash('sha256').update(rawKey).digest()
  return {
    publicKey: rawKey,
    logID,
    async log(certificate: ArrayBuffer, issuer: ArrayBuffer): Promise<ArrayBuffer> {
      const content = contentOf(Buffer.from(certificate))
      // Cuts off what follows the first element but keeps that element's own header: if `content`
      // has 500 bytes and 90 of them follow, the first 410 are signed.
      const toBeSigned = content.subarray(0, content.length - contentOf(content, true).length)
      const time = Buffer.alloc(8)
      time.writeBigUInt64BE(BigInt(Date.now()))
      const entry = [numberOf(0, 2), time, numberOf(1, 2), Buffer.from(issuer), numberOf(toBeSigned.length, 3)]
      // The bytes of `time` stand both here and in `about`; a second clock reading there would
      // break the signature.
      const signature = sign('sha256', Buffer.concat([...entry, toBeSigned, numberOf(0, 2)]), privateKey)
      const about = [numberOf(0, 1), logID, time, numberOf(0, 2), Buffer.from([4, 3]), numberOf(signature.length, 2)]
      const noted = Buffer.concat([...about, signature])
      // The copy matters: a `Buffer` can share a larger pool, and its own `.buffer` would then
      // hold foreign bytes too.
      return new Uint8Array(Buffer.concat([numberOf(noted.length, 2), noted])).buffer
    },
  }
}

/** What stands in the first element of a DER text; with `behind`, what follows it. */
function contentOf(der: Buffer, behind = false): Buffer {
  const first = der[1] ?? 0
  // Up to 0x7f the second byte is the length itself; above that, its low seven bits count the
  // length bytes that follow. For 30 82 01 2c that is 2 bytes, a length of 300 and a start at 4.
  const more = first > 0x7f ? first & 0x7f : 0
  const length = more ? der.readUIntBE(2, more) : first
  const start = 2 + more
  return behind ? der.subarray(start + length) : der.subarray(start, start + length)
}
