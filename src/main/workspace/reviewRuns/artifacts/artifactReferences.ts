/*
 * Turns queued files, stored message contents and typed text into name and path pairs for the
 * files they point to. No file is opened or looked up here, so a reference may name something
 * missing or unreadable, and whoever takes it has to check.
 */
import os from 'node:os'
import path from 'node:path'
import { pathOfFileAddress } from '@marnu/maker-shared/fileAddress'
import type { QueuedFile } from '@marnu/maker-shared/inputQueue'
import { MEDIA_STORE_FOLDERS, parseBlobUrl } from '@marnu/maker-shared/mediaAddress'
import { readPersistedUserContent } from '@marnu/maker-shared/persistedUserContent'

/** A file that belongs to what is reviewed without lying among the changes. */
export interface ArtifactReference {
  readonly name: string
  readonly path: string
  readonly mimeType?: string | undefined
}

export function attachedFiles(files: readonly QueuedFile[] = []): readonly ArtifactReference[] {
  return files.flatMap(({ path: file, name, mimeType }) =>
    file ? [{ name: name ?? path.basename(file), path: file, mimeType }] : [],
  )
}

/** What the user has attached to these messages. */
export function attachmentsOf(contents: readonly string[], userDataDir: string): readonly ArtifactReference[] {
  return contents.flatMap((content) => {
    const { images = [], files = [] } = readPersistedUserContent(content) ?? {}
    const pictures = images.flatMap(({ url, name, mimeType }) => {
      const file = pathOfAddress(url, userDataDir)
      return file ? [{ name: name ?? path.basename(file), path: file, mimeType }] : []
    })
    return [...pictures, ...attachedFiles(files.map((file) => ({ kind: 'file', ...file })))]
  })
}

function pathOfAddress(address: string, userDataDir: string): string | undefined {
  const blob = parseBlobUrl(address)
  if (!blob) return pathOfFileAddress(address)
  // The first two characters of the hash name a subfolder: hash ab12 with ext .png is looked for
  // in ab as ab12.png.
  return path.join(userDataDir, ...MEDIA_STORE_FOLDERS, blob.hash.slice(0, 2), blob.hash + blob.ext)
}

/** Full paths in what the user typed. Those with blanks stand in quotation marks. */
export function pathsNamedIn(text: string): readonly ArtifactReference[] {
  // The quoted forms come first, since \S+ would otherwise split a path at its blanks.
  const words = text.match(/"[^"\n]+"|'[^'\n]+'|`[^`\n]+`|\S+/g) ?? []
  return words.flatMap((word) => {
    // Punctuation that closes a sentence goes: "/a/b.txt)." becomes "/a/b.txt". The lookbehind
    // lets a match start only where the run of signs starts.
    const named = word.replace(/^["'`]|["'`]$/g, '').replace(/(?<![,;:.!?)])[,;:.!?)]+$/, '')
    const file = named.startsWith('~/') ? path.join(os.homedir(), named.slice(2)) : named
    // The root is its own dirname and is dropped, as are relative paths.
    return path.isAbsolute(file) && path.dirname(file) !== file ? [{ name: path.basename(file), path: file }] : []
  })
}
