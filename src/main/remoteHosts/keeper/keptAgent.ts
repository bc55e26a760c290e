import { randomUUID } from 'node:crypto'
import { EventEmitter } from 'node:events'
import type { Duplex, Readable, Writable } from 'node:stream'
import { setTimeout as wait } from 'node:timers/promises'
import type { AgentKind } from '@marnu/maker-shared/agentKinds'
import type { JsonRecord } from '@marnu/maker-shared/records'
import type { HostCommand, HostedPlace, HostProcess, ReachedAddress } from '../../agents/types'
import { errorText } from '../../foundation/errorCode'
import type { Logger } from '../../foundation/types'
import { AgentRelay } from './agentRelay'
import { KeeperGoneError } from './keeperGone'
import { Streams } from './line/streams'
import { AGENT_STREAM, type Welcome } from './protocol'
import { isPassing, speechOf } from './there/speech'
import { greet } from './welcome'

/** A break that is over by then is nobody's business. */
const AWAY_AFTER_MS = 3000
/** An agent that was to end while its host was out of reach is told so for this time. */
const LAST_WORDS_MS = 5 * 60_000
const KILL_MS = 500
const RETRY_MOST_MS = 30_000
/** A connection that has lasted so long was a good one. */
const LASTED_MS = 5000
/** Behind the end of a turn, what it has said is still on its way to the disk. */
const STORING_MS = 1000

export interface KeptAgentOptions {
  readonly agentKind: AgentKind
  readonly welcome: Welcome
  /** Another connection to the keeper, as soon as the host can be reached. Fails with a `KeeperGoneError` for good. */
  readonly connect: (signal: AbortSignal) => Promise<Duplex>
  /** All that was said until now is on the disk. */
  readonly whenStored: () => Promise<unknown>
  readonly log: Logger
}

/** An agent that somebody keeps on a host, as its adapter sees it. */
export class KeptAgent implements HostedPlace {
  readonly goesOn: boolean
  readonly #options: KeptAgentOptions
  readonly #client = randomUUID()
  readonly #streams: Streams
  readonly #relay: AgentRelay
  readonly #over = new AbortController()
  #process: KeptProcess | undefined
  #onErrorOutput: (text: string) => void = () => undefined
  #awaySince: number | undefined = Date.now()
  #wasOpen = false
  #isReleased = false
  #lastQuestion = 0
  #place = { run: '', turn: 0, line: 0 }
  readonly #questions = new Map<number, { resolve(value: unknown): void; reject(error: Error): void }>()

