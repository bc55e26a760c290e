/** The whole body of an answer, or an error once it is longer than allowed. */
export async function readBounded(response: Response, maxBytes: number): Promise<Uint8Array> {
  if (!response.body) throw new Error('the answer is empty')
  const chunks: Uint8Array[] = []
  let size = 0
  // Leaving the loop ends the download.
  for await (const chunk of response.body as unknown as AsyncIterable<Uint8Array>) {
    size += chunk.length
    if (size > maxBytes) throw new Error('it is too large')
    chunks.push(chunk)
  }
  if (!size) throw new Error('the answer is empty')
  return Buffer.concat(chunks)
}
