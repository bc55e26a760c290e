import { readBoundedFileFollowLinks } from '@marnu/host-files/boundedReads'

export async function readText(file: string, maxBytes: number): Promise<string | undefined> {
  try {
    return (await readBoundedFileFollowLinks(file, maxBytes))?.toString('utf8')
  } catch {
    return undefined // There is none, or nobody may read it.
  }
}
