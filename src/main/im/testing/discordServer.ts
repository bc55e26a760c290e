/*
 * Plays Discord's HTTP interface and its gateway for one bot, with all state in memory. Messages
 * of people and of the bot share one list, from which history, edits and `shown` are served. Each
 * new message is dispatched to all sessions: a connected one gets it at once, a disconnected one
 * has it queued until it resumes. A client first identifies, which creates a session and greets
 * it, and after a lost connection may resume that session by its id. Switches such as `refuse`,
 * `mute` and `loseNextAnswer` change how later requests are answered.
 */
import type { WebSocket } from 'ws'
import type { Service, SocketService } from '../../foundation/network/serviceProxy.testing'
import { idAt, isLater } from '../discord/ids'
import type { DiscordMessage } from '../discord/messages'
import { readBody, type StandIn } from './standIn'

const GATEWAY = 'gateway.discord.gg'
const RESUME_GATEWAY = 'gateway-us-east1-b.discord.gg'
const PRIVATE_CHAT = '5'
const BOT = { id: '1', username: 'helper', bot: true }
const SERVER = { id: '70', name: 'Shop', roles: [{ id: '71', tags: { bot_id: BOT.id } }] }
const CHANNELS = [
  { id: '72', name: 'general' },
  { id: '73', name: 'plans' },
]
const MESSAGE_CONTENT = 1 << 15

/** What is said in a channel of the server. */
export const inChannel = (channel_id: string) => ({ channel_id, guild_id: SERVER.id })

interface Button {
  readonly label: string
  readonly custom_id: string
}

interface Sent extends DiscordMessage {
  readonly embeds?: readonly { readonly description: string }[]
  readonly components?: readonly { readonly components: readonly Button[] }[]
  readonly nonce?: string
  readonly enforce_nonce?: boolean
}

/** A connected computer, or one that may come back. */
interface Session {
  /**
   * Undefined while disconnected, which makes `tell` queue its frames in `missed`.
   */
  socket: WebSocket | undefined
  sequence: number
  readonly missed: string[]
}

export interface DiscordStandIn extends StandIn {
  /** `more` are further parts of the message, as Discord names them. Answers its id. */
  say(person: string, text: string, more?: object): string
  /** What the bot has written into a channel, oldest first. */
  shownIn(channel: string): readonly string[]
  /** Where sessions were gone on with, nobody answers any more. */
  moveAway(): void
  /** The next message arrives, and its sender never hears of that. */
  loseNextAnswer(): void
  /** All requests get this status. */
  refuse(status: number | undefined): void
  /** The bot may not write there. */
  mute(channel: string): void
  /** The user has not switched on that the bot reads what others say. */
  forbidReading(): void
}

