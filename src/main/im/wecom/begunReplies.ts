import { BoundedMap } from '@marnu/maker-shared/boundedMap'
import { type JsonRecord, parseJson, recordsIn, textOf } from '@marnu/maker-shared/records'
import { errorText } from '../../foundation/errorCode'
import type { ImHost } from '../types'

/** A stream can be changed for six minutes. */
const STREAM_SAFE_TIMEOUT_MS = 5 * 60_000
const MAX_FRAMES = 500

interface Stream {
  readonly frameId: string
  readonly streamId: string
  readonly startedAt: number
}

interface BegunReply extends Stream {
  /** False when WeCom doesn't take it. */
  readonly opened: Promise<boolean>
  readonly timer: NodeJS.Timeout
}

interface BegunRepliesDeps extends Pick<ImHost, 'notes' | 't' | 'log'> {
  readonly request: (cmd: string, body: JsonRecord, requestId: string) => Promise<unknown>
}

/** Messages in which an answer is to stand that isn't there yet. Each gets its last words, also when the app ends before. */
export function createBegunReplies({ notes, request, t, log }: BegunRepliesDeps) {
  /** Of messages that can still be answered in place. */
  const frames = new BoundedMap<string, string>(MAX_FRAMES)
  const begun = new Map<string, BegunReply>()

  function write(): void {
    const streams = [...begun].map(([userId, { frameId, streamId, startedAt }]) => ({
      ...{ userId, frameId, streamId, startedAt },
    }))
    try {
      notes.write(JSON.stringify(streams))
    } catch (error) {
      log.warn('an answer that has begun may stay without its words', { error: errorText(error) })
    }
  }

  const respond = ({ frameId, streamId: id }: Stream, content: string, finish: boolean): Promise<boolean> =>
    request('aibot_respond_msg', { msgtype: 'stream', stream: { id, finish, content } }, frameId).then(
      () => true,
      (error) => {
        log.info('the answer goes as a message of its own', { error: errorText(error) })
        return false
      },
    )

  function add(userId: string, stream: Stream, opened: Promise<boolean>): void {
    const left = stream.startedAt + STREAM_SAFE_TIMEOUT_MS - Date.now()
    const timer = setTimeout(() => void leave(userId), left).unref()
    begun.set(userId, { ...stream, opened, timer })
  }

  function take(userId: string): BegunReply | undefined {
    const reply = begun.get(userId)
    if (!reply) return undefined
    begun.delete(userId)
    clearTimeout(reply.timer)
    return reply
  }

  /** Its answer comes too late for it, so it says that. */
  async function leave(userId: string): Promise<void> {
    await end(userId, t('im.turn.takesLonger'))
  }

  async function end(userId: string, text: string): Promise<string | undefined> {
    const reply = take(userId)
    if (!reply) return undefined
    const isThere = (await reply.opened) && (await respond(reply, text, true))
    write()
    return isThere ? reply.streamId : undefined
  }

  return {
    noteFrame: (messageId: string, frameId: string) => void frames.set(messageId, frameId),
    begin(userId: string, messageId: string): void {
      const frameId = frames.get(messageId)
      if (frameId === undefined) return
      frames.delete(messageId)
      void leave(userId)
      const stream = { frameId, streamId: crypto.randomUUID(), startedAt: Date.now() }
      add(userId, stream, respond(stream, t('im.turn.working'), false))
      write()
    },
    /** Writes the answer where it has begun. Undefined when it has to go as a message of its own. */
    end,
    leaveAll: (): Promise<unknown> => Promise.all([...begun.keys()].map(leave)),
    /** The connection is another one; what was begun goes on. */
    restore(): void {
      for (const { userId, frameId, streamId, startedAt } of recordsIn(parseJson(notes.read() ?? ''))) {
        const [to, frame, id] = [textOf(userId), textOf(frameId), textOf(streamId)]
        if (!to || !frame || !id || begun.has(to) || Date.now() - Number(startedAt) >= STREAM_SAFE_TIMEOUT_MS) continue
        add(to, { frameId: frame, streamId: id, startedAt: Number(startedAt) }, Promise.resolve(true))
      }
    },
    dispose(): void {
      for (const userId of [...begun.keys()]) take(userId)
    },
  }
}
