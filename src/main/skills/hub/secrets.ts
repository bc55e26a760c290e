import { VENDOR_KEY_SHAPE } from '@marnu/maker-shared/redactSensitiveText'

/** What is long and without a digit is a name. Each looks only so far ahead: files are long. */
const SHAPES = [
  new RegExp(VENDOR_KEY_SHAPE),
  /-----BEGIN [A-Z ]{0,20}PRIVATE KEY(?: BLOCK)?-----\s+[\w+/=]{16}/,
  /(?<![A-Za-z0-9])[sr]k[-_](?=[\w-]{0,60}\d)[\w-]{20}/,
  /Bearer\s+(?=[\w.~+/-]{0,60}\d)[\w.~+/-]{20}/i,
  /(?:api[-_]?key|secret|token|passw(?:or)?d)["']?\s{0,9}[:=]\s{0,9}["']?(?=[\w+/-]{0,60}\d)(?=[\w+/-]{0,60}[a-z])[\w+/-]{20}/i,
]

/** Whether a file holds a key or a password in the clear, whatever its name is. */
export function holdsSecret(bytes: Uint8Array): boolean {
  const text = Buffer.from(bytes.buffer, bytes.byteOffset, bytes.byteLength).toString('latin1')
  return SHAPES.some((shape) => shape.test(text))
}
