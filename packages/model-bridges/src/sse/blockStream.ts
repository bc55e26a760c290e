import type { SseBlockRewrite } from '../types'

const LF = 10
const CR = 13
/** Generated images come as one event. */
const MAX_PENDING_BLOCK_BYTES = 64 * 1024 * 1024

export interface BlockStream {
  /** The bytes that can go on. */
  push(chunk: Uint8Array): Uint8Array[]
  end(): Uint8Array[]
}

/**
 * Cuts the bytes of an event stream into blocks and sends each through a rewrite. What the rewrite leaves alone goes on as
 * the very bytes that came, and so does a block that grows too long to be held.
 */
export function createBlockStream(rewrite: SseBlockRewrite, maxBlockBytes = MAX_PENDING_BLOCK_BYTES): BlockStream {
  let pending: Uint8Array[] = []
  let pendingBytes = 0
  let isTooLong = false
  const findEnd = blockEndFinder()

  const takeBlock = (last: Uint8Array): Uint8Array[] => {
    const bytes = pending.length ? Buffer.concat([...pending, last]) : last
    pending = []
    pendingBytes = 0
    if (isTooLong || !bytes.byteLength) {
      isTooLong = false
      return bytes.byteLength ? [bytes] : []
    }
    const block = Buffer.from(bytes.buffer, bytes.byteOffset, bytes.byteLength).toString('utf8')
    const blocks = rewrite(block)
    return blocks.length === 1 && blocks[0] === block ? [bytes] : blocks.map((text) => Buffer.from(text))
  }

  /** Where the whole blocks end that begin here and that the rewrite would leave alone. */
  const endOfUnconcerned = (chunk: Uint8Array, from: number): number => {
    const bytes = Buffer.from(chunk.buffer, chunk.byteOffset + from, chunk.byteLength - from)
    const blocks = bytes.subarray(0, bytes.lastIndexOf('\n\n') + 2)
    const isPlain = blocks.byteLength > 1 && !blocks.includes(CR)
    return isPlain && rewrite.concerns?.(blocks) === false ? from + blocks.byteLength : from
  }

  return {
    push(chunk) {
      const out: Uint8Array[] = []
      let from = 0
      const pass = () => {
        const end = endOfUnconcerned(chunk, from)
        if (end > from) out.push(chunk.subarray(from, end))
        from = end
      }
      // One look at all that came spares the search for each block.
      let hasLooked = !pendingBytes && !isTooLong
      if (hasLooked) pass()
      for (let end = findEnd(chunk, from); end >= 0; end = findEnd(chunk, from)) {
        out.push(...takeBlock(chunk.subarray(from, end)))
        from = end
        if (!hasLooked) pass()
        hasLooked = true
      }
      const rest = chunk.subarray(from)
      if (rest.byteLength) pending.push(rest)
      pendingBytes += rest.byteLength
      if (isTooLong || pendingBytes > maxBlockBytes) {
        isTooLong = true
        out.push(...pending)
        pending = []
        pendingBytes = 0
      }
      return out
    },
    end: () => takeBlock(new Uint8Array()),
  }
}

/** Finds where a blank line ends, for any of the three line ends, also when the pieces cut it apart. */
function blockEndFinder() {
  let previous = LF
  let isLineEmpty = true
  return (chunk: Uint8Array, from: number): number => {
    for (let at = from; at < chunk.length; at++) {
      const byte = chunk[at] ?? 0
      const isSecondHalf = byte === LF && previous === CR
      previous = byte
      if (isSecondHalf) continue
      if (byte !== LF && byte !== CR) isLineEmpty = false
      else if (!isLineEmpty) isLineEmpty = true
      else {
        // An LF that only the next piece brings becomes a blank line before the next block, which nobody minds.
        const isPair = byte === CR && chunk[at + 1] === LF
        if (isPair) previous = LF
        return isPair ? at + 2 : at + 1
      }
    }
    return -1
  }
}
