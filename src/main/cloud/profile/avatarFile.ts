import fs from 'node:fs/promises'
import path from 'node:path'
import type { AvatarChoice } from '@marnu/maker-shared/channels'
import { throwIpcError } from '@marnu/maker-shared/ipcErrors'

/** What a camera makes fits in. */
export const AVATAR_SOURCE_MAX_BYTES = 10 * 1024 * 1024

const TYPES: Readonly<Record<string, string>> = {
  '.png': 'image/png',
  '.jpg': 'image/jpeg',
  '.jpeg': 'image/jpeg',
  '.webp': 'image/webp',
  '.gif': 'image/gif',
  '.avif': 'image/avif',
}
export const AVATAR_EXTENSIONS = Object.keys(TYPES).map((extension) => extension.slice(1))

interface Picture {
  readonly data: Uint8Array
  readonly mimeType: string
}

export interface AvatarSources {
  /** Throws where nobody is signed in. */
  readonly requireUser: () => void
  readonly askForFile: () => Promise<string | null>
  /** Brings a picture with more light than a usual screen has to what every screen shows. */
  readonly toStandardRange: (picture: Picture) => Promise<Picture>
  readonly readFile?: (file: string) => Promise<Uint8Array>
}

/** Lets the user choose the picture from which the new one is cut. */
export async function chooseAvatarFile(sources: AvatarSources): Promise<AvatarChoice> {
  sources.requireUser()
  const file = await sources.askForFile()
  if (file === null) return { canceled: true }
  const mimeType = TYPES[path.extname(file).toLowerCase()]
  if (!mimeType) return throwIpcError('INVALID_PARAMS', `unsupported avatar file type: ${file}`)
  const data = await (sources.readFile ?? readBounded)(file).catch(() =>
    throwIpcError('INVALID_PARAMS', 'avatar file is not readable'),
  )
  requireSize(data)
  const picture = await sources.toStandardRange({ data, mimeType })
  requireSize(picture.data)
  const text = Buffer.from(picture.data).toString('base64')
  return { canceled: false, previewDataUrl: `data:${picture.mimeType};base64,${text}` }
}

/** A file that is too large is not read to its end: one byte more than allowed tells as much. */
async function readBounded(file: string): Promise<Uint8Array> {
  const handle = await fs.open(file)
  try {
    const { size } = await handle.stat()
    if (size > AVATAR_SOURCE_MAX_BYTES) return new Uint8Array(AVATAR_SOURCE_MAX_BYTES + 1)
    return await handle.readFile()
  } finally {
    await handle.close()
  }
}

function requireSize({ length }: Uint8Array): void {
  if (length > 0 && length <= AVATAR_SOURCE_MAX_BYTES) return
  throwIpcError('INVALID_PARAMS', `avatar file size out of range: ${length}`)
}
