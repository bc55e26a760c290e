import { setTimeout as wait } from 'node:timers/promises'
import { BoundedMap } from '@marnu/maker-shared/boundedMap'
import type { HostText } from '../../foundation/types'
import { FinalError } from '../socket'
import { idAt, isLater } from './ids'
import type { Memory } from './memory'
import { type DiscordMessage, idOf } from './messages'
import { DiscordError, type DiscordRest } from './rest'

/** For some minutes Discord knows a message again by its nonce. */
const FRESH_MS = 60_000
/** So long the computer that has answered before goes first. */
const SECOND_PAUSE_MS = 4000
const MAX_RETRY_PAUSE_MS = 30_000
const MAX_CHANNELS = 500

type Order = Pick<DiscordMessage, 'channel_id' | 'id'>

interface AnswersDeps {
  readonly ask: DiscordRest
  readonly memory: Memory
  readonly signal: AbortSignal
  /** Of the bot itself. */
  readonly ownId: () => string
  /** Another computer answers with this bot. */
  readonly onOthers: () => void
  readonly t: HostText
}

/**
 * Each computer that is connected with a bot gets all messages. The first message of an answer is posted as soon as its
 * order comes, and Discord takes it once: whoever has posted it does the order.
 */
export function createAnswers({ ask, memory, signal, ownId, onOthers, t }: AnswersDeps) {
  const mark = `answer:${memory.computer}`
  /** Of each channel the last message of the bot. What is to be read next stands below it. */
  const last = new BoundedMap<string, string>(MAX_CHANNELS)
  /** Of each channel the order that is being taken. What is said meanwhile answers it. */
  const inWork = new Map<string, string>()
  let isSecond = false

  const isOurs = ({ components = [] }: DiscordMessage) =>
    components.some((row) => row.components?.some(({ custom_id }) => custom_id === mark))

  /** An older order may be done long since. */
  async function findAnswer({ channel_id, id }: Order): Promise<DiscordMessage | undefined> {
    if (isLater(id, idAt(Date.now() - FRESH_MS))) return undefined
    const later = await persistently(() =>
      ask<readonly DiscordMessage[]>('GET', `/channels/${channel_id}/messages?after=${id}&limit=100`),
    )
    return later.find(({ author, message_reference }) => author.id === ownId() && message_reference?.message_id === id)
  }

  const post = ({ channel_id, id }: Order) =>
    persistently(() =>
      ask<DiscordMessage>('POST', `/channels/${channel_id}/messages`, {
        content: `${t('im.turn.working')}…`,
        components: [{ type: 1, components: [{ type: 2, style: 2, label: '🖥', custom_id: mark, disabled: true }] }],
        message_reference: { message_id: id, fail_if_not_exists: false },
        ...{ allowed_mentions: { parse: [] }, nonce: id, enforce_nonce: true },
      }),
    )

  /** Until Discord has said yes or no. */
  async function persistently<T>(request: () => Promise<T>): Promise<T> {
    for (let pause = 1000; ; pause = Math.min(pause * 2, MAX_RETRY_PAUSE_MS)) {
      try {
        return await request()
      } catch (error) {
        const isRefused = error instanceof DiscordError && error.status < 500 && error.status !== 429
        if (isRefused || error instanceof FinalError || signal.aborted) throw error
        await wait(pause, undefined, { signal, ref: false })
      }
    }
  }

  const change = (answer: string, message: object) =>
    ask('PATCH', `/channels/${answer.replace(':', '/messages/')}`, {
      ...{ content: '', embeds: [], components: [], allowed_mentions: { parse: [] } },
      ...message,
    })

  /** Nothing follows in it. */
  async function close(order: string, content: string): Promise<void> {
    const answer = memory.answerTo(order)
    memory.endAnswer(order)
    if (answer) await change(answer, { content }).catch(() => {}) // it only tidies up
  }

  return {
    /** False when another computer does the order. Fails where the bot may not write. */
    async begin(order: Order): Promise<boolean> {
      const { channel_id } = order
      // Begun before the last end of the app: the session may have it already.
      if (memory.answerTo(idOf(order))) return true
      if (isSecond) await wait(SECOND_PAUSE_MS, undefined, { signal, ref: false })
      const earlier = await findAnswer(order)
      const first = earlier ?? (await post(order))
      isSecond = !isOurs(first)
      if (isSecond) {
        // An earlier one may be of this computer, and complete.
        if (!earlier) onOthers()
        return false
      }
      memory.noteAnswer(idOf(order), idOf({ channel_id, id: first.id }))
      last.set(channel_id, first.id)
      inWork.set(channel_id, idOf(order))
      return true
    },
    /** The session has it, and says more later. */
    expect(order: string): void {
      const [channel = ''] = order.split(':')
      if (inWork.get(channel) === order) inWork.delete(channel)
    },
    /** It was taken. Where nothing more is to be said, it says that. */
    async end(order: Order): Promise<void> {
      if (inWork.get(order.channel_id) !== idOf(order)) return
      inWork.delete(order.channel_id)
      await close(idOf(order), t('im.question.received'))
    },
    close,
    /** Writes into the message that has begun the answer. Undefined when there is none, or others stand below it. */
    async fill(channel: string, replyTo: string | undefined, message: object): Promise<string | undefined> {
      const order = replyTo ?? inWork.get(channel)
      const answer = order && memory.answerTo(order)
      if (!order || !answer) return undefined
      if ((last.get(channel) ?? answer.split(':')[1]) !== answer.split(':')[1]) {
        await close(order, '⬇️')
        return undefined
      }
      try {
        await change(answer, message)
      } catch (error) {
        if (!(error instanceof DiscordError) || error.status !== 404) throw error
        memory.endAnswer(order)
        return undefined
      }
      memory.endAnswer(order)
      return answer
    },
    /** Answers that have begun above it go on below. */
    noteSent(channel: string, id: string): void {
      last.set(channel, id)
      for (const order of memory.begunIn(channel)) if (inWork.get(channel) !== order) void close(order, '⬇️')
    },
  }
}

export type Answers = ReturnType<typeof createAnswers>
