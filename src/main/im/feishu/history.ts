/*
 * Reads groups from the platform: which there are, what they are called, who is in them and what
 * was said. `createGroups` returns an archive for the host and `groupOf` for the connector, and
 * both share one cache of names and members. Lists and messages come in pages, and one page is
 * asked for after the other until the service names no next one or a limit is reached. Missing
 * names are tolerated, while a failure to read messages reaches the caller and, if the service
 * refused, also `onRefused`.
 */
import { BoundedMap } from '@marnu/maker-shared/boundedMap'
import { type JsonRecord, recordOf, recordsIn, textOf } from '@marnu/maker-shared/records'
import { errorText } from '../../foundation/errorCode'
import type { Logger } from '../../foundation/types'
import type { GroupArchive, GroupMessage } from '../types'
import { type FeishuApi, FeishuError } from './api'
import { asText } from './content'
import type { Messages } from './messages'

/** So many pages at most: a service that always names another one would keep us for ever. */
const MAX_PAGES = 100
/**
 * With 100 items on a page, a list ends after 1000 at the latest.
 */
const MAX_LIST_PAGES = 10
const MAX_GROUPS = 50
const KNOWN_MS = 10 * 60_000

interface Group {
  readonly name: string | undefined
  /** By their ids. */
  readonly members: ReadonlyMap<string, string>
}

export interface GroupsDeps {
  readonly requireApi: () => FeishuApi
  readonly messages: Messages
  readonly bot: () => { readonly appId: string; readonly name: string | undefined }
  /** The service has said no. */
  readonly onRefused: (place: { readonly chatId: string; readonly threadId: string }, reason: string) => void
  readonly log: Logger
}

/** A page of what was said in a chat or a topic, the newest first, with the place of the next one. */
export async function readPage(api: FeishuApi, type: 'chat' | 'thread', id: string, more: Record<string, string> = {}) {
  // `more` comes last, so that it can add the place of the next page.
  const about = { container_id_type: type, container_id: id, sort_type: 'ByCreateTimeDesc', page_size: '50', ...more }
  const { data } = await api.call('GET', `/im/v1/messages?${new URLSearchParams(about)}`)
  return pageOf(data)
}

function pageOf(data: unknown): { readonly items: readonly JsonRecord[]; readonly next: string | undefined } {
  const { items, has_more, page_token } = recordOf(data)
  // A token counts only while `has_more` is true; otherwise `next` is undefined, which ends the
  // loops of the callers.
  return { items: recordsIn(items), next: has_more === true ? textOf(page_token) : undefined }
}

/** What the service knows of the groups in which the bot is: their names, who is in them, and what was said. */
export function createGroups({ requireApi, messages, bot, onRefused, log }: GroupsDeps) {
  // Holds promises and not results, so questions that come while a group is still being read share
  // one request.
  const known = new BoundedMap<string, { readonly until: number; readonly group: Promise<Group> }>(MAX_GROUPS)

  /** Not every app may know it: then people have ids alone. */
  async function ask<T>(what: string, question: Promise<T>, otherwise: T): Promise<T> {
    try {
      return await question
    } catch (error) {
      log.info(`Feishu does not tell ${what}`, { error: errorText(error) })
      return otherwise
    }
  }

  /** All items of a list, as far as it is of a usual length. */
  async function readList(path: string, about: Readonly<Record<string, string>> = {}): Promise<readonly JsonRecord[]> {
    const found: JsonRecord[] = []
    // The empty string stands for the first page and undefined for the end, so the loop must not
    // test `next` for truth.
    for (let page = 0, next: string | undefined = ''; next !== undefined && page < MAX_LIST_PAGES; page++) {
      const query = new URLSearchParams({ ...about, page_size: '100', page_token: next })
      const { data } = await requireApi().call('GET', `${path}?${query}`)
      const { items, next: following } = pageOf(data)
      found.push(...items)
      next = following
    }
    return found
  }

  async function readMembers(chatId: string): Promise<ReadonlyMap<string, string>> {
    const people = await readList(`/im/v1/chats/${chatId}/members`, { member_id_type: 'open_id' })
    return new Map(people.map(({ member_id, name }) => [String(member_id), String(name)]))
  }

  async function readGroup(chatId: string): Promise<Group> {
    const name = requireApi()
      .call('GET', `/im/v1/chats/${chatId}`)
      .then(({ data }) => textOf(recordOf(data).name))
    // Both questions run at the same time and each has its own fallback: a refused member list
    // does not cost the group its name.
    const [chatName, members] = await Promise.all([
      ask('the name of a group', name, undefined),
      ask('who is in a group', readMembers(chatId), new Map<string, string>()),
    ])
    return { name: chatName, members }
  }

  function groupOf(chatId: string): Promise<Group> {
    // An unknown group gets `until` 0 and no promise, so it is asked for. One asked for less than
    // ten minutes ago is taken as it is.
    const { until = 0, group } = known.get(chatId) ?? {}
    if (group && until > Date.now()) return group
    const asked = readGroup(chatId)
    known.set(chatId, { until: Date.now() + KNOWN_MS, group: asked })
    return asked
  }

  async function* read(chatId: string, threadId: string): AsyncGenerator<GroupMessage> {
    // `threadId` is the id of the message from which the thread hangs. The platform lists a thread
    // by an id of its own, which that message carries. An empty `threadId` means the chat itself.
    const thread = threadId && (await messages.read(threadId))[0]?.threadId
    // A message that has no thread gives an empty result and no error.
    if (threadId && !thread) return
    const { name: chatName, members } = await groupOf(chatId)
    for (let page = 0, next: string | undefined = ''; next !== undefined && page < MAX_PAGES; page++) {
      const more: Record<string, string> = next ? { page_token: next } : {}
      const { items, next: following } = await readPage(
        requireApi(),
        thread ? 'thread' : 'chat',
        thread || chatId,
        more,
      )
      for (const item of items) {
        const said = messages.present(item)
        // What `present` does not turn into a message, such as a system notice, is skipped.
        if (!said) continue
        const { messageId, authorId, isBot, content, sentAt } = said
        // The platform names a bot by its app id, which is not in the member list. That is why the
        // bot's own name is taken from `bot()` below.
        const isOwn = isBot && authorId === bot().appId
        yield {
          ...{ chatId, threadId, messageId, authorId, isBot, isOwn, sentAt },
          ...(chatName && { chatName }),
          author: (isOwn ? bot().name : members.get(authorId)) ?? '',
          text: asText(content),
          files: messages.filesOf(messageId, content),
        }
      }
      next = following
    }
  }

  const archive: GroupArchive = {
    async list() {
      const chats = await readList('/im/v1/chats')
      return chats.map(({ chat_id, name }) => ({ chatId: String(chat_id), name: textOf(name) ?? '' }))
    },
    nameOf: async (chatId) => (await groupOf(chatId)).name,
    async *read(chatId, threadId) {
      try {
        // `yield*` keeps the whole reading inside the `try`, so a refusal on a later page is
        // caught as well.
        yield* read(chatId, threadId)
      } catch (error) {
        log.warn('what was said in a group can not be read', { error: errorText(error) })
        // Only an answer of the service itself is worth telling the owner; a lost connection is
        // just logged. The error is thrown on in both cases, so that a group read in part is not
        // taken for the whole.
        if (error instanceof FeishuError) onRefused({ chatId, threadId }, error.message)
        throw error
      }
    },
  }
  return { archive, groupOf }
}
