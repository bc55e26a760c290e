import { keepPicture } from '../../common/pictures/keepPicture'
import { type ComposerAttachment, composerDrafts } from '../../stores/composerDrafts'
import { reportFailure } from './fileFailures'
import { nameOf } from './filePaths'

/** Pictures that the agents can look at; any other file is named to them. */
const PICTURES: Readonly<Record<string, string>> = {
  png: 'image/png',
  jpg: 'image/jpeg',
  jpeg: 'image/jpeg',
  gif: 'image/gif',
  webp: 'image/webp',
}

/** Adds a file of this computer to what the user is about to send. */
export async function attachToMessage(
  draftId: string,
  path: string,
  pictureAddress: string,
  name = nameOf(path.replaceAll('\\', '/')),
): Promise<void> {
  const mimeType = PICTURES[name.split('.').at(-1)?.toLowerCase() ?? '']
  try {
    const kept = mimeType && (await keepPicture(await read(pictureAddress)))
    const attachment: ComposerAttachment = kept
      ? { id: crypto.randomUUID(), name, ...kept, category: 'image', mimeType, isOfThisComputer: true }
      : { id: crypto.randomUUID(), name, path, category: 'file' }
    const draft = composerDrafts.get(draftId)
    if (draft.attachments.some((present) => present.path === attachment.path)) return
    composerDrafts.setComposerDraft(draftId, { ...draft, attachments: [...draft.attachments, attachment] })
  } catch (failure) {
    reportFailure(failure, name)
  }
}

async function read(address: string): Promise<Blob> {
  const answer = await fetch(address)
  if (!answer.ok) throw new Error(`the picture can’t be read: ${answer.status}`)
  return answer.blob()
}

/**
 * While a file of the tree is dragged, a conversation takes it: of several, the one below the pointer. The listeners stand
 * before those of the editor, which would put the path into the text.
 */
export function dragToMessage(event: DragEvent, path: string, drop: (draftId: string | undefined) => void): void {
  const { dataTransfer, target } = event
  if (!dataTransfer || !target) return
  dataTransfer.setData('text/plain', path)
  dataTransfer.effectAllowed = 'copy'
  const listeners = new AbortController()
  const options = { signal: listeners.signal, capture: true }
  const onDrag = (over: DragEvent) => {
    if (!(over.target instanceof Element) || !over.target.closest('main')) return
    over.preventDefault()
    over.stopPropagation()
    if (over.dataTransfer) over.dataTransfer.dropEffect = 'copy'
    if (over.type === 'drop') drop(over.target.closest<HTMLElement>('[data-draft]')?.dataset.draft)
  }
  document.addEventListener('dragover', onDrag, options)
  document.addEventListener('drop', onDrag, options)
  document.addEventListener('dragend', () => listeners.abort(), options)
}
