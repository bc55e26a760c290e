import { storedAddressOf } from '@marnu/maker-shared/mediaAddress'
import { baseName } from '@marnu/maker-shared/paths'
import { isRecord, parseJsonRecord } from '@marnu/maker-shared/records'
import type { SessionMessage } from '@marnu/maker-shared/sessionRecords'
import { mediaKindOf, type PlayedMedia } from '../../../common/pictures/mediaKinds'
import { shownIn } from '../../../common/transfers'
import { markdownPictures, pictureAt, type ShownPicture } from '../../../markdown'

/** Every picture of the conversation once, in the order of the messages. */
export function collectTimelineGalleryImages(
  messages: readonly SessionMessage[],
  workingDir: string | null,
  sessionId: string,
): readonly ShownPicture[] {
  const pictures = messages.flatMap((message) => {
    if (message.role === 'user') return readAttachments(message, sessionId).pictures
    if (message.role === 'image') return agentPicture(message, sessionId) ?? []
    return message.role === 'assistant' ? markdownPictures(message.content, workingDir, sessionId) : []
  })
  return [...new Map(pictures.map((picture) => [picture.src, picture])).values()]
}

/** What a tool or the agent itself has shown. A film is none. */
export function agentPicture({ content }: SessionMessage, sessionId: string | undefined): ShownPicture | undefined {
  const kept = parseJsonRecord(content) ?? {}
  return mediaKindOf(String(kept.url)) ? undefined : keptPicture(kept, sessionId)
}

/** Messages keep their pictures on the computer of their session; a web address among them would be one from outside. */
function keptPicture(
  { url, name }: Readonly<Record<string, unknown>>,
  sessionId: string | undefined,
): ShownPicture | undefined {
  return typeof url === 'string' && !/^https?:/i.test(url) ? pictureAt(url, String(name ?? ''), sessionId) : undefined
}

/** Sound or a film among the attached files. */
function playedFile(
  { path, name }: Readonly<Record<string, unknown>>,
  sessionId: string | undefined,
): PlayedMedia | undefined {
  const kind = typeof path === 'string' ? mediaKindOf(path) : undefined
  const src = kind && shownIn(sessionId, storedAddressOf(String(path)))
  return src ? { kind, src, name: String(name ?? baseName(String(path))) } : undefined
}

/** What the user attached. Pictures that the page can't show go by their names, as files do. */
export function readAttachments(
  { persistedContent }: SessionMessage,
  sessionId: string | undefined,
): {
  pictures: readonly ShownPicture[]
  played: readonly PlayedMedia[]
  files: readonly string[]
} {
  const content = parseJsonRecord(persistedContent) ?? {}
  const list = (value: unknown) => (Array.isArray(value) ? value.filter(isRecord) : [])
  const images = list(content.images)
  const others = list(content.files).filter((file) => !playedFile(file, sessionId))
  const nameOf = ({ name, path, url }: Readonly<Record<string, unknown>>) =>
    String(name ?? baseName(String(path ?? url ?? '')))
  return {
    pictures: images.flatMap((image) => keptPicture(image, sessionId) ?? []),
    played: list(content.files).flatMap((file) => playedFile(file, sessionId) ?? []),
    files: [...new Set([...images.filter((image) => !keptPicture(image, sessionId)), ...others].map(nameOf))],
  }
}
