/*
 * Turns unchecked values from a caller into queued inputs, or into new content for an input that
 * waits already. Both parsers let zod check the shape and strip unknown keys, and both refuse with
 * INVALID_PARAMS. What the sender may not claim is then added from the caller: the source, and for
 * a whole input also the authority. A guest's message is rebuilt from its text on the way.
 */
import { AGENT_KINDS } from '@marnu/maker-shared/agentKinds'
import { authorityOf } from '@marnu/maker-shared/authority'
import { NO_WISHES, type QueuedAgentInput, type QueuedContent } from '@marnu/maker-shared/inputQueue'
import { throwIpcError } from '@marnu/maker-shared/ipcErrors'
import { encodePersistedUserContent } from '@marnu/maker-shared/persistedUserContent'
import * as z from 'zod'
import type { Caller } from '../../foundation/router'
import { MAX_INPUT_SIZE } from '../limits'
import { speakerOf } from './speakers'

const id = z.string().min(1).max(256)

/** Only what a page or a linked device may say. Everything else falls away: directory grants, origin, retries … */
const incomingInput = z.object({
  clientId: id,
  text: z.string(),
  persistedContent: z.string(),
  chatMessage: z.object({
    clientId: id,
    role: z.string(),
    content: z.string(),
    createdAt: z.string(),
    persistedContent: z.string().optional(),
  }),
  createOpts: z.object({
    agentKind: z.enum(AGENT_KINDS),
    workingDir: z.string(),
    model: z.string(),
    providerId: z.string().nullish(),
    effort: z.string().nullable(),
    permissionMode: z.string(),
    fastMode: z.boolean().optional(),
    planMode: z.boolean().optional(),
  }),
  files: z
    .array(
      z.object({
        kind: z.enum(['image', 'file']),
        path: z.string().optional(),
        url: z.string().optional(),
        name: z.string().optional(),
        mimeType: z.string().optional(),
      }),
    )
    .optional(),
  userName: z.string().optional(),
})

const queuedContent = incomingInput.pick({ text: true, persistedContent: true, chatMessage: true, files: true })

/** What a waiting input is to say. */
export function parseQueuedContent(caller: Caller, clientId: string, value: unknown): QueuedContent {
  const parsed = queuedContent.safeParse(value)
  if (!parsed.success) throwIpcError('INVALID_PARAMS', `content: ${z.prettifyError(parsed.error)}`)
  // Measured after parsing, so stripped keys do not count, but JSON escapes do: a line break takes
  // two units.
  if (JSON.stringify(parsed.data).length > MAX_INPUT_SIZE) {
    throwIpcError('INVALID_PARAMS', 'The message is too long. Save its text as a file and attach that instead.')
  }
  const said = caller.kind === 'guest' ? wordsAlone(parsed.data) : parsed.data
  // A guest's files have lost their paths by now, so new content from a guest is refused as soon
  // as it has an attachment.
  if (said.files?.some(({ path }) => path === undefined)) {
    throwIpcError('INVALID_PARAMS', 'content: an attachment has no file on this computer')
  }
  // The waiting input keeps its id, whatever id the new chat message came with.
  const chatMessage = { ...said.chatMessage, clientId }
  return { ...said, ...sourceOf(caller), chatMessage } as QueuedContent
}

export function parseIncomingInput(caller: Caller, value: unknown): QueuedAgentInput {
  const parsed = incomingInput.safeParse(value)
  if (!parsed.success) throwIpcError('INVALID_PARAMS', `input: ${z.prettifyError(parsed.error)}`)
  if (parsed.data.chatMessage.clientId !== parsed.data.clientId) {
    throwIpcError('INVALID_PARAMS', 'input: the chat message has another client id')
  }
  // Only the guest's branch uses `data`; the input of any other caller keeps its `userName`.
  const { userName: _, ...data } = parsed.data
  const said = caller.kind === 'guest' ? { ...wordsAlone(data), createOpts: NO_WISHES } : parsed.data
  return { ...said, authority: authorityOf(speakerOf(caller)), ...sourceOf(caller) } as QueuedAgentInput
}

/**
 * Of a guest's message only the text counts, which the conversation shows as the agent reads it: he refers to no other
 * session, and names no file of this computer.
 */
function wordsAlone<T extends z.infer<typeof queuedContent>>({ text, chatMessage, files, ...others }: T) {
  // Encoded anew from the text, so that the stored form can not differ from what the agent reads.
  const persistedContent = encodePersistedUserContent({ text })
  return {
    ...others,
    text,
    persistedContent,
    chatMessage: { ...chatMessage, role: 'user', content: text, persistedContent },
    ...(files?.length && { files: files.map(({ kind }) => ({ kind, path: undefined })) }),
  }
}

/**
 * A guest is named by membership and a device by its id; any other caller adds no source. A device
 * that is not marked as a phone counts as a desktop, and an empty name is left out.
 */
function sourceOf(caller: Caller): Pick<QueuedAgentInput, 'sourceDevice' | 'sharedTaskAuthor'> {
  if (caller.kind === 'guest') {
    const { memberId, name: displayName = '' } = caller
    return { sharedTaskAuthor: { memberId, displayName } }
  }
  if (caller.kind !== 'device') return {}
  const { deviceId, name, isPhone } = caller
  return { sourceDevice: { deviceId, platform: isPhone ? 'mobile' : 'desktop', ...(name && { name }) } }
}
