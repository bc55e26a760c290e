/*
 * Passes pushes meant for windows on to linked devices and guests, by the topics each one follows.
 * It listens to the router from the moment it is created until dispose; follow and forget change
 * the shared map of followers that each push is checked against. A push is matched to topics,
 * shortened, put into line form, and for guests filtered once more.
 */
import { type PushChannel, type SessionEventPush, sessionChannels } from '@marnu/maker-shared/channels'
import { recordOf } from '@marnu/maker-shared/records'
import { MAX_CUT_RESULT_CHARS, type SessionMessage } from '@marnu/maker-shared/sessionRecords'
import type { Router } from '../../foundation/router'
import type { Guest } from '../guests'
import { toLine } from '../lineValues'
import { SESSIONS_TOPIC, sessionTopic } from '../protocol'
import type { DeviceLinkClient, PeerKey } from '../types'

/** Tells linked devices what windows hear, as far as each follows it. */
export function createTopicPushes(client: Pick<DeviceLinkClient, 'push'>, router: Pick<Router, 'onPush'>) {
  const followers = new Map<PeerKey, { readonly topics: ReadonlySet<string>; readonly guest?: Guest }>()

  function tell(channel: PushChannel, payload: unknown): void {
    if (followers.size === 0) return
    const topics = topicsOf(channel, payload)
    let told: unknown
    for (const [peer, { topics: followed, guest }] of followers) {
      const wanted = topics.filter((topic) => followed.has(topic))
      if (!wanted.length || (guest && channel.callers !== 'app-or-guest')) continue
      // Made at the first follower who wants it and then used for the others, so a push nobody
      // follows costs no conversion.
      told ??= toLine(withoutDetails(channel, payload))
      const heard = guest ? guest.hear(channel.name, told) : told
      // For a guest undefined means that it isn't his; a device gets the push even without a
      // payload.
      if (!guest || heard !== undefined) client.push(peer, channel.name, heard, wanted)
    }
  }

  return {
    /** From now on the device hears of these, and of no others. Answers those that are new to it. */
    follow(peer: PeerKey, topics: readonly string[], guest?: Guest): readonly string[] {
      // Read before the entry is replaced. Whoever followed a and b and now sends b and c gets c
      // as the answer, and no longer hears of a.
      const before = followers.get(peer)?.topics
      if (topics.length) followers.set(peer, { topics: new Set(topics), ...(guest && { guest }) })
      else followers.delete(peer)
      return topics.filter((topic) => !before?.has(topic))
    },
    forget: (peer: PeerKey) => void followers.delete(peer),
    dispose: router.onPush(tell),
  }
}

const { maker, localDb } = sessionChannels

/** Long results of tools leave with their beginning only, as in a page of history: whoever opens one asks for it. */
function withoutDetails({ name }: PushChannel, payload: unknown): unknown {
  if (name === localDb.messages.onCreated.name) {
    const { message } = payload as { readonly message: SessionMessage }
    const { role, content } = message
    if (role !== 'tool_result' || content.length <= MAX_CUT_RESULT_CHARS) return payload
    // A copy, since the payload itself isn't this function's to change; fullLength tells how much
    // there was before the cut.
    const cut = { ...message, content: content.slice(0, MAX_CUT_RESULT_CHARS), fullLength: content.length }
    return { ...(payload as object), message: cut }
  }
  if (name !== maker.onEvent.name) return payload
  const { event } = payload as SessionEventPush
  if (event.type !== 'tool_result_full' || event.data.fullText.length <= MAX_CUT_RESULT_CHARS) return payload
  const data = { ...event.data, fullText: event.data.fullText.slice(0, MAX_CUT_RESULT_CHARS) }
  return { ...(payload as object), event: { ...event, data } }
}

function topicsOf({ topics }: PushChannel, payload: unknown): readonly string[] {
  // A session with a lead is told under the lead's topic: sessionId s1 with leadSessionId s2 gives
  // the topic of s2. Without a lead its own id counts.
  const { sessionId, leadSessionId = sessionId } = recordOf(payload)
  return topics.flatMap((topic) => {
    if (topic === 'sessions') return SESSIONS_TOPIC
    return typeof leadSessionId === 'string' ? sessionTopic(leadSessionId) : []
  })
}
