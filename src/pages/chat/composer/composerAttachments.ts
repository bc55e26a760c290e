import type { QueuedFile } from '@marnu/maker-shared/inputQueue'
import { storedAddressOf } from '@marnu/maker-shared/mediaAddress'
import { baseName } from '@marnu/maker-shared/paths'
import type { PersistedUserContent } from '@marnu/maker-shared/userContent'
import { keepMedia, keepPicture } from '../../common/pictures/keepPicture'
import { hostBridge } from '../../host'
import { createPageLogger } from '../../log'
import type { ComposerAttachment } from '../../stores/composerDrafts'

const log = createPageLogger('renderer/attachments')

/** Pictures that the agents can look at; any other file is named to them. */
const pictureTypes = ['image/png', 'image/jpeg', 'image/gif', 'image/webp']

/** Files that the host made for what had none, as long as no message needs them. */
const staged = new Set<string>()

export interface AttachedFiles {
  readonly attachments: readonly ComposerAttachment[]
  /** The full paths of what are folders. A message names them in its text. */
  readonly folders: readonly string[]
  readonly failed: number
}

export async function attachFiles(files: readonly File[]): Promise<AttachedFiles> {
  const found = await Promise.all(files.map(attachFile))
  const folders = found.filter((one) => typeof one === 'string')
  const attachments = found.filter((one) => typeof one === 'object')
  return { attachments, folders, failed: files.length - attachments.length - folders.length }
}

async function attachFile(file: File): Promise<ComposerAttachment | string | undefined> {
  const isPicture = pictureTypes.includes(file.type)
  const about = {
    ...{ id: crypto.randomUUID(), name: file.name, isOfThisComputer: true as const },
    ...(file.type ? { mimeType: file.type } : {}),
  }
  try {
    const picture = isPicture && (await keepPicture(file))
    if (picture) return { ...about, ...picture, category: 'image' }
    const folder = await folderPathOf(file)
    return folder ?? { ...about, path: await pathOf(file), category: 'file' }
  } catch (failure) {
    log.warn('a file could not be attached', failure)
    return undefined
  }
}

/** For the browser a folder is a file like any other, which can't be read. */
async function folderPathOf(file: File): Promise<string | undefined> {
  const path = await hostBridge.getFilePath(file).catch(() => undefined)
  const found = path && (await hostBridge.fsBrowse.statPath({ path }).catch(() => undefined))
  return found && found.kind === 'dir' ? path : undefined
}

async function pathOf(file: File): Promise<string> {
  const own = await hostBridge.getFilePath(file).catch(() => undefined)
  if (own) return own
  // So that the conversation can play it.
  const played = /^(?:audio|video)\//.test(file.type) && (await keepMedia(file).catch(() => undefined))
  if (played) return played.path
  const { path } = await hostBridge.stageChatAttachment({ name: file.name, data: await bytesOf(file) })
  staged.add(path)
  return path
}

const bytesOf = async (file: File) => new Uint8Array(await file.arrayBuffer())

/** A message has them now. */
export function keepStagedFiles(attachments: readonly ComposerAttachment[]): void {
  for (const { path } of attachments) staged.delete(path)
}

/** The user has taken the attachment away before it was sent. */
export function discardStagedFile({ path }: ComposerAttachment): void {
  if (!staged.delete(path)) return
  hostBridge
    .cleanupStagedChatAttachments([path])
    .catch((failure: unknown) => log.warn('a staged file stayed behind', failure))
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
      .map((image) => ({ url: addressOf(image), ...named(image) })),
    files: attachments
      .filter(({ category }) => category === 'file')
      .map((file) => ({ path: file.path, ...named(file) })),
  }
}

export const toQueuedFiles = (attachments: readonly ComposerAttachment[]): QueuedFile[] =>
  attachments.map(({ category: kind, path, url, name, mimeType }) => ({
    kind,
    path,
    ...(kind === 'image' ? { url: addressOf({ path, url }) } : {}),
    name,
    ...(mimeType ? { mimeType } : {}),
  }))

/** What the conversation shows. */
const addressOf = ({ path, url }: { readonly path: string; readonly url?: string | undefined }) =>
  url ?? storedAddressOf(path)

/** The attachments of a message that comes back. */
export const fromQueuedFiles = (files: readonly QueuedFile[]): ComposerAttachment[] =>
  files.flatMap(({ kind: category, path, url, name, mimeType }) => {
    if (!path) return []
    const isCopy = url !== undefined && url !== storedAddressOf(path)
    const about = { ...(isCopy ? { url } : {}), ...(mimeType ? { mimeType } : {}) }
    return [{ id: crypto.randomUUID(), path, name: name ?? baseName(path), category, ...about }]
  })
