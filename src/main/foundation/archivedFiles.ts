import { listZip, ZipError } from './unzip'

export interface ArchiveLimits {
  readonly maxBytes: number
  readonly maxFiles: number
  /** Names that count as not being there. */
  readonly isLeftover?: (name: string) => boolean
}

/** A file of a zip archive that is not unpacked yet. */
export interface ArchivedFile {
  /** Within the archive, with "/". */
  readonly path: string
  /** Fails with an `ArchiveError`, also where all that was read so far takes too much room. */
  read(): Promise<{ readonly path: string; readonly bytes: Buffer; readonly isExecutable: boolean }>
}

export class ArchiveError extends Error {
  override readonly name = 'ArchiveError'
  readonly code: 'damaged' | 'too-large' | 'unsafe'
  /** What of the archive is at fault. */
  readonly entry: string | undefined
  constructor(code: ArchiveError['code'], entry?: string, cause?: unknown) {
    super(`the archive is ${code.replace('-', ' ')}${entry ? `: ${entry}` : ''}`, { cause })
    this.code = code
    this.entry = entry
  }
}

/** The files of an archive that somebody else has made. One whose names lead out of it is refused as a whole. */
export function listArchivedFiles(archive: Buffer, { maxBytes, maxFiles, isLeftover }: ArchiveLimits) {
  const files: ArchivedFile[] = []
  const names = new Set<string>()
  let left = maxBytes
  try {
    for (const { name, isOrdinary, isExecutable, read } of listZip(archive)) {
      if (isLeftover?.(name)) continue
      if (leadsOut(name)) throw new ArchiveError('unsafe', name)
      if (name.endsWith('/')) continue
      // Some systems would write both into one file.
      const key = name.normalize('NFC').toLowerCase()
      if (names.has(key)) throw new ArchiveError('unsafe', name)
      names.add(key)
      if (files.length === maxFiles) throw new ArchiveError('too-large', name)
      files.push({
        path: name,
        async read() {
          // A link would lead anywhere once it is written.
          if (!isOrdinary) throw new ArchiveError('unsafe', name)
          const bytes = await read(left).catch((error) => Promise.reject(explain(error, name)))
          left -= bytes.length
          if (left < 0) throw new ArchiveError('too-large', name)
          return { path: name, bytes, isExecutable }
        },
      })
    }
  } catch (error) {
    throw explain(error)
  }
  return files
}

const explain = (error: unknown, name?: string) =>
  error instanceof ZipError ? new ArchiveError(error.code, name, error) : error

/** Or is another name of a file within, as "a//b" is. Some are read so on Windows alone: a drive, a second stream. */
function leadsOut(name: string): boolean {
  // biome-ignore lint/suspicious/noControlCharactersInRegex: they are what is looked for
  if (/^\/|\/\/|[\0-\x1f:]/.test(name)) return true
  return name.split('/').some((part) => /^\.{1,2}\s*$/.test(part))
}
