/*
 * Runs a child process for each socket number and stands between it and the other computer. Lines
 * come in by `receive`, are judged with the user's answers and go on to the child's input,
 * sometimes changed; the writing of a whole file is done here instead. What the child prints goes
 * back through `tell`, apart from answers to requests made here and the user's settings. `stopAll`
 * keeps the processes for later work, while `end` and `endAll` close them.
 */
import { type ChildProcess, spawn } from 'node:child_process'
import { stat } from 'node:fs/promises'
import path from 'node:path'
import { createInterface } from 'node:readline'
import { fileURLToPath } from 'node:url'
import { isRecord, type JsonRecord, parseJsonRecord, recordOf } from '@marnu/maker-shared/records'
import { quoteForShell } from '@marnu/maker-shared/shellQuotes'
import type { LocalAccess } from '../../../agents/types'
import { errorText } from '../../../foundation/errorCode'
import { allow } from './allow'
import { shellOf } from './command'
import { replaceWhole, ToolFault } from './files'

/** They tell nothing of what files hold, or act on what was allowed already. */
const FREE = new Set([
  ...['initialize', 'initialized', 'environment/info', 'environmentConfig/read'],
  ...['fs/getMetadata', 'fs/canonicalize', 'fs/watchMissing', 'fs/readBlock', 'fs/close'],
  ...['process/read', 'process/signal', 'process/terminate'],
])
const READING: Readonly<Record<string, string>> = { 'fs/readFile': 'read', 'fs/readDirectory': 'ls' }
const CHANGING = new Set(['fs/createDirectory', 'fs/remove', 'fs/copy'])
const PATHS = ['path', 'sourcePath', 'destinationPath', 'source', 'destination', 'from', 'to', 'target']
/** What says nothing but which shell reads the command. */
const SHELL = /^(?:\/(?:usr\/|usr\/local\/|opt\/homebrew\/)?bin\/)?(?:ba|da|z|k|fi)?sh$/
/** By other variables a command runs or finds more than was asked about. */
const PLAIN_VARIABLE = /^(?:CODEX_\w+|LANG|LC_\w+|TERM|COLORTERM|NO_COLOR)$/
const EXIT_LIMIT_MS = 2000
const MAX_PROGRAMS = 20

export interface ExecProgramsOptions {
  readonly workingDir: string
  readonly access: LocalAccess
  /** Codex here. */
  readonly program: () => Promise<string>
  readonly processName: string
  /** Codex keeps to itself why a file could not be changed. */
  readonly onRefused: (reason: string) => void
  /** What a program has said; without a line it has ended. */
  readonly tell: (news: { readonly socket: number; readonly line?: string }) => void
}

/**
 * Codex on another computer works here by Codex' own program for that. Each thing that it wants passes the questions of this
 * computer first.
 */
export class ExecPrograms {
  readonly #options: ExecProgramsOptions
  /**
   * Promises, set at once by `#start`, so lines that come while a program is still starting wait
   * for that one and don't start another.
   */
  readonly #programs = new Map<number, Promise<ExecProgram>>()

  constructor(options: ExecProgramsOptions) {
    this.#options = options
  }

  receive(news: unknown): void {
    const { socket, line } = isRecord(news) ? news : {}
    if (typeof socket !== 'number' || typeof line !== 'string') throw new Error('a request of Codex can not be read')
    if (!this.#programs.has(socket) && this.#programs.size >= MAX_PROGRAMS) throw new Error('too many programs')
    const program = this.#programs.get(socket) ?? this.#start(socket)
    program.then((started) => started.receive(line)).catch(() => this.#options.tell({ socket }))
  }

  #start(socket: number): Promise<ExecProgram> {
    const { program, access, workingDir, processName, tell } = this.#options
    const starting = (async () => {
      const [file, env] = await Promise.all([program(), access.commandEnvironment()])
      // It ends with its input, and so with the app.
      const child = spawn(file, ['exec-server', '--listen', 'stdio'], {
        ...{ cwd: workingDir, env, argv0: processName, windowsHide: true },
        stdio: ['pipe', 'pipe', 'ignore'],
      })
      return new ExecProgram(child, this.#options, (line) => {
        if (line === undefined) this.#programs.delete(socket)
        tell({ socket, ...(line !== undefined && { line }) })
      })
    })()
    this.#programs.set(socket, starting)
    return starting
  }

  end(news: unknown): void {
    if (isRecord(news)) this.#end(news.socket as number)
  }

