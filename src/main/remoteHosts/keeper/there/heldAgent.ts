import { type ChildProcess, spawn } from 'node:child_process'
import { randomUUID } from 'node:crypto'
import fs from 'node:fs'
import type { Duplex } from 'node:stream'
import type { AgentKind } from '@marnu/maker-shared/agentKinds'
import { createLineReader } from '../../../foundation/lineReader'
import { type AgentSpeech, isPassing, type LineMeaning, speechOf } from './speech'

/** Of what an agent has said, and nobody has stored yet. */
const MAX_KEPT_CHARS = 64 * 1024 * 1024
const END_LIMIT_MS = 3000

export interface AgentCommand {
  readonly agentKind: AgentKind
  readonly command: string
  readonly args: readonly string[]
  readonly cwd: string
  readonly env: Readonly<Record<string, string>>
}

export interface AgentEnd {
  readonly code: number | null
  readonly signal: string | null
}

export interface HeldAgentOptions {
  readonly onErrorOutput: (text: string) => void
  readonly onEnd: (end: AgentEnd) => void
}

/** An agent's program, with all that it has said and no app has stored. Apps come and go. */
export class HeldAgent {
  readonly #child: ChildProcess
  readonly #speech: AgentSpeech
  /** The app of now. */
  #listener: Duplex | undefined
  /** The lines since the last turn whose end was stored; of each whether it ends a turn. */
  #kept: { readonly line: string; readonly endsTurn: boolean }[] = []
  #keptChars = 0
  #isWorking = false
  /** What the agent asks and nobody has answered. */
  readonly #questions = new Map<string, string>()
  #greeting: string | undefined
  /** By these the app names the lines that it may hear again. */
  readonly run = randomUUID()
  storedTurns = 0
  readonly ended: Promise<AgentEnd>

  constructor({ agentKind, command, args, cwd, env }: AgentCommand, { onErrorOutput, onEnd }: HeldAgentOptions) {
    this.#speech = speechOf(agentKind)
    this.#child = spawn(command, args, { cwd, env: { ...env }, stdio: 'pipe' })
    if (!fs.existsSync(cwd)) onErrorOutput(`There is no folder ${cwd} on the host.`)
    const { stdin, stdout, stderr } = this.#child
    // It has just ended, and says so itself.
    stdin?.on('error', () => undefined)
    stdout?.on('data', createLineReader({ onLine: (line) => this.#hear(line), onOversized: () => undefined }))
    stderr?.setEncoding('utf8').on('data', onErrorOutput)
    this.ended = new Promise((resolve) => {
      this.#child.once('error', (error) => {
        onErrorOutput(error.message)
        resolve({ code: 127, signal: null })
      })
      this.#child.once('close', (code, signal) => resolve({ code, signal }))
    })
    void this.ended.then(onEnd)
  }

  /** It works, or has said something that no app has stored. */
  get isOpen(): boolean {
    return this.#isWorking || this.#kept.some(({ endsTurn }) => endsTurn)
  }

  /** An app speaks to it from now on, and hears it. One that comes anew hears everything that none has stored. */
  connect(app: Duplex): void {
    this.#listener = app
    app.on('error', () => undefined)
    for (const { line } of this.#kept) app.write(`${line}\n`)
    app.on(
      'data',
      createLineReader({ onLine: (line) => this.#listener === app && this.#tell(line), onOversized: () => undefined }),
    )
    app.on('end', () => {
      if (this.#listener === app) this.#child.stdin?.end()
    })
    app.on('drain', () => this.#child.stdout?.resume())
    this.#child.stdout?.resume()
  }

  /** The ends of so many turns are stored, with all that came before them. */
  settle(turns: number): void {
    let left = turns
    this.storedTurns += turns
    const end = this.#kept.findIndex(({ endsTurn }) => endsTurn && --left === 0)
    for (const { line } of this.#kept.splice(0, end + 1)) this.#keptChars -= line.length
  }

  signal(name: NodeJS.Signals): void {
    this.#child.kill(name)
  }

  async end(): Promise<void> {
    this.#child.stdin?.end()
    this.signal('SIGTERM')
    const late = setTimeout(() => this.signal('SIGKILL'), END_LIMIT_MS)
    await this.ended
    clearTimeout(late)
  }

  #tell(line: string): void {
    const { turn, settles, greets } = this.#speech.told(line)
    if (turn === 'begins') this.#isWorking = true
    if (settles) this.#questions.delete(settles)
    if (greets) this.#greeting = greets
    this.#child.stdin?.write(`${line}\n`)
  }

  #hear(line: string): void {
    const meaning = this.#speech.said(line)
    this.#keep(line, meaning)
    this.#pass(line)
    if (!meaning.greeted || meaning.greeted !== this.#greeting) return
    this.#greeting = undefined
    // What the agent has asked an earlier app, it doesn't ask again.
    for (const question of this.#questions.values()) this.#pass(question)
  }

  #pass(line: string): void {
    // An agent that nobody hears rests once its pipe is full.
    if (this.#listener?.write(`${line}\n`) === false) this.#child.stdout?.pause()
  }

  #keep(line: string, meaning: LineMeaning): void {
    const { turn, asks, settles, isPiece } = meaning
    if (turn || isPiece) this.#isWorking = turn === undefined || turn === 'begins'
    if (settles) this.#questions.delete(settles)
    if (asks) this.#questions.set(asks, line)
    // These belong to the app of the moment.
    if (isPassing(meaning)) return
    this.#kept.push({ line, endsTurn: turn === 'ends' })
    this.#keptChars += line.length
    if (this.#keptChars > MAX_KEPT_CHARS) this.#shorten()
  }

  /** The pieces come again as a whole; if that isn't enough, the oldest lines go. */
  #shorten(): void {
    this.#kept = this.#kept.filter((kept) => kept.endsTurn || !this.#speech.said(kept.line).isPiece)
    let chars = this.#kept.reduce((sum, kept) => sum + kept.line.length, 0)
    let gone = 0
    // Not only as much as there is too much: the next line would cost the same again.
    while (chars > MAX_KEPT_CHARS / 2) chars -= this.#kept[gone++]?.line.length ?? chars
    this.#kept.splice(0, gone)
    this.#keptChars = chars
  }
}