/** Stands for Discord, as one bot sees it, also from several computers. */
export function discordServer(): DiscordStandIn {
  const messages: Sent[] = []
  const requests: string[] = []
  const sessions = new Map<string, Session>()
  const answered = new Set<string>()
  const muted = new Set<string>()
  let count = 0
  let isResumed = false
  let isNextLost = false
  let isReadingForbidden = false
  let refusal: number | undefined
  // The rising count keeps two ids apart that are made in the same millisecond.
  const nextId = () => String(BigInt(idAt(Date.now())) + BigInt(++count))
  const tell = (session: Session, t: string, d: object) => {
    // The number rises for queued frames too, so a session that stood at 3 and missed two events
    // gets them as 4 and 5, and RESUMED as 6.
    const frame = JSON.stringify({ op: 0, t, s: ++session.sequence, d })
    if (session.socket) session.socket.send(frame)
    else session.missed.push(frame)
  }
  const dispatch = (t: string, d: object) => {
    for (const session of sessions.values()) tell(session, t, d)
  }
  // Uses `||` and not `??`, so that an empty content also gives way to the text of the first
  // embed.
  const textOf = ({ content, embeds }: Sent) => content || embeds?.[0]?.description || ''
  const ofBot = () => messages.filter(({ author }) => author.id === BOT.id)
  const buttonsOf = ({ components = [] }: Sent) => components.flatMap((row) => row.components)

  function list(channel: string, query: URLSearchParams): readonly Sent[] {
    const [before, after] = [query.get('before'), query.get('after')]
    const found = messages.filter(
      ({ id, channel_id }) =>
        channel_id === channel && (!before || isLater(before, id)) && (!after || isLater(id, after)),
    )
    const limit = Number(query.get('limit') ?? 50)
    // With `after`, the page holds the oldest matches, otherwise the newest; both come newest
    // first. Of messages 1 to 5 with a limit of 2, `after=1` gives 3, 2, and no bound gives 5, 4.
    // `guild_id` is left out here, though events carry it.
    return (after ? found.slice(0, limit) : found.slice(-limit)).toReversed().map(({ guild_id, ...rest }) => rest)
  }

  function post(channel_id: string, given: Sent): Sent {
    // A message sent again with the same enforced nonce gets the first one back, and is neither
    // stored nor dispatched twice. This is what lets a sender repeat itself after
    // `loseNextAnswer`.
    const known = given.enforce_nonce && messages.find(({ nonce }) => nonce !== undefined && nonce === given.nonce)
    if (known) return known
    const sent = { ...given, id: nextId(), channel_id, author: BOT }
    messages.push(sent)
    dispatch('MESSAGE_CREATE', { ...sent, ...(channel_id !== PRIVATE_CHAT && { guild_id: SERVER.id }) })
    return sent
  }

  const service: Service = async (request, response) => {
    const body = (await readBody(request)).toString()
    requests.push(`${request.method} ${request.url} ${body}`)
    const answer = (status: number, value?: object) =>
      void response.writeHead(status, { 'content-type': 'application/json' }).end(value && JSON.stringify(value))
    if (refusal) return answer(refusal, { message: 'no' })
    if (request.headers.authorization !== `Bot ${DISCORD_TOKEN}`) return answer(401, { message: '401: Unauthorized' })
    const { pathname, searchParams } = new URL(request.url ?? '', 'https://discord.com')
    if (pathname.endsWith('/gateway/bot')) return answer(200, { url: `wss://${GATEWAY}` })
    if (pathname.endsWith('/users/@me')) return answer(200, BOT)
    if (pathname.endsWith('/users/@me/channels')) return answer(200, { id: PRIVATE_CHAT })
    if (pathname.endsWith('/@me')) return answer(204)
    const [, press] = /\/interactions\/(\w+)\//.exec(pathname) ?? []
    if (press) {
      // A press can be acknowledged once; the second attempt gets an error.
      if (answered.has(press)) return answer(400, { code: 40060, message: 'already acknowledged' })
      answered.add(press)
      return answer(204)
    }
    const [, channel = '', id] = /\/channels\/(\d+)\/messages(?:\/(\d+))?$/.exec(pathname) ?? []
    if (request.method === 'GET') return answer(200, list(channel, searchParams))
    // Stands after the GET, so a muted channel can still be read.
    if (muted.has(channel)) return answer(403, { code: 50013, message: 'Missing Permissions' })
    const given = JSON.parse(body) as Sent
    // Without an id in the path the place is -1, `before` is undefined and the message is posted
    // as new. With an id that nobody has, the answer is 404.
    const place = id === undefined ? -1 : messages.findIndex((one) => one.id === id)
    const before = messages[place]
    if (id !== undefined && !before) return answer(404, { code: 10008, message: 'Unknown Message' })
    const sent = before ? { ...before, ...given } : post(channel, given)
    // An edit is put back at the same index, so the order stays. It dispatches no event.
    if (before) messages[place] = sent
    // By now the message is stored and dispatched, and only the answer is dropped. Reads,
    // acknowledgements and refused requests return earlier and do not use up the switch.
    if (isNextLost) {
      isNextLost = false
      return void response.destroy()
    }
    return answer(200, sent)
  }

  function greet(session: Session, session_id: string): void {
    tell(session, 'READY', { session_id, resume_gateway_url: `wss://${RESUME_GATEWAY}`, user: BOT })
    const channels = CHANNELS.map((channel) => ({
      ...channel,
      last_message_id: messages.findLast(({ channel_id }) => channel_id === channel.id)?.id ?? null,
    }))
    tell(session, 'GUILD_CREATE', { ...SERVER, channels, threads: [] })
  }

  const talk: SocketService = (opened) => {
    opened.send(JSON.stringify({ op: 10, d: { heartbeat_interval: 20_000 } }))
    opened.on('close', () => {
      // Compares with this very socket, so that an old connection which closes late does not
      // detach a session that has already resumed on a new one. The session itself stays in the
      // map.
      for (const session of sessions.values()) if (session.socket === opened) session.socket = undefined
    })
    opened.on('message', (data) => {
      const { op, d } = JSON.parse(String(data)) as {
        readonly op: number
        readonly d: { readonly intents: number; readonly session_id: string } | null
      }
      if (op === 1) opened.send(JSON.stringify({ op: 11 }))
      if (op === 2) {
        // Refuses only a client that asks for this intent; one that does without it still gets a
        // session.
        if (isReadingForbidden && (d?.intents ?? 0) & MESSAGE_CONTENT) return opened.close(4014, 'Disallowed intents')
        // Sessions are never removed from the map, so its size gives a fresh id: s1, s2 and so on.
        const id = `s${sessions.size + 1}`
        const session: Session = { socket: opened, sequence: 0, missed: [] }
        sessions.set(id, session)
        greet(session, id)
      }
      const resumed = op === 6 && sessions.get(d?.session_id ?? '')
      // An unknown session id ends here as well, without any answer.
      if (!resumed) return
      isResumed = true
      resumed.socket = opened
      // `splice(0)` empties the queue while handing it over, so a later resume does not repeat
      // these frames. They go out in their old order, before RESUMED.
      for (const frame of resumed.missed.splice(0)) opened.send(frame)
      tell(resumed, 'RESUMED', {})
    })
  }
  const sockets: Record<string, SocketService> = { [GATEWAY]: talk, [RESUME_GATEWAY]: talk }
  const file: Service = (_request, response) => void response.end('file')
  return {
    credentials: { token: DISCORD_TOKEN },
    services: { 'discord.com': service, 'cdn.discord.com': file },
    sockets,
    requests,
    say(person, text, more) {
      const author = { id: person, username: person }
      // `more` comes last, so it can move the message out of the private chat, as the result of
      // `inChannel` does.
      const message = { id: nextId(), channel_id: PRIVATE_CHAT, content: text, author, ...more }
      messages.push(message)
      dispatch('MESSAGE_CREATE', message)
      return message.id
    },
    press(person, label) {
      // The newest message of the bot with such a button counts. If there is none, the event still
      // goes out, without a message or `custom_id`.
      const card = ofBot().findLast((message) => buttonsOf(message).some((button) => button.label === label))
      const button = card && buttonsOf(card).find((one) => one.label === label)
      const user = { id: person }
      const isPrivate = card?.channel_id === PRIVATE_CHAT
      dispatch('INTERACTION_CREATE', {
        ...{ id: nextId(), token: 'x', type: 3, message: card, data: { custom_id: button?.custom_id } },
        ...(isPrivate ? { user } : { member: { user }, guild_id: SERVER.id }),
      })
    },
    shown: () => ofBot().map(textOf),
    shownIn: (channel) =>
      ofBot()
        .filter(({ channel_id }) => channel_id === channel)
        .map(textOf),
    cut() {
      for (const { socket } of sessions.values()) socket?.terminate()
    },
    wasGoneOn: () => isResumed,
    moveAway: () => void delete sockets[RESUME_GATEWAY],
    loseNextAnswer() {
      isNextLost = true
    },
    refuse(status) {
      refusal = status
    },
    mute: (channel) => void muted.add(channel),
    forbidReading() {
      isReadingForbidden = true
    },
  }
}

/**
 * Declared below the functions that use it, which works because they read it when they run, after
 * the module has loaded.
 */
const DISCORD_TOKEN = `${Buffer.from('100200300400500600').toString('base64url')}.Gabcde.${'x'.repeat(38)}`