  #end(socket: number): void {
    const program = this.#programs.get(socket)
    this.#programs.delete(socket)
    program?.then((started) => started.close()).catch(() => undefined)
  }

  /** Ends all that runs just now, and takes back what is asked. */
  stopAll(): void {
    for (const program of this.#programs.values()) program.then((started) => started.stopAll()).catch(() => undefined)
  }

  endAll(): void {
    for (const socket of [...this.#programs.keys()]) this.#end(socket)
  }
}

class ExecProgram {
  readonly #child: ChildProcess
  readonly #options: ExecProgramsOptions
  readonly #say: (line?: string) => void
  /** Commands that have begun and not ended. */
  readonly #running = new Set<string>()
  /** Requests for the settings of this computer's own Codex. */
  readonly #settings = new Set<unknown>()
  /**
   * Replaced at each stop: the old signal takes back the questions open by then, the new one
   * serves what is asked later.
   */
  #stop = new AbortController()
  #lastOwnId = 0

  constructor(child: ChildProcess, options: ExecProgramsOptions, say: (line?: string) => void) {
    this.#child = child
    this.#options = options
    this.#say = say
    child.on('error', () => say())
    child.on('exit', () => say())
    // A write to a program that has just ended can raise an error on its input, and without a
    // listener that would be an uncaught exception. The end itself is told by `exit`.
    child.stdin?.on('error', () => undefined)
    if (child.stdout) createInterface({ input: child.stdout }).on('line', (line) => this.#onAnswer(line))
  }

  /**
   * Nobody waits for one line to be judged before the next, so a question that is still open holds
   * up no other request, and requests can reach the program in another order than they came.
   */
  async receive(line: string): Promise<void> {
    const frame = parseJsonRecord(line)
    if (!frame) return
    const { id, method } = frame
    // Answers to what the program has asked.
    if (typeof method !== 'string') return this.#pass(frame)
    try {
      const wanted = await this.#judge(method, recordOf(frame.params), this.#stop.signal)
      // The work was done here, so the program doesn't hear of it, and the asker gets an empty
      // result under its own id.
      if (wanted === 'done') return this.#say(JSON.stringify({ id, result: {} }))
      if (method === 'environmentConfig/read') this.#settings.add(id)
      this.#pass({ ...frame, params: wanted })
    } catch (error) {
      if (error instanceof ToolFault && method.startsWith('fs/')) this.#options.onRefused(error.message)
      if (id !== undefined) this.#say(JSON.stringify({ id, error: { code: -32000, message: errorText(error) } }))
    }
  }

  #pass(frame: JsonRecord): void {
    this.#child.stdin?.write(`${JSON.stringify(frame)}\n`)
  }

  /** What may be done, as the user has left it. */
  async #judge(method: string, params: JsonRecord, signal: AbortSignal): Promise<JsonRecord | 'done'> {
    const { access, workingDir } = this.#options
    const ask = (toolName: string, input: JsonRecord, toolUseId?: unknown) =>
      allow(access, { toolName, input, signal, ...(typeof toolUseId === 'string' && { toolUseId }) })
    if (FREE.has(method)) return params
    if (method === 'process/start') {
      const { argv, cwd, metadata, processId } = params
      const given = Array.isArray(argv) ? argv.map(String) : []
      const [program = ''] = given
      const isKnown = SHELL.test(program) || program === process.env.SHELL
      // `['/bin/bash', '-lc', 'ls']` is asked about as `ls`. Other lists of words, such as
      // `['git', 'status']`, are asked about whole, with the words quoted and joined.
      const isShell = isKnown && given.length === 3 && /^-l?c$/.test(given[1] ?? '')
      const folder = placeOf(cwd, workingDir)
      const line = isShell ? (given[2] ?? '') : given.map(quote).join(' ')
      const command = folder === workingDir ? line : `cd ${quote(folder)} && ${line}`
      const allowed = await ask('bash', { command }, recordOf(metadata).toolCallId)
      // Noted after the user's yes and before the start is passed on, so that a stop finds it;
      // `#onAnswer` takes it out when the program reports the exit.
      this.#running.add(String(processId))
      const shell = isShell ? given.slice(0, 2) : [shellOf(), '-c']
      // An unchanged command keeps its own `argv`. A changed one is run by the shell that was
      // asked for, or by `shellOf()` if there was none. `env` and `envPolicy` stand after
      // `...params` so that they win over what came.
      return {
        ...params,
        ...(allowed.command !== command && { argv: [...shell, allowed.command] }),
        env: plainVariables(params.env),
        ...(isRecord(params.envPolicy) && { envPolicy: { ...params.envPolicy, set: {} } }),
      }
    }
    if (method === 'process/write') {
      const { processId: _, ...said } = params
      // What is typed into a running program can be a command as well, so the decoded text is
      // asked about like one.
      const text = Object.values(said).map((part) =>
        typeof part === 'string' ? Buffer.from(part, 'base64').toString() : '',
      )
      if (text.join('')) await ask('bash', { command: text.join('') })
      return params
    }
    if (method === 'http/request') {
      await ask('WebFetch', { url: String(params.url) })
      return params
    }
    // Whichever of these names a place comes under, it counts: `fs/copy` with `sourcePath` `a` and
    // `destinationPath` `b` in `/w` asks about `/w/a` and then `/w/b`.
    const places = PATHS.flatMap((name) => (params[name] === undefined ? [] : placeOf(params[name], workingDir)))
    const isReading =
      READING[method] ?? (method === 'fs/open' && (params.mode ?? 'read') === 'read' ? 'read' : undefined)
    if (!places.length) throw new Error(`"${method}" is not known here`)
    if (method === 'fs/writeFile') {
      const [file = ''] = places
      const bytes = Buffer.from(String(params.dataBase64), 'base64')
      const { content } = await ask('write', { path: file, content: bytes.toString() })
      const isNew = !(await stat(file).catch(() => undefined))
      // Bytes that are no UTF-8 text change when they are decoded. If the user has left the text
      // as it was, the bytes themselves are written, so an image comes through whole.
      await replaceWhole(file, content === bytes.toString() ? bytes : String(content), isNew)
      return 'done'
    }
    // A path alone is not enough: a method on no list is refused even if it names one.
    if (!isReading && !CHANGING.has(method) && method !== 'fs/open') throw new Error(`"${method}" is not known here`)
    for (const place of places) await ask(isReading ?? 'write', { path: place, ...(!isReading && { content: '' }) })
    return params
  }

  #onAnswer(line: string): void {
    const frame = parseJsonRecord(line)
    const { id, method, params, result } = frame ?? {}
    // Answers to the requests that `stopAll` has sent by itself. The other computer has not asked
    // for them.
    if (typeof id === 'string' && id.startsWith('marnu-')) return
    if (method === 'process/exited') this.#running.delete(String(recordOf(params).processId))
    // What the user has set for Codex here, keys among it, is no affair of the other computer.
    if (this.#settings.delete(id) && isRecord(result)) {
      // `delete` is true just once for an id that was noted, so other answers pass as they are. An
      // error instead of a result passes too.
      const nothing = { layers: [], cloudInsertionIndex: 0 }
      this.#say(JSON.stringify({ id, result: { ...result, config: nothing, requirements: nothing } }))
    } else this.#say(line)
  }

  stopAll(): void {
    // Open questions go first. `allow` looks at the signal once more after the user's answer, so a
    // yes that comes late starts nothing.
    this.#stop.abort()
    this.#stop = new AbortController()
    for (const processId of this.#running) {
      this.#pass({ id: `marnu-${++this.#lastOwnId}`, method: 'process/terminate', params: { processId } })
    }
  }

  /**
   * The order counts: the requests to end commands travel by the same input that is closed next. A
   * program that is still there after `EXIT_LIMIT_MS`, 2 s, is killed.
   */
  close(): void {
    this.stopAll()
    this.#child.stdin?.end()
    const late = setTimeout(() => this.#child.kill('SIGKILL'), EXIT_LIMIT_MS)
    this.#child.once('exit', () => clearTimeout(late))
  }
}

/**
 * Of `{ LANG: 'C', GIT_PAGER: 'cat', PATH: '/x' }` the first two stay and `PATH` goes. A pager
 * other than `cat` goes as well.
 */
const plainVariables = (env: unknown): JsonRecord =>
  Object.fromEntries(
    Object.entries(recordOf(env)).filter(
      ([name, value]) => PLAIN_VARIABLE.test(name) || (name.endsWith('PAGER') && value === 'cat'),
    ),
  )

const quote = (text: string) => quoteForShell(text, process.platform === 'win32')

/** Codex names places as addresses of files. */
function placeOf(value: unknown, workingDir: string): string {
  const text = String(value ?? '')
  return path.resolve(workingDir, text.startsWith('file:') ? fileURLToPath(text) : text)
}
