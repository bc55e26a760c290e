import { createHash } from 'node:crypto'
import fs from 'node:fs'

export interface PackageDigest {
  readonly sha256: string
  readonly size: number
}

/** Whether every byte of the file is the one that was published. */
export async function isPublishedPackage(file: string, { sha256, size }: PackageDigest): Promise<boolean> {
  const status = await fs.promises.stat(file).catch(() => null) // a file that is gone is not that one either
  if (status?.size !== size) return false
  const hash = createHash('sha256')
  for await (const chunk of fs.createReadStream(file, { highWaterMark: 1024 * 1024 })) hash.update(chunk as Buffer)
  return hash.digest('hex') === sha256.toLowerCase()
}
