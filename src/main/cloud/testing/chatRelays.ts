/*
 * Plays the relay's end of the WebSocket connections through which a desktop is reached from
 * chats. An upgrade request is matched to a relay by its path, and the opened socket is handed to
 * that relay. What the desktop sends is parsed, recorded in `received` or `broken`, and, if valid,
 * passed to `answer`, which replies as the protocol expects. Tests drive the other direction with
 * `dispatch`, `press` and `confirm`. A relay's records and settings outlast a reconnect; only the
 * socket and the greeting start anew.
 */
import { randomUUID } from 'node:crypto'
import type { IncomingMessage } from 'node:http'
import type { Duplex } from 'node:stream'
import type { BehaviorPatch, PrefsPatch, WorkspacePrefs } from '@marnu/slack-hook-protocol/bindings'
import {
  type DesktopMessage,
  type FromRelay,
  type MessageOp,
  type RelayMessage,
  readDesktopMessage,
} from '@marnu/slack-hook-protocol/messages'
import type { TaskDispatch } from '@marnu/slack-hook-protocol/tasks'
import { PREFS_PATCH_FIELDS, RELAY_PROVIDERS, type RelayProvider } from '@marnu/slack-hook-protocol/values'
import { type WebSocket, WebSocketServer } from 'ws'
import type { CloudState, Realm } from './state'

/**
 * Each relay gets its own copy and names it in `welcome`, so a test that changes `features` has to
 * do so before the desktop says hello.
 */
const FEATURES = [
  'lifecycle',
  'multi-team',
  'slack-communications',
  'bind',
  'behavior',
  'progress-ops',
  'card-ops',
  'delivery-acks',
]
const ENDPOINTS = { slack: 'slackHookWsUrl', telegram: 'telegramHookWsUrl', x: 'xHookWsUrl' } as const
/** No token that the service knows, or none any more. */
const TOKEN_REFUSED = 4401

/**
 * Slack is absent because its page is given out in the answer to `bind.start`.
 */
const CONNECT_URLS = {
  telegram: 'https://t.me/marnu_bot?start=bind-1',
  x: `https://x.com/i/oauth2/authorize?${new URLSearchParams({
    ...{ response_type: 'code', client_id: 'relay', redirect_uri: 'https://relay.example/x', scope: 'tweet.read' },
    ...{ state: 's', code_challenge: 'h', code_challenge_method: 'S256' },
  })}`,
}

export type ChatRelay = ReturnType<typeof createChatRelay>

