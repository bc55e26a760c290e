import { fileAddress, pathOfFileAddress } from '@marnu/maker-shared/fileAddress'
import type { PersistedUserContent } from '@marnu/maker-shared/userContent'
import { hostBridge } from '../../host'
import type { ComposerAttachment } from '../../stores/composerDrafts'

/** Pictures that the agents can look at; any other file is named to them. */
const pictureTypes = ['image/png', 'image/jpeg', 'image/gif', 'image/webp']

/** Small pictures of what was attached since the page loaded, by attachment id. */
const previews = new Map<string, string>()
export const previewOf = ({ id }: ComposerAttachment): string | undefined => previews.get(id)

export interface AttachedFiles {
  readonly attachments: readonly ComposerAttachment[]
  /** So many have no file on this computer, such as a picture that was copied out of a program. */
  readonly withoutPath: number
}

export async function attachFiles(files: readonly File[]): Promise<AttachedFiles> {
  const found = await Promise.all(files.map(attachFile))
  const attachments = found.filter((attachment) => attachment !== undefined)
  return { attachments, withoutPath: files.length - attachments.length }
}

async function attachFile(file: File): Promise<ComposerAttachment | undefined> {
  const path = await hostBridge.getFilePath(file).catch(() => undefined)
  if (!path) return undefined
  const id = crypto.randomUUID()
  const isPicture = pictureTypes.includes(file.type)
  if (isPicture) previews.set(id, URL.createObjectURL(file))
  return {
    id,
    name: file.name,
    path,
    category: isPicture ? 'image' : 'file',
    ...(file.type ? { mimeType: file.type } : {}),
  }
}

/** The preview of an attachment that has left the composer. */
export function releasePreviews(attachments: readonly ComposerAttachment[]): void {
  for (const { id } of attachments) {
    const address = previews.get(id)
    if (address) URL.revokeObjectURL(address)
    previews.delete(id)
  }
}

/** The same file is attached once. */
export function addAttachments(
  present: readonly ComposerAttachment[],
  added: readonly ComposerAttachment[],
): readonly ComposerAttachment[] {
  const isNew = ({ path }: ComposerAttachment, index: number, all: readonly ComposerAttachment[]) =>
    all.findIndex((other) => other.path === path) === index
  return [...present, ...added].filter(isNew)
}

export function toPersisted(
  attachments: readonly ComposerAttachment[],
): Pick<PersistedUserContent, 'images' | 'files'> {
  const named = ({ name, mimeType }: ComposerAttachment) => ({ name, ...(mimeType ? { mimeType } : {}) })
  return {
    images: attachments
      .filter(({ category }) => category === 'image')
      .map((image) => ({ url: fileAddress(image.path), ...named(image) })),
    files: attachments
      .filter(({ category }) => category === 'file')
      .map((file) => ({ path: file.path, ...named(file) })),
  }
}

/** The attachments of a message that comes back. */
export function fromPersisted({ images, files }: Pick<PersistedUserContent, 'images' | 'files'>): ComposerAttachment[] {
  const all = [
    ...images.map(({ url, ...image }) => ({ ...image, path: pathOfFileAddress(url), category: 'image' as const })),
    ...files.map(({ url: _, ...file }) => ({ ...file, category: 'file' as const })),
  ]
  return all.flatMap(({ path, name, mimeType, category }) =>
    path
      ? [{ id: crypto.randomUUID(), path, name: name ?? fileName(path), category, ...(mimeType ? { mimeType } : {}) }]
      : [],
  )
}

export const fileName = (path: string): string => path.split(/[\\/]/).findLast(Boolean) ?? path
