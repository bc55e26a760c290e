/*
 * Wraps a zip archive in a file with a header, either as it is or sealed with AES-256-GCM under a
 * key that scrypt derives from a password. Sealing writes a fresh salt and iv with the scrypt
 * costs into the header, and adds the tag once the archive is encrypted. Opening checks the header
 * first, because the key can only be derived again from its costs and salt.
 */
import { createCipheriv, createDecipheriv, randomBytes, scrypt } from 'node:crypto'
import { promisify } from 'node:util'
import { throwIpcError } from '@marnu/maker-shared/ipcErrors'

// A header, and behind it a zip archive: as it is, or sealed with a password.

const TOVRASHARE_MAGIC = 'TOVSHARE'
const TOVRASHARE_HEADER_VERSION = 1
const TOVRASHARE_PLAIN_HEADER_LENGTH = 16
const TOVRASHARE_SALT_LENGTH = 16
const TOVRASHARE_IV_LENGTH = 12
/** What stands before the tag is sealed with the archive. */
const TOVRASHARE_AAD_LENGTH = 44
const TAG_LENGTH = 16
export const TOVRASHARE_ENCRYPTED_HEADER_LENGTH = TOVRASHARE_AAD_LENGTH + TAG_LENGTH
const TOVRASHARE_SCRYPT_LOG_N = 17
const TOVRASHARE_SCRYPT_R = 8
const TOVRASHARE_SCRYPT_P = 1
/** A file says itself how much work its password makes. */
const MAX_SCRYPT_MEMORY = 256 * 1024 * 1024
const MAX_SCRYPT_P = 4
const KEY_LENGTH = 32
const SALT_AT = 16
const IV_AT = 32

/**
 * The index is the byte that stands in the file, 0 for plain and 1 for aes-256-gcm, so entries
 * must keep their places.
 */
const CIPHERS = ['plain', 'aes-256-gcm'] as const

interface Sealing {
  readonly logN: number
  readonly r: number
  readonly p: number
  readonly salt: Buffer
  readonly iv: Buffer
}

/**
 * Leaves the last 16 bytes zero for the tag, which is known only after encryption. A longer salt
 * would run into the iv, and a longer iv into the tag, hence the checks.
 */
export function encodeEncryptedHeader({ logN, r, p, salt, iv }: Sealing): Buffer {
  if (salt.length !== TOVRASHARE_SALT_LENGTH) refuse(`salt must be ${TOVRASHARE_SALT_LENGTH} bytes`)
  if (iv.length !== TOVRASHARE_IV_LENGTH) refuse(`iv must be ${TOVRASHARE_IV_LENGTH} bytes`)
  const header = Buffer.alloc(TOVRASHARE_ENCRYPTED_HEADER_LENGTH)
  beginHeader(header, 'aes-256-gcm')
  // One byte for each cost, at 12, 13 and 14. N fits because its logarithm is stored: 17 stands
  // for 131072.
  header.set([logN, r, p], 12)
  salt.copy(header, SALT_AT)
  iv.copy(header, IV_AT)
  return header
}

export function encodePlainHeader(): Buffer {
  const header = Buffer.alloc(TOVRASHARE_PLAIN_HEADER_LENGTH)
  beginHeader(header, 'plain')
  return header
}

function beginHeader(header: Buffer, cipher: (typeof CIPHERS)[number]): void {
  header.write(TOVRASHARE_MAGIC, 'ascii')
  header.set([TOVRASHARE_HEADER_VERSION, CIPHERS.indexOf(cipher)], 8)
}

/** The parts of the file, in their order. */
export async function sealPayload(zipBytes: Buffer, password: string): Promise<readonly Buffer[]> {
  if (!password) throwIpcError('SHARE_PASSWORD_REQUIRED', 'password must not be empty')
  const sealing = {
    ...{ logN: TOVRASHARE_SCRYPT_LOG_N, r: TOVRASHARE_SCRYPT_R, p: TOVRASHARE_SCRYPT_P },
    salt: randomBytes(TOVRASHARE_SALT_LENGTH),
    iv: randomBytes(TOVRASHARE_IV_LENGTH),
  }
  const header = encodeEncryptedHeader(sealing)
  const cipher = createCipheriv('aes-256-gcm', await deriveKey(password, sealing), sealing.iv)
  // Costs, salt and iv are authenticated with the archive. The tag's own bytes stay out, as they
  // are filled in afterwards.
  cipher.setAAD(header.subarray(0, TOVRASHARE_AAD_LENGTH))
  const sealed = [cipher.update(zipBytes), cipher.final()]
  cipher.getAuthTag().copy(header, TOVRASHARE_AAD_LENGTH)
  return [header, ...sealed]
}