/** One of the three relays, as one desktop sees it. It refuses what breaks the protocol. */
function createChatRelay(provider: RelayProvider) {
  const received: DesktopMessage[] = []
  // Holds why messages could not be read, not the messages themselves.
  const broken: string[] = []
  /** The messages that the desktop keeps in the chat, by their ids. */
  const shown = new Map<string, Pick<MessageOp, 'opId' | 'requestId' | 'text' | 'buttons'>>()
  /** What is chosen for the tasks in a folder. */
  const prefs = new Map<string, WorkspacePrefs>()
  const behavior: Required<BehaviorPatch> = { emojiReactions: 'status', replyQuoteDm: 'off', replyQuoteGroup: 'always' }
  let socket: WebSocket | undefined
  let isWelcome = false
  // Team ids and message ids count with the same number, so a team T1 may be followed by a message
  // m2.
  let next = 1
  const relay = {
    provider,
    features: [...FEATURES] as readonly string[],
    received,
    broken,
    shown,
    prefs,
    behavior,
    /** The ends of turns are taken, and nobody says so. */
    keepsAcknowledgements: false,
    /** Every connection of the desktop is refused for this. */
    refuses: false,
    /** The desktop has said who it is: before that it is given no tasks. */
    isConnected: () => socket !== undefined && isWelcome,
    // Ends the connection without a closing handshake. `isConnected` turns false only when the
    // close event has come.
    cut: () => socket?.terminate(),
    // Sends the text as it is, so it need not be valid JSON or a known message.
    forge: (text: string) => socket?.send(text),
    // Without a socket the message is dropped silently; nothing is queued for the next connection.
    send: <Type extends keyof FromRelay>(type: Type, payload: FromRelay[Type]) =>
      socket?.send(JSON.stringify({ type, payload })),
    // Gives the payloads of one type in the order in which they came, over all connections so far.
    of: <Type extends DesktopMessage['type']>(type: Type) =>
      received.flatMap((message) =>
        message.type === type ? [message.payload as Extract<DesktopMessage, { type: Type }>['payload']] : [],
      ),
    /** Answers the id of the task. */
    dispatch(task: Partial<TaskDispatch> & Pick<TaskDispatch, 'prompt'>): string {
      // A given id is kept, so a test can send the same task twice. It is set again after the
      // spread, so an explicit undefined in `task` can't wipe it out.
      const requestId = task.requestId ?? randomUUID()
      relay.send('task.dispatch', {
        ...{ externalKey: `${provider}:dm:lane`, workspace: null, sessionId: null },
        ...task,
        requestId,
      })
      return requestId
    },
    /** Presses a button of the newest card that has it, as whoever is in the chat. */
    press(label: string): boolean {
      // A map keeps the place of an entry that is overwritten, so the newest card is the one
      // posted last, not the one edited last.
      const card = [...shown.values()].findLast(({ buttons }) => buttons.some((button) => button.label === label))
      const button = card?.buttons.find((one) => one.label === label)
      // False means that no card has such a button. True says only that one was found: without a
      // socket the decision is still dropped.
      if (!card || !button) return false
      const { requestId, opId: interactionId } = card
      relay.send('interaction.decision', { requestId, interactionId, buttonId: button.id })
      return true
    },
    /** The user has agreed on the page that the relay has given out. */
    confirm(name = 'Acme'): void {
      // Slack has a binding message of its own, a list that here holds just the new team. The
      // others share `provider.bind.state`.
      if (provider === 'slack') {
        const team = { teamId: `T${next++}`, teamName: name, slackUserId: 'U1', slackUserName: 'ada' }
        relay.send('bind.state', { bindings: [team] })
        return
      }
      relay.send('provider.bind.state', {
        ...{ provider, state: 'confirmed', attemptId: null, bindingId: 'b1', principalId: 'p1', principalName: 'Ada' },
        ...{ scopeId: 's1', scopeName: name, connectUrl: null, expiresAt: null, reason: null, remediationUrl: null },
        actions: ['revoke', 'open_provider'],
      })
    },
    // A new connection takes the place of the old one, and the desktop has to say hello again
    // before it counts as connected.
    accept(opened: WebSocket): void {
      socket = opened
      isWelcome = false
      opened.on('close', () => {
        // The close of an older socket may arrive after a new one has been taken, and must not
        // clear that one.
        if (socket === opened) socket = undefined
      })
      opened.on('message', (data) => {
        const message = readDesktopMessage(String(data))
        // A broken message gets no answer, and the connection stays open.
        if (message.type === null) return void broken.push(message.failure)
        received.push(message)
        answer(message)
      })
    },
  }

  // Merges a patch into what is kept for the folder and returns the settings of all folders, not
  // just this one.
  function keepPrefs(patch: PrefsPatch & { readonly workspace: string }): readonly WorkspacePrefs[] {
    const { workspace } = patch
    const before = prefs.get(workspace) ?? { model: null, effort: null, agentKind: null, permissionMode: null }
    // Undefined leaves a field as it was, while null is written. A patch with only `model` and
    // then one with only `effort` leave both set.
    const changed = PREFS_PATCH_FIELDS.flatMap((name) => (patch[name] === undefined ? [] : [[name, patch[name]]]))
    prefs.set(workspace, { ...before, ...Object.fromEntries(changed), workspace })
    return [...prefs.values()]
  }

  function answer(message: DesktopMessage): void {
    // Takes type and payload as one pair, so the compiler checks that they fit; the cast is needed
    // only to pass them on separately.
    const tell = ({ type, payload }: RelayMessage) => relay.send(type, payload as never)
    switch (message.type) {
      case 'hello':
        isWelcome = true
        return void relay.send('welcome', { features: relay.features })
      case 'turn.end':
        // The message is in `received` already, so a test still sees the end of the turn that
        // nobody confirmed.
        if (relay.keepsAcknowledgements) return
        return void relay.send('turn.delivery', { requestId: message.payload.requestId, state: 'sent', attempt: 1 })
      case 'bind.start': {
        const { teamId = null } = message.payload
        // Only the page is given out here. The binding itself comes when the test calls `confirm`.
        const authorizeUrl = 'https://slack.com/oauth/v2/authorize?client_id=relay'
        const nothing = { message: null, installUrl: null, reason: null }
        return void relay.send('bind.progress', { teamId, state: 'pending', authorizeUrl, ...nothing })
      }
      case 'bind.revoke':
        // Revoking just a pending attempt gets no reply; otherwise the desktop is told that no
        // bindings are left.
        if (!message.payload.pendingOnly) relay.send('bind.state', { bindings: [] })
        return
      case 'provider.bind.start': {
        const attempt = { attemptId: 'a1', expiresAt: Date.now() + 60_000, state: 'awaiting_confirmation' } as const
        const actions = ['open_connect_url', 'cancel'] as const
        const connectUrl = CONNECT_URLS[message.payload.provider]
        // The empty binding comes first in the spread, so the attempt and its address replace its
        // nulls.
        return void tell({
          type: 'provider.bind.state',
          payload: { ...NO_BINDING, ...attempt, provider: message.payload.provider, connectUrl, actions },
        })
      }
      case 'provider.bind.revoke':
        return void tell({
          type: 'provider.bind.state',
          payload: { ...NO_BINDING, provider: message.payload.provider, state: 'revoked', actions: ['retry'] },
        })
      case 'prefs.set':
        return void relay.send('prefs.state', {
          ...{ replyTo: message.payload.requestId, bound: true, prefs: keepPrefs(message.payload) },
        })
      case 'provider.prefs.set': {
        const { requestId: replyTo, provider: service, bindingId } = message.payload
        // Hides the outer map of the same name within this case; `keepPrefs` still writes to that
        // map.
        const prefs = keepPrefs(message.payload)
        return void relay.send('provider.prefs.state', {
          ...{ replyTo, provider: service, bindingId: bindingId ?? '', prefs },
        })
      }
      case 'provider.behavior.get':
      case 'provider.behavior.set': {
        // Reading and writing share this path: whatever fields remain beside the two ids are
        // merged, and the reply has the whole result.
        const { requestId: replyTo, bindingId, ...patch } = message.payload
        Object.assign(behavior, patch)
        return void relay.send('provider.behavior.state', { ...behavior, replyTo, bindingId })
      }
      case 'tool.request':
        // Nothing is run: each request succeeds with an empty result.
        return void relay.send('tool.response', { replyTo: message.payload.requestId, ok: true, result: {} })
      case 'msg.op': {
        const { opId, requestId, op, text, buttons } = message.payload
        // Without an id the message is a new one and gets the next, such as m1; with an id it
        // changes or deletes that message.
        const messageId = message.payload.messageId ?? `m${next++}`
        // An edited message keeps the `opId` of its first operation, which `press` sends back as
        // the interaction's id. Text, buttons and request id are those of the latest operation.
        if (op === 'delete') shown.delete(messageId)
        else shown.set(messageId, { opId: shown.get(messageId)?.opId ?? opId, requestId, text, buttons })
        return void relay.send('msg.op.result', { opId, messageId })
      }
      // Other messages are recorded but get no answer.
      default:
    }
  }
  return relay
}

