import { crc32 } from 'node:zlib'

const SIGNATURE = Buffer.from([0x89, 0x50, 0x4e, 0x47, 0x0d, 0x0a, 0x1a, 0x0a])
/** Signature, header and end, with the least of data between them. */
const PNG_MIN_BYTES = 57

/** Whether the bytes are one whole picture and nothing else: other programs get them from the clipboard. */
export function isPngBuffer(bytes: Buffer): boolean {
  if (bytes.length < PNG_MIN_BYTES || !bytes.subarray(0, 8).equals(SIGNATURE)) return false
  let at = 8
  let hasEnded = false
  while (bytes.length - at >= 12) {
    const length = bytes.readUInt32BE(at)
    const end = at + 12 + length
    if (hasEnded || end > bytes.length) return false
    if (crc32(bytes.subarray(at + 4, end - 4)) !== bytes.readUInt32BE(end - 4)) return false
    const type = bytes.toString('latin1', at + 4, at + 8)
    if ((type === 'IHDR') !== (at === 8)) return false
    if (at === 8 && (length !== 13 || !bytes.readUInt32BE(16) || !bytes.readUInt32BE(20))) return false
    if (type === 'IEND') {
      if (length) return false
      hasEnded = true
    }
    at = end
  }
  return hasEnded && at === bytes.length
}
