/**
 * Reads a body as UTF-8 text up to a limit in bytes. Past the limit it fails with the given text, or without one gives
 * what fits. The source is cancelled either way.
 */
export async function readBodyWithLimit(
  body: AsyncIterable<Uint8Array> | null,
  limit: number,
  errorText?: string,
): Promise<string> {
  if (!body) return ''
  const decoder = new TextDecoder()
  let text = ''
  let left = limit
  // Leaving the loop, by any way, cancels the source.
  for await (const chunk of body) {
    if (chunk.byteLength > left) {
      if (errorText !== undefined) throw new Error(errorText)
      return text + decoder.decode(chunk.subarray(0, left), { stream: true })
    }
    left -= chunk.byteLength
    text += decoder.decode(chunk, { stream: true })
  }
  return text + decoder.decode()
}

/** The start of an error body; a failure on the way keeps what was read. */
export async function readErrorText(body: AsyncIterable<Uint8Array> | null, limit: number): Promise<string> {
  const read: Uint8Array[] = []
  let size = 0
  try {
    for await (const chunk of body ?? []) {
      read.push(chunk.subarray(0, limit - size))
      size += chunk.byteLength
      if (size >= limit) break
    }
  } catch {
    // The status is known already; a missing part of the explanation must not hide it.
  }
  return new TextDecoder().decode(Buffer.concat(read), { stream: true })
}