/**
 * Stands below the function that uses it, which works because it is read only when a message
 * arrives, after the module has loaded.
 */
const NO_BINDING = {
  ...{ attemptId: null, bindingId: null, principalId: null, principalName: null, scopeId: null, scopeName: null },
  ...{ connectUrl: null, expiresAt: null, reason: null, remediationUrl: null },
}

/** The relays through which Slack, Telegram and X reach a desktop. Only who calls `offer` has them. */
export function chatRelays(
  state: CloudState,
  endpoints: Record<string, string>,
  urls: Readonly<Partial<Record<Realm, string>>>,
) {
  // Listens on no port of its own: whoever owns the HTTP server has to pass its upgrade requests
  // to `accept`.
  const sockets = new WebSocketServer({ noServer: true })
  const relays = {
    slack: createChatRelay('slack'),
    telegram: createChatRelay('telegram'),
    x: createChatRelay('x'),
  }
  return {
    ...relays,
    /** From now on the cloud names their addresses. */
    offer(...providers: readonly RelayProvider[]): void {
      // Called with no names, it offers all the relays.
      for (const provider of providers.length ? providers : RELAY_PROVIDERS) {
        // Replaces only the leading `http`, so `https` becomes `wss`.
        endpoints[ENDPOINTS[provider]] = `${urls.global?.replace(/^http/, 'ws')}/hook/${provider}`
      }
    },
    /** False for a socket that is none of theirs. */
    accept(request: IncomingMessage, connection: Duplex, head: Buffer): boolean {
      // The whole URL has to match, so a path with a query belongs to no relay.
      const relay = RELAY_PROVIDERS.map((provider) => relays[provider]).find(
        ({ provider }) => request.url === `/hook/${provider}`,
      )
      // The connection is left untouched, so the caller can still deal with it.
      if (!relay) return false
      // The handshake is completed even for a desktop that is refused, since a close code can only
      // be sent over an open WebSocket.
      sockets.handleUpgrade(request, connection, head, (opened) => {
        if (relay.refuses || !state.whoAsks(request)) opened.close(TOKEN_REFUSED, 'token refused')
        else relay.accept(opened)
      })
      return true
    },
    close(): void {
      // Ends the open connections at once, without waiting for the desktop to answer a close.
      for (const opened of sockets.clients) opened.terminate()
      sockets.close()
    },
  }
}
