import type { PersistedFile, PersistedImage, PersistedUserContent, TextRange } from './userContent'

/** What the composer puts into a user's message row. Fields that say nothing are left out. */
export function encodePersistedUserContent({
  text,
  images = [],
  files = [],
  pastedTextRanges = [],
}: Partial<PersistedUserContent> & Pick<PersistedUserContent, 'text'>): string {
  const content: PersistedUserContent = {
    text,
    images,
    files,
    ...(pastedTextRanges.length ? { pastedTextRanges } : {}),
  }
  return JSON.stringify(content)
}

/** A stored message's content as the composer needs it to take the message back, or null when it is none. */
export function readPersistedUserContent(content: string): PersistedUserContent | null {
  if (!content.startsWith('{')) return null
  let parsed: Partial<Record<keyof PersistedUserContent, unknown>>
  try {
    parsed = JSON.parse(content)
  } catch {
    return null
  }
  const { text, images, files, pastedTextRanges } = parsed
  if (typeof text !== 'string') return null
  return {
    text,
    images: list<PersistedImage>(images).filter(({ url }) => typeof url === 'string'),
    files: list<PersistedFile>(files).filter(({ path }) => typeof path === 'string'),
    pastedTextRanges: soundRanges(list<TextRange>(pastedTextRanges), text.length),
  }
}

/** The records of a list; whoever asks looks at the fields that count. */
function list<T>(value: unknown): T[] {
  return Array.isArray(value) ? value.filter((item) => typeof item === 'object' && item !== null) : []
}

/** Those inside the text, in its order and apart from each other. */
function soundRanges(ranges: readonly TextRange[], length: number): TextRange[] {
  const sound: TextRange[] = []
  let free = 0
  for (const { start, end } of ranges) {
    if (!Number.isInteger(start) || !Number.isInteger(end)) continue
    if (start < free || end <= start || end > length) continue
    sound.push({ start, end })
    free = end
  }
  return sound
}
