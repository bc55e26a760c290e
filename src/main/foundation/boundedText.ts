/** The text of an answer, which may be as long as its server likes: beyond the limit it fails. */
export async function readBoundedText(
  response: Response,
  maxBytes: number,
  tooLong = () => new Error('the answer is too long'),
): Promise<string> {
  return (await readBounded(response, maxBytes, tooLong)).toString('utf8')
}

/** The bytes of an answer. One that is longer ends the connection, as soon as that is known. */
export async function readBounded(response: Response, limit: number, tooLong: () => Error): Promise<Buffer> {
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
