import { BoundedMap } from '@marnu/maker-shared/boundedMap'
import type { SessionCreateOptions, WrittenInput } from '@marnu/maker-shared/inputQueue'
import { encodePersistedUserContent, readPersistedUserContent } from '@marnu/maker-shared/persistedUserContent'
import { projectAgentFacingText } from '@marnu/maker-shared/references/agentReferences'
import type { PersistedUserContent } from '@marnu/maker-shared/userContent'
import { createId } from '@paralleldrive/cuid2'
import type { ComposerAttachment, ComposerDocument, ComposerDraft } from '../../stores/composerDrafts'
import { withBrowserComments, withoutScreenshots } from './browserComments'
import { fromQueuedFiles, toPersisted, toQueuedFiles } from './composerAttachments'
import { type DocumentText, documentFromText, documentText, fromStored } from './editor/documentText'

/** What the composer hands over for a send. */
export interface ComposerMessage extends DocumentText, Pick<PersistedUserContent, 'slashCommandRanges'> {
  readonly document: ComposerDocument | undefined
  readonly browserComments?: ComposerDraft['browserComments']
  readonly attachments: readonly ComposerAttachment[]
  readonly clientId?: string
  /** The agent is to read it while it works. */
  readonly isUrgent?: boolean
}

/**
 * What this page has sent lately, by client id. A message that comes back from there has its mentions, lists and comments
 * again; any other is read from its text, which names them.
 */
const sentDrafts = new BoundedMap<string, Pick<ComposerDraft, 'text' | 'browserComments'>>(100)

export const wasSentHere = (clientId: string): boolean => sentDrafts.has(clientId)

/** Undefined for a draft that says nothing. */
export function messageOf(draft: ComposerDraft): ComposerMessage | undefined {
  const { text, attachments, clientId } = withBrowserComments(draft)
  const written = documentText(fromStored(text))
  if (!written.text && !attachments.length) return undefined
  const { browserComments = [] } = draft
  return {
    ...{ ...written, document: draft.text, attachments },
    ...(browserComments.length ? { browserComments } : {}),
    ...(clientId ? { clientId } : {}),
  }
}

/** The input as it goes to the host. */
export function createQueuedInput(message: ComposerMessage, createOpts: SessionCreateOptions): WrittenInput {
  const { attachments, document, browserComments, clientId = createId(), isUrgent: _, ...written } = message
  if (document || browserComments) {
    sentDrafts.set(clientId, {
      ...(document ? { text: document } : {}),
      ...(browserComments ? { browserComments } : {}),
    })
  }
  const persistedContent = encodePersistedUserContent({ ...written, ...toPersisted(attachments) })
  return {
    clientId,
    text: projectAgentFacingText(written),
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
  clientId,
  text,
  persistedContent,
  files = [],
}: Pick<WrittenInput, 'clientId' | 'text' | 'persistedContent' | 'files'>): ComposerDraft {
  const attachments = fromQueuedFiles(files)
  const sent = sentDrafts.get(clientId)
  if (sent) return { ...sent, attachments: withoutScreenshots(attachments, sent) }
  const document = documentFromText(readPersistedUserContent(persistedContent) ?? { text })
  return { ...(document ? { text: document } : {}), attachments }
}
