import { createWorkQueue } from '@marnu/maker-shared/workQueue'
import { type AgentUserMessage, SteerRefusedError } from '../../engine/types'
import { errorText } from '../../foundation/errorCode'
import { type Turn, TurnInput } from '../shared/turn'
import type { AgentTurns } from '../shared/turns'
import type { PiConnection } from './connection'
import { toPiPrompt } from './prompt'
import { type PiMessage, type PiPrompt, textOfContent } from './protocol'

export interface PiSteeringOptions {
  readonly turns: AgentTurns<PiPrompt>
  readonly connection: () => PiConnection | undefined
}

interface Steered {
  readonly input: TurnInput<PiPrompt>
  /** As pi has put it into its queue, with templates written out. It has no other name there. */
  text?: string
}

/** Messages that join the turn that runs. pi keeps them in a queue, from which it reads after its answer or its tools. */
export class PiSteering {
  readonly #options: PiSteeringOptions
  #unread: readonly Steered[] = []
  /** One at a time: they keep their order, and each finds its text in the queue. */
  readonly #inOrder = createWorkQueue()
  #queueLength = 0

  constructor(options: PiSteeringOptions) {
    this.#options = options
  }

  async steer(message: AgentUserMessage): Promise<void> {
    const turn = this.#options.turns.current
    const steered: Steered = { input: new TurnInput() }
    try {
      await this.#inOrder(() => this.#give(turn, steered, message))
      await steered.input.taken
    } finally {
      this.#unread = this.#unread.filter((other) => other !== steered)
    }
  }

  async #give(turn: Turn<PiPrompt> | undefined, steered: Steered, message: AgentUserMessage): Promise<void> {
    const { turns, connection } = this.#options
    const prompt = await toPiPrompt(steered.input.uuid, message).catch((error) => {
      throw new SteerRefusedError('The message could not be read', { cause: error })
    })
    const pi = connection()
    if (!turn?.isTaken || turn !== turns.current || turn.isCancelled || !pi) {
      throw new SteerRefusedError('No turn runs that takes messages')
    }
    this.#unread = [...this.#unread, steered]
    const answer = await pi.steer(prompt)
    if (answer.disposition === 'refused') throw new SteerRefusedError(answer.error)
    // An extension has done it all.
    if (answer.disposition === 'handled') steered.input.take('started')
    // It may have come into the queue after that was emptied.
    else if (turn === turns.current && turn.isCancelled) turns.interrupt()
  }

  noteQueue(texts: readonly string[]): void {
    const added = this.#unread.find(({ text }) => text === undefined)
    if (added && texts.length > this.#queueLength) added.text = texts.at(-1) ?? ''
    this.#queueLength = texts.length
  }

  /** pi has written down what the user said. */
  noteRead({ content }: PiMessage): void {
    const said = textOfContent(content)
    this.#unread.find(({ input, text }) => input.isWaiting && text === said)?.input.take('started')
  }

  /** pi has come to rest. What it has not read would go along with the next message, so that one waits. */
  endTurn(): void {
    const late = this.#unread.filter(({ input }) => input.isWaiting)
    if (late.length) this.#options.turns.holdUntil(this.#takeBack(late))
  }

  async #takeBack(late: readonly Steered[]): Promise<void> {
    await this.#inOrder(() => {})
    const cleared = this.#options.connection()?.clearQueue()
    const error = await (cleared ?? Promise.reject(new Error('pi has ended'))).then(
      () => new SteerRefusedError('The turn ended before pi read the message'),
      (failure) => new Error(`pi may still have the message: ${errorText(failure)}`),
    )
    for (const { input } of late) input.refuse(error)
  }

  /** What pi did last may never have been told. */
  endProcess(reason: string): void {
    this.#queueLength = 0
    for (const { input } of this.#unread) {
      input.refuse(new Error(`pi did not say whether it read the message: ${reason}`))
    }
  }
}