export async function openPayload(
  fileBytes: Buffer,
  password: string | null,
): Promise<{ readonly zipBytes: Buffer; readonly encrypted: boolean }> {
  const header = decodeHeader(fileBytes)
  if (header === 'plain') {
    const zipBytes = fileBytes.subarray(TOVRASHARE_PLAIN_HEADER_LENGTH)
    return isZip(zipBytes) ? { zipBytes, encrypted: false } : refuse('plain payload is not a zip archive')
  }
  if (!password) throwIpcError('SHARE_PASSWORD_REQUIRED', 'file is encrypted, password required')
  const zipBytes = await unseal(fileBytes, password, header).catch(() =>
    throwIpcError('SHARE_PASSWORD_WRONG', 'wrong password or corrupted file'),
  )
  return isZip(zipBytes) ? { zipBytes, encrypted: true } : refuse('decrypted payload is not a zip archive')
}

async function unseal(fileBytes: Buffer, password: string, sealing: Sealing): Promise<Buffer> {
  const decipher = createDecipheriv('aes-256-gcm', await deriveKey(password, sealing), sealing.iv)
  decipher.setAAD(fileBytes.subarray(0, TOVRASHARE_AAD_LENGTH))
  decipher.setAuthTag(fileBytes.subarray(TOVRASHARE_AAD_LENGTH, TOVRASHARE_ENCRYPTED_HEADER_LENGTH))
  const opened = decipher.update(fileBytes.subarray(TOVRASHARE_ENCRYPTED_HEADER_LENGTH))
  // Throws when the tag does not match, so no decrypted byte is returned before this. GCM holds
  // nothing back, so there is no rest to append.
  decipher.final()
  return opened
}

function decodeHeader(fileBytes: Buffer): 'plain' | Sealing {
  const isOurs = fileBytes.toString('ascii', 0, TOVRASHARE_MAGIC.length) === TOVRASHARE_MAGIC
  if (!isOurs || fileBytes.length < TOVRASHARE_PLAIN_HEADER_LENGTH) refuse('not a session file')
  // Counted from byte 8: version, cipher, two bytes that are skipped, then the three costs at 12
  // to 14.
  const [version = 0, cipher = 0, , , logN = 0, r = 0, p = 0] = fileBytes.subarray(8)
  if (version > TOVRASHARE_HEADER_VERSION)
    throwIpcError('SHARE_VERSION_UNSUPPORTED', `unknown file version: ${version}`)
  if (CIPHERS[cipher] === 'plain') return 'plain'
  // The costs are bounded before a key is derived from them. With r = 8, a logN of 18 needs
  // exactly 256 MiB and passes, while 19 needs 512 MiB and is refused.
  const isSound = r > 0 && p > 0 && logN > 0 && memoryFor({ logN, r }) <= MAX_SCRYPT_MEMORY && p <= MAX_SCRYPT_P
  if (!CIPHERS[cipher] || !isSound || fileBytes.length < TOVRASHARE_ENCRYPTED_HEADER_LENGTH) refuse('damaged header')
  const part = (from: number, length: number) => fileBytes.subarray(from, from + length)
  return { logN, r, p, salt: part(SALT_AT, TOVRASHARE_SALT_LENGTH), iv: part(IV_AT, TOVRASHARE_IV_LENGTH) }
}

const memoryFor = ({ logN, r }: Pick<Sealing, 'logN' | 'r'>) => 128 * r * 2 ** logN

/**
 * The second signature is that of an archive without entries.
 */
const isZip = (bytes: Buffer) => ['PK\x03\x04', 'PK\x05\x06'].includes(bytes.toString('latin1', 0, 4))

const refuse = (why: string): never => throwIpcError('SHARE_FILE_INVALID', why)

const scryptAsync = promisify<string, Buffer, number, object, Buffer>(scrypt)

/**
 * Node refuses to run scrypt beyond maxmem, which is 32 MiB unless set, so it is raised to twice
 * what these costs need.
 */
const deriveKey = (password: string, { logN, r, p, salt }: Sealing) =>
  scryptAsync(password, salt, KEY_LENGTH, { N: 2 ** logN, r, p, maxmem: 2 * memoryFor({ logN, r }) })
