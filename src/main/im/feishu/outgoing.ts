/*
 * Writes to the service for the bot: texts, cards, files and reactions. New messages go through
 * `post`, which picks the receiver or the answered message, tells `onSent` the plain id and
 * returns an id that has the card's place added. Later changes take that longer id back, and
 * `pathOf` cuts it down to the part the service knows. Markdown passes through `asCard` on its way
 * to `post` or `edit`.
 */
import path from 'node:path'
import { type JsonRecord, recordOf, textOf } from '@marnu/maker-shared/records'
import type { Logger } from '../../foundation/types'
import { sendWholeFile } from '../files'
import { groupOf } from '../groups'
import { pictureTypeOf } from '../pictureType'
import { growingMessage } from '../streaming'
import type { RichOutput, SendPlace } from '../types'
import { type FeishuApi, FeishuError } from './api'
import { buildInteractiveCardV1, type CardPlace, markdownCard, plainCard } from './cards'

/** So many take at most 24 KB on their way, and a card may have 30. */
const MAX_TEXT_CHARS = 6000
const MAX_FILE_BYTES = 30 * 1024 * 1024
const FEISHU_IMAGE_MAX_BYTES = 10 * 1024 * 1024
const REFUSED_CARD = new Set([200861, 230025, 230099])
const MESSAGE_GONE = new Set([230011, 230110])
const FILE_TYPES: Readonly<Record<string, string>> = {
  ...{ '.pdf': 'pdf', '.doc': 'doc', '.docx': 'doc', '.xls': 'xls', '.xlsx': 'xls', '.ppt': 'ppt', '.pptx': 'ppt' },
}
/** The platform has names for its own marks. */
const REACTIONS: Readonly<Record<string, string>> = {
  ...{ '👨‍💻': 'Typing', '👀': 'OneSecond', '👍': 'DONE', '👎': 'ERROR', '🤷': 'CrossMark' },
}

export interface OutgoingDeps {
  readonly requireApi: () => FeishuApi
  readonly onSent: (messageId: string) => void
  readonly log: Logger
}

