import {
  type AgentEvent,
  type AgentEventData,
  type AgentEventType,
  isTerminalTurnEvent,
} from '@marnu/maker-shared/agentEvents'
import { afterEach } from 'vitest'
import { until } from '../../../../e2e/support/app'
import type { AgentSessionHandle } from '../../engine/types'

const TURN_LIMIT_MS = 15_000

/** Closed after the test, the newest first, before its home folder is removed. */
const open: (() => Promise<unknown>)[] = []

afterEach(async () => {
  for (const close of open.splice(0).reverse()) await close()
})

export const closeAfterTest = (close: () => Promise<unknown>) => void open.push(close)

/** Reads what a conversation reports, as the engine would. */
export class ReadConversation<Handle extends AgentSessionHandle = AgentSessionHandle> {
  readonly events: AgentEvent[] = []
  /** Resolves when the conversation reports nothing more. */
  readonly hasEnded: Promise<void>

  constructor(
    readonly session: Handle,
    onEvent: (event: AgentEvent) => void = () => {},
  ) {
    this.hasEnded = this.#read(onEvent)
    closeAfterTest(() => session.close({ reason: 'test' }))
  }

  async #read(onEvent: (event: AgentEvent) => void): Promise<void> {
    for await (const event of this.session.events) {
      this.events.push(event)
      onEvent(event)
    }
  }

  /** The events from the given place up to the next terminal one. */
  ended(from: number): Promise<AgentEvent[]> {
    return until(
      'the end of the turn',
      async () => {
        const end = this.events.findIndex((event, index) => index >= from && isTerminalTurnEvent(event))
        return end >= 0 && this.events.slice(from, end + 1)
      },
      TURN_LIMIT_MS,
      () => JSON.stringify(this.events, null, 1),
    )
  }

  /** Sends a text and gives the events of the turn, the terminal one last. */
  async turn(text: string): Promise<AgentEvent[]> {
    const from = this.events.length
    await this.session.send({ type: 'user', content: text })
    return this.ended(from)
  }
}

export const dataOf = <T extends AgentEventType>(events: readonly AgentEvent[], type: T) =>
  events.filter((event) => event.type === type).map(({ data }) => data as AgentEventData[T])

/** What a reader sees who applies the events one after the other. */
export function readText(events: readonly AgentEvent[]): string[] {
  const texts = new Map<string, string>()
  for (const { text, isFullText, isFinal, agentMessageId = '' } of dataOf(events, 'text')) {
    texts.set(agentMessageId, isFullText || isFinal ? text : (texts.get(agentMessageId) ?? '') + text)
  }
  return [...texts.values()]
}
