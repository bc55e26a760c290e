import type { QueuedAgentInput, SessionCreateOptions } from '@marnu/maker-shared/inputQueue'
import { encodePersistedUserContent, readPersistedUserContent } from '@marnu/maker-shared/persistedUserContent'
import { agentTextOf } from '@marnu/maker-shared/userTextParts'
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
  const { attachments, ...written } = message
  const clientId = createId()
  const persistedContent = encodePersistedUserContent({ ...written, ...toPersisted(attachments) })
  return {
    clientId,
    text: agentTextOf(written),
    persistedContent,
    chatMessage: {
      clientId,
      role: 'user',
      content: written.text,
      createdAt: new Date().toISOString(),
      persistedContent,
      isPendingPersist: true,
    },
    createOpts,
    ...(attachments.length ? { files: toQueuedFiles(attachments) } : {}),
  }
}

/** The draft behind an input that has not gone to the agent. */
export function draftOf({
  text,
  persistedContent,
  files = [],
}: Pick<QueuedAgentInput, 'text' | 'persistedContent' | 'files'>): ComposerDraft {
  const document = documentFromText(readPersistedUserContent(persistedContent) ?? { text })
  return { ...(document ? { text: document } : {}), attachments: fromQueuedFiles(files) }
}
