/*
 * Turns stored messages back into one composer draft. Each message is read on its own: its
 * pictures are fetched, made into files and attached again, while its text and other files go
 * through draftOf. The drafts are then joined into one. A picture that can't be read costs a
 * warning, not the draft.
 */
import { shownAddressOf } from '@marnu/maker-shared/mediaAddress'
import { readPersistedUserContent } from '@marnu/maker-shared/persistedUserContent'
import type { SessionMessage } from '@marnu/maker-shared/sessionRecords'
import type { PersistedImage } from '@marnu/maker-shared/userContent'
import { createPageLogger } from '../../log'
import { type ComposerDraft, joinDrafts } from '../../stores/composerDrafts'
import { translate } from '../../texts'
import { notices } from '../../ui/notices'
import { withoutScreenshots } from '../composer/browserComments'
import { attachFiles } from '../composer/composerAttachments'
import { draftOf } from '../composer/queuedInput'

const log = createPageLogger('renderer/history')

/** The draft from which the user can send these messages again, with what was attached to them. */
export async function draftFrom(messages: readonly SessionMessage[]): Promise<ComposerDraft> {
  // The messages are read at the same time, yet Promise.all keeps their order, whichever is
  // finished first.
  return joinDrafts(await Promise.all(messages.map(readMessage)))
}

async function readMessage({ clientId, content, persistedContent = '' }: SessionMessage): Promise<ComposerDraft> {
  const { images = [], files = [] } = readPersistedUserContent(persistedContent) ?? {}
  const pictures = await Promise.all(images.map(readPicture))
  const found = pictures.filter((picture) => picture !== undefined)
  const { attachments } = await attachFiles(found)
  // Counts against the stored images, so it covers pictures that couldn't be read as well as those
  // that attachFiles left out. With 3 stored and 2 attached, the message gives one warning.
  if (attachments.length < images.length) notices.warning(translate('chat.rewind.dialog.pictureLost'))
  const draft = draftOf({
    clientId,
    text: content,
    persistedContent,
    files: files.map((file) => ({ kind: 'file', ...file })),
  })
  // The draft has to exist before this step, since withoutScreenshots compares the pictures with
  // it.
  return { ...draft, attachments: [...withoutScreenshots(attachments, draft), ...draft.attachments] }
}

/** The host keeps each picture once, so attaching it again makes no copy. */
async function readPicture({ url, name = '', mimeType }: PersistedImage): Promise<File | undefined> {
  try {
    const answer = await fetch(shownAddressOf(url) ?? url)
    // fetch also resolves for an error status; without this check the body of an error answer
    // would become a picture.
    if (!answer.ok) return undefined
    const picture = await answer.blob()
    return new File([picture], name, { type: mimeType ?? picture.type })
  } catch (failure) {
    log.warn('a picture could not be read', failure)
    return undefined
  }
}
