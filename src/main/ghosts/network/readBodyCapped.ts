export interface BodyGate {
  /** Up to this size nobody is asked. */
  readonly thresholdBytes: number
  tryAcquire(): boolean
}

export type CappedBody = { readonly bytes: Buffer; readonly truncated: boolean } | { readonly gateBusy: true }

/** As much of an answer as may be read. A long one passes the gate first, which lets only some in at once. */
export async function readBodyCapped(response: Response, cap: number, gate?: BodyGate): Promise<CappedBody> {
  const pieces: Uint8Array[] = []
  let length = 0
  let isLetIn = !gate
  // Leaving the loop, by any way, cancels the source.
  for await (const piece of (response.body ?? []) as AsyncIterable<Uint8Array>) {
    const next = length + piece.byteLength
    if (gate && !isLetIn && next > gate.thresholdBytes) {
      if (!gate.tryAcquire()) return { gateBusy: true }
      isLetIn = true
    }
    if (next > cap) {
      pieces.push(piece.subarray(0, cap - length))
      return { bytes: Buffer.concat(pieces), truncated: true }
    }
    pieces.push(piece)
    length = next
  }
  return { bytes: Buffer.concat(pieces, length), truncated: false }
}
