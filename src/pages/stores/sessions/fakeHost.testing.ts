/*
 * Plays a sequence of host steps to the listeners of a session bridge and answers the bridge's
 * questions late, so that pushes and answers can cross. play() first takes a step into the host's
 * own memory, then pushes it, then brings the waiting answers one step nearer; deliver() hands
 * over those that are due. The content of an answer is fixed when the question is asked, so it can
 * be out of date on arrival.
 */
import type { ActiveSession, SessionEventPush } from '@marnu/maker-shared/channels'
import type { InputQueueProjection } from '@marnu/maker-shared/inputQueue'
import type { InteractionRequest } from '@marnu/maker-shared/interactions'
import type { SessionMessage } from '@marnu/maker-shared/sessionRecords'
import type { SessionBridge } from '../../host'

/** What the host tells the windows, as plain data. */
export type HostStep =
  | { readonly event: SessionEventPush['event']; readonly persistId?: string; readonly textOffset?: number }
  | { readonly row: SessionMessage }
  | { readonly queue: Partial<InputQueueProjection> }
  | { readonly question: InteractionRequest }
  | { readonly dismissed: string }

export const sessionId = 'session'

/** A host that plays steps. Its answers say what it knew when it was asked. */
export class FakeHost {
  readonly #listeners = new Map<string, Set<(payload: never) => void>>()
  readonly #rows = new Map<string, SessionMessage>()
  readonly #questions = new Map<string, InteractionRequest>()
  #queue: InputQueueProjection = emptyQueue
  #isRunning = false
  /** The texts that stream now, by the client id of their row. */
  readonly #open = new Map<string, { readonly role: string; readonly text: string }>()
  /** How many steps an answer takes to arrive. */
  delay = () => 0
  readonly #answers: { left: number; readonly deliver: () => void }[] = []
  readonly asked: string[] = []
  /** Nobody hears what it says. */
  isCutOff = false

