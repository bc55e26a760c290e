import { errorText } from '../../foundation/errorCode'
import type { AgentConnection, OpenProcess } from '../shared/connection'
import type { PiOffers } from './offers'
import type { PiPrompt, PiResponse } from './protocol'
import type { PiRpcProcess } from './rpc/rpcProcess'

const CLOSING_ABORT_LIMIT_MS = 1000
/** An extension's command may ask the user before it answers. */
const PROMPT_LIMIT_MS = 60 * 60_000

export interface ConnectionEvents {
  /** What pi made of a prompt; a failure says that it never got it. */
  readonly onPromptAnswer: (inputId: string, answer: PromptAnswer) => void
}

export type PromptAnswer =
  | { readonly disposition: 'started' | 'queued' | 'handled' }
  | { readonly disposition: 'refused'; readonly error: string }

/** One running pi process, as a conversation uses it. */
export class PiConnection implements AgentConnection<PiPrompt> {
  readonly rpc: PiRpcProcess
  readonly #events: ConnectionEvents
  /** However the process ended. */
  readonly #release: () => Promise<void>

  constructor(rpc: PiRpcProcess, events: ConnectionEvents, release: () => Promise<void>) {
    this.rpc = rpc
    this.#events = events
    this.#release = release
  }

  send({ inputId, text: message, images }: PiPrompt): void {
    // Without a running turn it begins one all the same.
    const prompt = { type: 'prompt', message, streamingBehavior: 'steer', ...(images.length && { images }) }
    this.rpc.request(prompt, { timeoutMs: PROMPT_LIMIT_MS }).then(
      (response) => this.#events.onPromptAnswer(inputId, readAnswer(response)),
      (error) => this.#events.onPromptAnswer(inputId, { disposition: 'refused', error: errorText(error) }),
    )
  }

  /** For the turn that runs. Without one it would wait for the next. */
  async steer({ text: message, images }: PiPrompt): Promise<PromptAnswer> {
    const command = { type: 'steer', message, ...(images.length && { images }) }
    return readAnswer(await this.rpc.request(command, { timeoutMs: PROMPT_LIMIT_MS }))
  }

  async clearQueue(): Promise<void> {
    const { success, error = 'unknown' } = await this.rpc.request({ type: 'clear_queue' })
    if (!success) throw new Error(`pi clear_queue request rejected: ${error}`)
  }

  /** What still waits in pi's queue would otherwise be answered with the next message. */
  async interrupt(): Promise<void> {
    const [, aborted] = await Promise.all([
      this.rpc.request({ type: 'clear_queue' }),
      this.rpc.request({ type: 'abort' }),
    ])
    if (!aborted.success) throw new Error(`pi abort request rejected: ${aborted.error ?? 'unknown'}`)
  }

  async close(isWorking = false): Promise<void> {
    if (isWorking && !this.rpc.isClosed) await this.#abortInTime()
    try {
      await this.rpc.close()
    } finally {
      await this.#release()
    }
  }

  /** Only an answer that was broken off is written down. */
  async #abortInTime(): Promise<void> {
    let late: NodeJS.Timeout | undefined
    const tooLong = new Promise<void>((resolve) => {
      late = setTimeout(resolve, CLOSING_ABORT_LIMIT_MS)
    })
    await Promise.race([this.interrupt().catch(() => {}), tooLong])
    clearTimeout(late)
  }
}

function readAnswer({ success, error = 'unknown', data }: PiResponse): PromptAnswer {
  if (!success) return { disposition: 'refused', error }
  const disposition = data?.disposition
  return { disposition: disposition === 'queued' || disposition === 'handled' ? disposition : 'started' }
}

export interface OpenPi extends OpenProcess<PiPrompt>, Omit<PiOffers, 'promptArgs'> {
  readonly connection: PiConnection
  /** Leads the next requests to another model. False when only a new process can reach it. */
  setModel(model: string, providerId: string | null): Promise<boolean>
  /** It runs without a package that the user had approved. */
  readonly hasChangedPackages: boolean
  /** Servers of tools that the app itself answers for. */
  readonly trustedServers: readonly string[]
  /** The line to the host on which it runs is down. */
  isOutOfReach?(): boolean
  /** Lets it go on alone, on its host. */
  leave?(): void
  /** A model of the provider that it uses now. */
  findModel(name: string): string | undefined
}
