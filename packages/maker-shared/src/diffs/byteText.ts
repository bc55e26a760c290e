/**
 * Text that holds any bytes. What is no valid UTF-8 becomes one lone surrogate a byte (U+DC80 to U+DCFF), so that names
 * and patches lead back to the very bytes that git gave.
 */
export function textOfBytes(bytes: Uint8Array): string {
  try {
    return decoder.decode(bytes)
  } catch {
    return textOfMixedBytes(bytes)
  }
}

export function bytesOfText(text: string): Uint8Array {
  if (!hasRawBytes(text)) return encoder.encode(text)
  const parts = text
    .split(/([\udc80-\udcff])/u)
    .map((part, at) => (at % 2 ? Uint8Array.of(part.charCodeAt(0) - 0xdc00) : encoder.encode(part)))
  const bytes = new Uint8Array(parts.reduce((sum, part) => sum + part.length, 0))
  let at = 0
  for (const part of parts) {
    bytes.set(part, at)
    at += part.length
  }
  return bytes
}

/** Whether the text holds bytes that no program argument can carry. */
export function hasRawBytes(text: string): boolean {
  return /[\udc80-\udcff]/u.test(text)
}

// A byte order mark is a part of the text.
const exactUtf8 = { fatal: true, ignoreBOM: true }
const decoder = new TextDecoder('utf-8', exactUtf8)
const encoder = new TextEncoder()

function textOfMixedBytes(bytes: Uint8Array): string {
  const parts: string[] = []
  let from = 0
  for (let at = 0; at < bytes.length; ) {
    const length = characterLength(bytes, at)
    if (length === 0) {
      parts.push(decoder.decode(bytes.subarray(from, at)), String.fromCharCode(0xdc00 + (bytes[at] ?? 0)))
      from = at + 1
    }
    at += length || 1
  }
  parts.push(decoder.decode(bytes.subarray(from)))
  return parts.join('')
}

/** How many bytes the character has that begins here; 0 when none does. */
function characterLength(bytes: Uint8Array, at: number): number {
  const first = bytes[at] ?? 0
  if (first < 0x80) return 1
  const length = first < 0xc2 ? 0 : first < 0xe0 ? 2 : first < 0xf0 ? 3 : first < 0xf5 ? 4 : 0
  // Some second bytes would spell a character in too many bytes, half a pair, or one beyond the last.
  const second = bytes[at + 1] ?? 0
  const lowest = first === 0xe0 ? 0xa0 : first === 0xf0 ? 0x90 : 0x80
  const highest = first === 0xed ? 0x9f : first === 0xf4 ? 0x8f : 0xbf
  if (length === 0 || second < lowest || second > highest) return 0
  for (let next = 2; next < length; next++) {
    if (((bytes[at + next] ?? 0) & 0xc0) !== 0x80) return 0
  }
  return length
}
