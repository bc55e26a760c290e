import { type JsonRecord, recordOf, recordsIn, textOf } from '@marnu/maker-shared/records'
import { readBoundedBytes } from '../../foundation/boundedText'
import { pictureTypeOf } from '../pictureType'
import type { ImHost, SentFile } from '../types'
import type { FeishuApi } from './api'
import { type FeishuContent, readContent } from './content'

const MAX_INBOUND_BYTES = 50 * 1024 * 1024

/** A message as the service tells of it afterwards, where some fields have other names. */
export interface ToldMessage {
  readonly messageId: string
  readonly threadId: string | undefined
  readonly authorId: string
  readonly isBot: boolean
  readonly sentAt: number
  readonly content: FeishuContent
}

/** What can be asked of messages that were there before, and the files in them. */
export function createMessages(requireApi: () => FeishuApi, files: ImHost['files']) {
  /** Nothing for one that was taken back, and for what nobody has said. */
  function present(item: JsonRecord): ToldMessage | undefined {
    const { message_id, msg_type, body, sender, create_time, thread_id, mentions, deleted } = item
    if (deleted === true || msg_type === 'system') return undefined
    const { id, sender_type } = recordOf(sender)
    const named = recordsIn(mentions).map(({ key, name }) => ({ key: String(key), name: String(name) }))
    const about = { message_type: String(msg_type), content: String(recordOf(body).content ?? ''), mentions: named }
    return {
      ...{ messageId: String(message_id), threadId: textOf(thread_id), authorId: String(id) },
      ...{ isBot: sender_type === 'app', sentAt: Number(create_time) || 0, content: readContent(about) },
    }
  }

  return {
    present,
    /** One, with what it holds of others, if it passes them on. */
    async read(messageId: string): Promise<readonly ToldMessage[]> {
      const { data } = await requireApi().call('GET', `/im/v1/messages/${messageId}`)
      return recordsIn(recordOf(data).items).flatMap((item) => present(item) ?? [])
    },
    filesOf: (messageId: string, { files: found }: FeishuContent): readonly SentFile[] =>
      found.map(({ key, type, name }) => ({
        name,
        isPicture: type === 'image',
        async stage() {
          const place = `/im/v1/messages/${messageId}/resources/${encodeURIComponent(key)}?type=${type}`
          const response = await requireApi().download(place)
          const buffer = await readBoundedBytes(response, MAX_INBOUND_BYTES, () => new Error('it is too large'))
          const mimeType = pictureTypeOf(buffer)
          const ending = type === 'image' && mimeType ? `.${mimeType.slice(6)}` : ''
          return files.stage({ fileName: name + ending, buffer, ...(mimeType && { mimeType }) })
        },
      })),
  }
}

export type Messages = ReturnType<typeof createMessages>
