import { baseName } from '@marnu/maker-shared/paths'
import { isRecord, parseJsonRecord } from '@marnu/maker-shared/records'
import type { SessionMessage } from '@marnu/maker-shared/sessionRecords'
import { markdownPictures, pictureAt, type ShownPicture } from '../../markdown'

/** Every picture of the conversation once, in the order of the messages. */
export function collectTimelineGalleryImages(
  messages: readonly SessionMessage[],
  workingDir: string | null,
): readonly ShownPicture[] {
  const pictures = messages.flatMap((message) => {
    if (message.role === 'user') return readAttachments(message).pictures
    if (message.role === 'image') return agentPicture(message) ?? []
    return message.role === 'assistant' ? markdownPictures(message.content, workingDir) : []
  })
  return [...new Map(pictures.map((picture) => [picture.src, picture])).values()]
}

/** What a tool or the agent itself has shown. */
export const agentPicture = ({ content }: SessionMessage): ShownPicture | undefined =>
  keptPicture(parseJsonRecord(content) ?? {})

/** Messages keep their pictures on this computer; a web address among them would be one from outside. */
function keptPicture({ url, name }: Readonly<Record<string, unknown>>): ShownPicture | undefined {
  return typeof url === 'string' && !/^https?:/i.test(url) ? pictureAt(url, String(name ?? '')) : undefined
}

/** What the user attached. Pictures that the page can't show go by their names, as files do. */
export function readAttachments({ persistedContent }: SessionMessage): {
  pictures: readonly ShownPicture[]
  files: readonly string[]
} {
  const content = parseJsonRecord(persistedContent) ?? {}
  const list = (value: unknown) => (Array.isArray(value) ? value.filter(isRecord) : [])
  const images = list(content.images)
  const nameOf = ({ name, path, url }: Readonly<Record<string, unknown>>) =>
    String(name ?? baseName(String(path ?? url ?? '')))
  return {
    pictures: images.flatMap((image) => keptPicture(image) ?? []),
    files: [...new Set([...images.filter((image) => !keptPicture(image)), ...list(content.files)].map(nameOf))],
  }
}
