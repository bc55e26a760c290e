const endless = () => new Error('the answer is too long')

/** The bytes of an answer, which may be as long as its server likes: beyond the limit it fails, and the connection ends. */
export async function readBoundedBytes(response: Response, limit: number, tooLong = endless): Promise<Buffer> {
  const { body, headers } = response
  if (Number(headers.get('content-length')) > limit) {
    await body?.cancel()
    throw tooLong()
  }
  const pieces: Uint8Array[] = []
  let length = 0
  // Leaving the loop, by any way, cancels the source.
  for await (const piece of (body ?? []) as AsyncIterable<Uint8Array>) {
    length += piece.byteLength
    if (length > limit) throw tooLong()
    pieces.push(piece)
  }
  return Buffer.concat(pieces, length)
}

export const readBoundedText = async (response: Response, limit: number, tooLong = endless): Promise<string> =>
  new TextDecoder().decode(await readBoundedBytes(response, limit, tooLong))
