import type { QueuedAgentInput, SessionCreateOptions } from '@marnu/maker-shared/inputQueue'
import { encodePersistedUserContent, readPersistedUserContent } from '@marnu/maker-shared/persistedUserContent'
import { createId } from '@paralleldrive/cuid2'
import type { ComposerAttachment, ComposerDraft } from '../../stores/composerDrafts'
import { fromQueuedFiles, toPersisted, toQueuedFiles } from './attachments'
import { type DocumentText, documentFromText, documentText, fromStored } from './editor/documentText'

/** What the composer hands over for a send. */
export interface ComposerMessage extends DocumentText {
  readonly attachments: readonly ComposerAttachment[]
}

/** Undefined for a draft that says nothing. */
export function messageOf({ text, attachments }: ComposerDraft): ComposerMessage | undefined {
  const written = documentText(fromStored(text))
  return written.text || attachments.length ? { ...written, attachments } : undefined
}

/** The input as it goes to the host, under a new client id. */
export function createQueuedInput(message: ComposerMessage, createOpts: SessionCreateOptions): QueuedAgentInput {
  const { text, pastedTextRanges, attachments } = message
  const clientId = createId()
  const persistedContent = encodePersistedUserContent({ text, pastedTextRanges, ...toPersisted(attachments) })
  return {
    clientId,
    text,
    persistedContent,
    chatMessage: {
      clientId,
      role: 'user',
      content: text,
      createdAt: new Date().toISOString(),
      persistedContent,
      isPendingPersist: true,
    },
    createOpts,
    ...(attachments.length ? { files: toQueuedFiles(attachments) } : {}),
  }
}

/** The draft behind an input that has not gone to the agent. */
export function draftOf(
  { text, persistedContent, files = [] }: Pick<QueuedAgentInput, 'text' | 'persistedContent' | 'files'>,
  labelPastedText: (text: string) => string,
): ComposerDraft {
  const content = readPersistedUserContent(persistedContent) ?? { text, images: [], files: [] }
  const document = documentFromText(content, labelPastedText)
  return { ...(document ? { text: document } : {}), attachments: fromQueuedFiles(files) }
}
