import path from 'node:path'
import { createScopedRoot, type Refusal, type ScopedPaths } from '@marnu/host-files/scopedPaths'

export type MediaReference =
  | Refusal
  /** With precedence, a file of that name in the uploads directory comes first. */
  | { readonly ok: true; readonly path: string; readonly uploadRootPrecedence: boolean }

/** A name for media that came in earlier; nothing for a plain path. */
export function parseMediaReference(reference: string, inboundMediaDir: string): MediaReference | undefined {
  const text = reference.trim()
  const invalid: Refusal = { ok: false, error: `Invalid media reference: ${text}` }
  const named = (name: string, uploadRootPrecedence: boolean): MediaReference =>
    isFileName(name) ? { ok: true, path: path.join(inboundMediaDir, name), uploadRootPrecedence } : invalid
  if (/^media:\/\//i.test(text)) {
    const url = URL.canParse(text) ? new URL(text) : undefined
    if (!url) return invalid
    if (url.host !== 'inbound') {
      return { ok: false, error: `Unsupported media reference location: ${url.host || '(missing)'}` }
    }
    return named(decode(url.pathname.slice(1)), false)
  }
  const [, name] = /^(?:\.\/)?media\/inbound\/([^/\\]+)$/.exec(text) ?? []
  return name === undefined ? undefined : named(name, true)
}

// biome-ignore lint/suspicious/noControlCharactersInRegex: no file has them in its name
const isFileName = (name: string) => name !== '' && name !== '.' && name !== '..' && !/[/\\\x00-\x1f]/.test(name)

function decode(text: string): string {
  try {
    return decodeURIComponent(text)
  } catch {
    return ''
  }
}

interface UploadPlaces {
  /** Folders from which the session may give files. The first that has one gives it. */
  readonly uploadDirs: readonly string[]
  /** Media that came in earlier, as "media://inbound/<name>" or by their paths. */
  readonly inboundMediaDir?: string
}

/** The files that an agent wants to give to a page, by their whole paths. */
export async function filesForPage(requestedPaths: readonly string[], places: UploadPlaces): Promise<ScopedPaths> {
  const paths: string[] = []
  for (const requested of requestedPaths) {
    const resolved = await resolveOne(requested, places)
    if (!resolved.ok) return resolved
    paths.push(...resolved.paths)
  }
  return { ok: true, paths }
}

async function resolveOne(requested: string, { uploadDirs, inboundMediaDir }: UploadPlaces): Promise<ScopedPaths> {
  const reference = parseMediaReference(requested, inboundMediaDir ?? '')
  if (reference && !reference.ok) return reference
  let refusal: Refusal = { ok: false, error: 'no files can be given to pages here' }
  for (const folder of reference && !reference.uploadRootPrecedence ? [] : uploadDirs) {
    const found = await createScopedRoot(folder, { label: `uploads directory (${folder})` }).files([requested])
    if (found.ok) return found
    refusal = found
  }
  if (inboundMediaDir === undefined) return refusal
  const inbound = createScopedRoot(inboundMediaDir, { label: `inbound media directory (${inboundMediaDir})` })
  const found = await inbound.files([reference?.path ?? requested])
  if (!found.ok || found.paths.every((one) => path.dirname(one) === path.resolve(inboundMediaDir))) return found
  return {
    ok: false,
    error: `Invalid media reference: must be a direct child of inbound media directory (${inboundMediaDir})`,
  }
}