/** All that the bot writes: messages that answer others, cards, files and marks. */
export function createOutgoing({ requireApi, onSent, log }: OutgoingDeps) {
  // The API is asked for at each request and not held here. As the function is async, a throwing
  // `requireApi` becomes a rejection like that of the request itself.
  const call: FeishuApi['call'] = async (...request) => requireApi().call(...request)

  /** Answers in the thread, or the message that is answered, else simply into the chat. */
  async function post(
    userId: string,
    msg_type: string,
    content: object,
    { threadTs, replyTo }: SendPlace = {},
  ): Promise<{ readonly messageId: string }> {
    // A thread is named by the id of a message, which goes into the path of the reply.
    if (threadTs && !threadTs.startsWith('om_')) throw new Error('Invalid Feishu reply message id')
    const answered = threadTs ?? replyTo
    // What comes a second time with the same one is no second message.
    const message = { msg_type, content: JSON.stringify(content), uuid: crypto.randomUUID() }
    const group = groupOf(userId)
    // Without a group the receiver is a person, addressed by open id; otherwise it is the group's
    // chat id.
    const to = group === undefined ? 'open_id' : 'chat_id'
    const ask = () =>
      answered === undefined
        ? call('POST', `/im/v1/messages?receive_id_type=${to}`, { ...message, receive_id: group ?? userId })
        : call('POST', `${pathOf(answered)}/reply`, { ...message, ...(threadTs && { reply_in_thread: true }) })
    let sent: JsonRecord
    try {
      // A `FeishuError` goes on at once. After any other failure, such as a broken connection, the
      // message may have arrived or not, so it is asked for once more with the same `uuid`.
      sent = await ask().catch((error) => {
        if (error instanceof FeishuError) throw error
        return ask()
      })
    } catch (error) {
      // If the answered message is gone, the content goes into the chat as a new message. Within a
      // thread the error stays, since the content would otherwise leave the thread. The second
      // `post` has no place, so it can't come here again.
      const isGone = error instanceof FeishuError && MESSAGE_GONE.has(error.code)
      if (!isGone || threadTs || !replyTo) throw error
      return post(userId, msg_type, content)
    }
    const messageId = textOf(recordOf(sent.data).message_id)
    if (!messageId) throw new Error('Feishu names no message')
    onSent(messageId)
    return { messageId: idOf(messageId, cardPlace(userId, threadTs)) }
  }

  const edit = (messageId: string, card: object) => call('PATCH', pathOf(messageId), { content: JSON.stringify(card) })

  /** What the platform doesn't take as a card with marks goes without them. */
  async function asCard<T>(markdown: string, send: (card: object) => Promise<T>): Promise<T> {
    try {
      return await send(await markdownCard(markdown))
    } catch (error) {
      // Just the listed codes lead to a second, plain card. Other errors go to the caller, and
      // nothing is sent again here.
      if (!(error instanceof FeishuError) || !REFUSED_CARD.has(error.code)) throw error
      log.info('a message goes without its marks', { code: error.code })
      return send(plainCard(markdown))
    }
  }

  const sendMarkdown = (userId: string, markdown: string, place?: SendPlace) =>
    asCard(markdown, (card) => post(userId, 'interactive', card, place))
  const change = (messageId: string, markdown: string) => asCard(markdown, (card) => edit(messageId, card))

  // The second and third argument of `post`, so that an upload can be spread into its call.
  type Uploaded = readonly [type: string, content: object]

  async function uploadImage(bytes: Buffer, fileName: string): Promise<Uploaded> {
    const form = new FormData()
    form.set('image_type', 'message')
    form.set('image', new Blob([bytes]), fileName)
    const { image_key } = recordOf((await call('POST', '/im/v1/images', form)).data)
    return ['image', { image_key }]
  }

  async function uploadFile(bytes: Buffer, fileName: string): Promise<Uploaded> {
    const form = new FormData()
    // `Plan.DOCX` gives `doc`; an ending that isn't listed, or none at all, gives `stream`.
    form.set('file_type', FILE_TYPES[path.extname(fileName).toLowerCase()] ?? 'stream')
    form.set('file_name', fileName)
    form.set('file', new Blob([bytes]), fileName)
    const { file_key } = recordOf((await call('POST', '/im/v1/files', form)).data)
    return ['file', { file_key }]
  }

  async function upload(bytes: Buffer, fileName: string): Promise<Uploaded> {
    // The bytes decide what is a picture, not the name. One of 12 MB is above the limit for images
    // but below that for files, and goes as a file.
    if (pictureTypeOf(bytes) === undefined || bytes.length > FEISHU_IMAGE_MAX_BYTES) return uploadFile(bytes, fileName)
    try {
      return await uploadImage(bytes, fileName)
    } catch (error) {
      // Very large or strange pictures are taken as files alone.
      if (error instanceof FeishuError) return uploadFile(bytes, fileName)
      throw error
    }
  }

  const output: RichOutput = {
    kind: 'rich-card',
    maxTextChars: MAX_TEXT_CHARS,
    // An empty text goes out as one space.
    sendText: (userId, text, place) => post(userId, 'text', { text: text || ' ' }, place),
    sendMarkdownText: sendMarkdown,
    async startStreamingText(userId, text, place) {
      // The first text must be sent before it can grow, as its id is needed for the edits. An edit
      // replaces the whole card.
      const { messageId } = await sendMarkdown(userId, text, place)
      return growingMessage({ messageId, text, log, edit: (next) => change(messageId, next) })
    },
    async sendInteractiveCard(userId, card, place) {
      const content = await buildInteractiveCardV1(card, cardPlace(userId, place?.threadTs))
      return post(userId, 'interactive', content, place)
    },
    async updateInteractiveCard(messageId, card) {
      // No user or thread is given here, so the place is read back from the id.
      await edit(messageId, await buildInteractiveCardV1(card, cardPlaceOf(messageId)))
    },
    patchMarkdownCard: async (messageId, markdown) => void (await change(messageId, markdown)),
    // `name` is taken out of the options and what remains is the place. A failed upload or post
    // doesn't reject: `sendWholeFile` turns it into a result with a reason.
    sendFile: (userId, absPath, { name = path.basename(absPath), ...place } = {}) =>
      sendWholeFile({ absPath, maxBytes: MAX_FILE_BYTES, log }, async (bytes) =>
        post(userId, ...(await upload(bytes, name)), place),
      ),
  }

  return {
    output,
    async react(messageId: string, emoji: string): Promise<string | null> {
      // Marks outside the table are not sent, and `null` tells the caller that there is nothing to
      // take back.
      const emoji_type = REACTIONS[emoji]
      if (!emoji_type) return null
      const { data } = await call('POST', `${pathOf(messageId)}/reactions`, { reaction_type: { emoji_type } })
      return textOf(recordOf(data).reaction_id) ?? null
    },
    async unreact(messageId: string, reaction: string): Promise<void> {
      await call('DELETE', `${pathOf(messageId)}/reactions/${reaction}`)
    },
  }
}

/** A card carries its place along, also beyond the end of the app: whoever changes the card writes it again. */
export const idOf = (messageId: string, { thread = '', isInGroup }: CardPlace): string =>
  [messageId, thread, isInGroup ? GROUP : ''].join(' ').trimEnd()
const GROUP = 'group'
export const messageOf = (id: string): string => id.split(' ')[0] ?? id
function cardPlaceOf(id: string): CardPlace {
  // Split at single spaces, so an empty thread keeps its position: `om_1` in a group without a
  // thread is written as `om_1  group`, with two spaces, and in thread `om_2` of a private chat as
  // `om_1 om_2`. A bare `om_1` has neither.
  const [, thread, group] = id.split(' ')
  return { thread: thread || undefined, isInGroup: group === GROUP }
}
const cardPlace = (userId: string, thread: string | undefined): CardPlace => ({
  ...{ thread, isInGroup: groupOf(userId) !== undefined },
})
const pathOf = (id: string) => `/im/v1/messages/${messageOf(id)}`
