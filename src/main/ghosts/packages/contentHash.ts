import { createHash } from 'node:crypto'

/** Tells this hash from all others, and one form of it from the next. */
const DOMAIN = 'marnu-ghost-content/2\0'

/** The same for the same files, wherever and in whatever order they lie. */
export function hashGhostContent(files: readonly { readonly path: string; readonly bytes: Uint8Array }[]): string {
  const hash = createHash('sha256').update(DOMAIN)
  for (const { path, bytes } of files.toSorted((a, b) => (a.path < b.path ? -1 : 1))) {
    const name = Buffer.from(path)
    const length = Buffer.alloc(8)
    length.writeBigUInt64BE(BigInt(name.length))
    hash.update(length).update(name).update(createHash('sha256').update(bytes).digest())
  }
  return hash.digest('hex')
}