  /**
   * With a delay of 2, a question asked between steps is due after two more. One that a listener
   * asks during a step is due after one more, as that step counts down, too.
   */
  play(step: HostStep): void {
    this.#remember(step)
    const [name, payload] = toPush(step)
    // While cut off, the host still remembers the step and its answers still come due; only the
    // push is lost.
    const listeners = this.isCutOff ? [] : (this.#listeners.get(name) ?? [])
    for (const listener of listeners) listener({ sessionId, ...payload } as never)
    for (const answer of this.#answers) answer.left--
  }

  /** Lets the answers arrive whose time has come, or all of them. */
  async deliver({ all = false } = {}): Promise<void> {
    // filter() makes a copy, which lets the loop take answers out of the list. Questions that
    // follow from these answers are asked only afterwards and wait for another call, even with
    // all.
    for (const answer of this.#answers.filter(({ left }) => all || left <= 0)) {
      this.#answers.splice(this.#answers.indexOf(answer), 1)
      answer.deliver()
    }
    // The page's steps after an answer are promises, too.
    for (let turn = 0; turn < 6; turn++) await Promise.resolve()
  }

  get isWaitedFor(): boolean {
    return this.#answers.length > 0
  }

  readonly bridge = {
    maker: {
      onEvent: this.#on('event'),
      onInteractionRequest: this.#on('question'),
      onInteractionDismissed: this.#on('dismissed'),
      listActive: () => this.#answer('listActive', this.#active()),
      listPendingInteractions: () =>
        this.#answer(
          'listPendingInteractions',
          [...this.#questions.values()].map((request) => ({ request })),
        ),
      subagents: { get: () => this.#answer('subagent', null) },
      send: () => this.#answer('send', { accepted: true, clientId: 'u1', queued: false }),
      input: {
        onProjection: this.#on('queue'),
        getProjection: () => this.#answer('getProjection', this.#queue),
      },
    },
    localDb: {
      sessions: { get: () => this.#answer('get', null) },
      sessionsPush: { onCreated: this.#on('session'), onPatched: this.#on('patch') },
      messages: {
        onCreated: this.#on('row'),
        onDeleted: this.#on('deleted'),
        list: () => this.#answer('messages', { messages: this.#stored(), hasMore: false }),
      },
    },
  } as unknown as SessionBridge

  #on(name: string) {
    return (listener: (payload: never) => void) => {
      const listeners = this.#listeners.get(name) ?? new Set()
      this.#listeners.set(name, listeners.add(listener))
      return () => listeners.delete(listener)
    }
  }

  #answer<T>(name: string, value: T): Promise<T> {
    this.asked.push(name)
    return new Promise((resolve) => {
      this.#answers.push({ left: this.delay(), deliver: () => resolve(value) })
    })
  }

  #remember(step: HostStep): void {
    if ('row' in step) this.#rows.set(step.row.clientId, step.row)
    // Fields that a queue step leaves out fall back to the empty queue and don't keep their former
    // value.
    if ('queue' in step) this.#queue = { ...emptyQueue, ...step.queue }
    if ('question' in step) this.#questions.set(step.question.requestId, step.question)
    if ('dismissed' in step) this.#questions.delete(step.dismissed)
    if (!('event' in step)) return
    const { event, persistId = '', textOffset = 0 } = step
    if (event.type === 'status') this.#isRunning = event.data.isRunning
    if (event.type === 'done') {
      this.#isRunning = false
      this.#open.clear()
    }
    if (event.type !== 'text' && event.type !== 'thinking') return
    const role = event.type === 'text' ? 'assistant' : 'thinking'
    // One text of a kind at a time: the next one ends it.
    for (const [id, text] of this.#open) if (text.role === role && id !== persistId) this.#open.delete(id)
    // The offset says how much of the held text stays: "Hello" with offset 3 and "p!" becomes
    // "Help!". A chunk that is sent again at its own offset therefore doesn't double.
    const before = this.#open.get(persistId)?.text.slice(0, textOffset) ?? ''
    const isFinal = event.type === 'text' ? event.data.isFinal : event.data.stage === 'final'
    // A finished text leaves the open ones, and only a row step puts it among the stored messages.
    if (isFinal) this.#open.delete(persistId)
    else this.#open.set(persistId, { role, text: before + event.data.text })
  }

  #active(): readonly ActiveSession[] {
    // At most one assistant text is open, as #remember drops the others of that role, so the first
    // is the one.
    const [answer] = [...this.#open].filter(([, { role }]) => role === 'assistant')
    const openText = answer ? { persistId: answer[0], text: answer[1].text } : null
    const turn = { isTurnRunning: this.#isRunning, turnStartedAtMs: this.#isRunning ? 1 : null }
    return [{ sessionId, agentKind: 'codex', openText, runningTasks: [], ...turn }]
  }

  #stored(): readonly SessionMessage[] {
    // A row that has arrived wins over the open text with its id, so no client id is answered
    // twice.
    const open = [...this.#open].filter(([clientId]) => !this.#rows.has(clientId))
    const streaming = open.map(([clientId, { role, text }]) => ({
      clientId,
      id: `row-${clientId}`,
      role,
      content: text,
      createdAt: timeOf(clientId),
      isStreaming: true,
    }))
    return [...this.#rows.values(), ...streaming]
  }
}

/**
 * It is read when a FakeHost is built, not when the class is defined, so it can stand below the
 * class.
 */
const emptyQueue: InputQueueProjection = {
  sessionId,
  pendingQueue: [],
  queuePaused: false,
  queueAbortPending: false,
  steeringQueueClientIds: [],
  recovery: null,
  error: null,
  clearBoundaryMs: null,
  activeClientId: null,
}

/** Rows stand in the order of the numbers that end their ids. */
export function timeOf(clientId: string): string {
  // 'u12' gives 12 and so twelve seconds after the epoch. Digits from anywhere in the id are
  // joined: 'a1b2' gives 12, too.
  return new Date(1_000 * Number(clientId.replace(/\D/g, ''))).toISOString()
}

function toPush(step: HostStep): readonly [string, object] {
  // A creation time goes along only when the event names a row.
  if ('event' in step) return ['event', { ...step, ...(step.persistId && { createdAt: timeOf(step.persistId) }) }]
  if ('row' in step) return ['row', { message: step.row }]
  if ('queue' in step) return ['queue', { ...emptyQueue, ...step.queue }]
  if ('question' in step) return ['question', { request: step.question }]
  return ['dismissed', { requestId: step.dismissed }]
}
