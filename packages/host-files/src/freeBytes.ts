import fs from 'node:fs'

/** Of the volume on which a folder lies. Null where that can't be told, and then it blocks nothing. */
export function freeBytesOf(directory: string): number | null {
  try {
    const { bavail, bsize } = fs.statfsSync(directory)
    return bavail * bsize
  } catch {
    return null
  }
}