  constructor(options: KeptAgentOptions) {
    this.#options = options
    this.goesOn = options.welcome.isOpen
    this.#relay = new AgentRelay(options.welcome)
    this.#streams = new Streams({
      onMessage: (message) => this.#hear(message),
      onOpen: (stream) => this.#relay.take(stream),
    })
    void this.#keepLine()
  }

  get isOver(): boolean {
    return this.#over.signal.aborted || this.#isReleased
  }

  isOutOfReach(): boolean {
    return this.#awaySince !== undefined && Date.now() - this.#awaySince > AWAY_AFTER_MS
  }

  reach(name: string, target: ReachedAddress): string {
    return this.#relay.reach(name, target)
  }

  start(command: HostCommand, onErrorOutput: (text: string) => void): HostProcess {
    this.#onErrorOutput = onErrorOutput
    const { agentKind } = this.#options
    const started = new KeptProcess(this.#streams.stream(AGENT_STREAM), (signal) =>
      this.#streams.tell({ t: 'signal', signal }),
    )
    this.#process = started
    this.#streams.tell(this.goesOn ? { t: 'go-on' } : { t: 'start', command: { ...command, agentKind } })
    return started
  }

  nameLine(line: string): string | undefined {
    const meaning = speechOf(this.#options.agentKind).said(line)
    if (isPassing(meaning)) return undefined
    const { run, turn, line: before } = this.#place
    const number = before + 1
    this.#place = meaning.turn === 'ends' ? { run, turn: turn + 1, line: 0 } : { run, turn, line: number }
    return `${run}:${turn}:${number}`
  }

  /** Asks our program there. Over a line that is down the answer comes later. */
  async ask(method: string, args: unknown): Promise<unknown> {
    if (this.#over.signal.aborted) throw new KeeperGoneError('nobody keeps the agent any more')
    const id = ++this.#lastQuestion
    const answer = new Promise((resolve, reject) => this.#questions.set(id, { resolve, reject }))
    this.#streams.tell({ t: 'ask', id, method, args })
    return answer
  }

  noteTurnEnd(): void {
    const { whenStored, log } = this.#options
    setTimeout(() => {
      whenStored().then(
        () => this.#streams.tell({ t: 'stored', turns: 1 }),
        (error) => log.warn('the host keeps what was said', { error: errorText(error) }),
      )
    }, STORING_MS).unref()
  }

  leave(): void {
    this.#end()
    this.#process?.noteEnd(null, null)
  }

  release(): void {
    if (this.isOver) return
    this.#isReleased = true
    this.#streams.tell({ t: 'leave' })
    setTimeout(() => this.#end(), LAST_WORDS_MS).unref()
  }

  #end(): void {
    if (this.#over.signal.aborted) return
    this.#over.abort()
    const gone = new KeeperGoneError('the agent has ended')
    for (const { reject } of this.#questions.values()) reject(gone)
    this.#questions.clear()
    this.#streams.end()
    this.#relay.close()
  }

  #hear({ t, text, code, signal, id, value, error, run, turns }: JsonRecord): void {
    if (t === 'connected') this.#place = { run: String(run), turn: Number(turns), line: 0 }
    if (t === 'answer') {
      const question = this.#questions.get(Number(id))
      this.#questions.delete(Number(id))
      if (error === undefined) question?.resolve(value)
      else question?.reject(new Error(String(error)))
    }
    if (t === 'error-output') this.#onErrorOutput(String(text))
    if (t !== 'end') return
    this.#process?.noteEnd(typeof code === 'number' ? code : null, (signal as NodeJS.Signals) ?? null)
    if (this.#isReleased) this.#end()
  }

  async #keepLine(): Promise<void> {
    const { connect, log } = this.#options
    const { signal } = this.#over
    for (let failures = 0; !signal.aborted; failures++) {
      // One that breaks again and again must not keep both sides busy.
      if (failures > 1)
        await wait(Math.min(100 * 2 ** failures, RETRY_MOST_MS), undefined, { signal, ref: false }).catch(() => {})
      const began = Date.now()
      try {
        const socket = await connect(signal)
        const { line } = this.#streams
        const { isKnown, heard } = await greet(socket, { client: this.#client, heard: line.received })
        const isGone = !isKnown && this.#wasOpen
        if (signal.aborted || isGone) socket.destroy()
        if (signal.aborted) return
        if (isGone) throw new KeeperGoneError('the agent on the host has ended')
        this.#wasOpen = true
        if (socket.destroyed) continue
        this.#awaySince = undefined
        line.open(socket, heard)
        await new Promise((resolve) => socket.once('close', resolve))
        if (Date.now() - began > LASTED_MS) failures = 0
      } catch (error) {
        if (signal.aborted) return
        if (error instanceof KeeperGoneError) {
          this.#onErrorOutput(error.message)
          this.#process?.noteEnd(null, null)
          return this.#end()
        }
        log.info('the line to an agent did not open', { error: errorText(error) })
      }
      this.#awaySince ??= Date.now()
    }
  }
}

class KeptProcess extends EventEmitter implements HostProcess {
  readonly stdin: Writable
  readonly stdout: Readable
  readonly #signal: (name: NodeJS.Signals) => void
  killed = false
  exitCode: number | null = null
  signalCode: NodeJS.Signals | null = null
  #hasEnded = false

  constructor(stream: Duplex, signal: (name: NodeJS.Signals) => void) {
    super()
    this.stdin = stream
    this.stdout = stream
    this.#signal = signal
    stream.on('error', () => undefined)
  }

  kill(signal: NodeJS.Signals): boolean {
    if (this.#hasEnded) return false
    this.killed = true
    this.#signal(signal)
    // Nobody waits for a host that can't be reached. It hears of it as soon as it can.
    if (signal === 'SIGKILL') setTimeout(() => this.noteEnd(null, signal), KILL_MS)
    return true
  }

  noteEnd(code: number | null, signal: NodeJS.Signals | null): void {
    if (this.#hasEnded) return
    this.#hasEnded = true
    // One of both has to say that it runs no more.
    this.exitCode = code ?? (signal ? null : 1)
    this.signalCode = signal
    this.emit('exit', this.exitCode, signal)
  }
}
