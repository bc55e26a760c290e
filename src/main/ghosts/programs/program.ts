/*
 * Starts one program, with a few attempts, and joins its process, its JSON-RPC link and the
 * children it spawns into one running program. Requests leave through the link. Wishes arrive by
 * "listen", are answered by "answerWish" and go back to the process that sent them, be it the
 * program or a child. The keys handed out are kept in one set, with which the link's lines and the
 * closing complaints are masked. When the process ends, its children are killed and open requests
 * fail with the reason.
 */
import { errorText } from '../../foundation/errorCode'
import { timeLimit } from '../../foundation/timeLimit'
import type { Logger } from '../../foundation/types'
import { untilAborted } from '../../foundation/untilAborted'
import { createChildPrograms } from './children'
import { explainComplaints } from './hints'
import { MAX_START_ATTEMPTS, MCP_INITIALIZE_LIMIT_MS, START_LIMIT_MS } from './limits'
import { createProgramLink, failure, type ProgramAnswer, type ProgramRequest } from './link'
import type { FromProgram, ProgramWish, WishAnswer } from './messages'
import { createPatience, type ReadPatiently } from './patience'
import { type ProcessEnd, type ProgramProcess, startProcess } from './process'

const MCP_PROTOCOL_VERSION = '2025-06-18'
/** A shorter word can stand anywhere by chance. */
const MIN_MASKED_CHARS = 6

export interface ProgramOptions {
  readonly label: string
  readonly preparation: string
  readonly file: string
  readonly folder: string
  readonly isMcp: boolean
  /** A program of the package, by its name there. */
  readonly findFile: (entry: string) => Promise<string | undefined>
  /** A key for this entry, while one of these methods is worked on. */
  readonly readSecret: (entry: string | undefined, key: string, methods: readonly string[]) => Promise<SecretAnswer>
  readonly openLogin: (url: string) => Promise<WishAnswer>
  readonly onNotification: (method: string, params: unknown) => void
  readonly onActive: () => void
  readonly log: Logger
}

export type SecretAnswer = { readonly ok: true; readonly value: string } | Extract<WishAnswer, { readonly ok: false }>

export interface RunningProgram {
  request(request: ProgramRequest): Promise<ProgramAnswer>
  isIdle(): boolean
  /** Why it has ended, in words for the plug-in's author. */
  readonly ended: Promise<{ readonly isFault: boolean; readonly reason: string }>
  stop(): Promise<void>
}

/** Starts a program and what belongs to it. Fails with a reason that its author understands. */
export async function startProgram(options: ProgramOptions): Promise<RunningProgram> {
  const { label, isMcp, log, onActive, onNotification } = options
  // Grows as keys are handed out and is never emptied, since a program may repeat a key long after
  // it got it.
  const secrets = new Set<string>()
  const mask = (text: string) => {
    let masked = text
    for (const secret of secrets) masked = masked.replaceAll(secret, '[secret]')
    return masked
  }
  async function answerWish(wish: ProgramWish, entry?: string): Promise<WishAnswer> {
    if (wish.type === 'secret') {
      // The methods open at this moment decide with the entry and the key, so a key bound to one
      // method can be refused during another.
      const answer = await options.readSecret(entry, wish.key, link.openMethods())
      // Done before the answer is sent, so the program can't repeat a key that isn't masked yet.
      // Both forms are needed: a"bcdef stands in a line as a\"bcdef. A key of five characters is
      // given but not masked.
      if (answer.ok && answer.value.length >= MIN_MASKED_CHARS) {
        // As it stands in lines of JSON.
        secrets.add(answer.value).add(JSON.stringify(answer.value).slice(1, -1))
      }
      return answer
    }
    // Only messages of children come with an entry. They may ask for keys, but neither start
    // programs nor open a login.
    if (entry) return { ok: false, code: 'INVALID_REQUEST', message: 'Only the first program may ask for this.' }
    return wish.type === 'spawn-child' ? children.spawn(wish) : options.openLogin(wish.url)
  }
  async function answer(from: ProgramProcess, message: FromProgram, entry?: string): Promise<void> {
    if (!('reqId' in message)) return children.receive(message)
    const { type, reqId } = message
    onActive()
    // A failure in the host becomes an answer too; otherwise the program would wait for one that
    // never comes.
    const found = await answerWish(message, entry).catch((error): WishAnswer => {
      log.error('a program of a plug-in got no answer', { program: label, type, error: errorText(error) })
      return { ok: false, code: 'INTERNAL', message: 'The app failed to answer.' }
    })
    await from.send({ type: `${type}-result`, reqId, ...found })
  }

  const readPatiently = createPatience()
  const process = await startPatiently(options, readPatiently)
  const children = createChildPrograms({
    ...{ parent: process, preparation: options.preparation, folder: options.folder, readPatiently },
    findFile: options.findFile,
    // It has started none itself.
    onMessage: (child, entry, message) => void ('reqId' in message && answer(child, message, entry)),
  })
  let isStopped = false
  let brokenReason = ''
  const link = createProgramLink({
    ...{ process, readPatiently, mask, isMcp, onNotification },
    // The reason is noted before the kill, so that it is told instead of the bare signal with
    // which the process then ends.
    onBroken(reason) {
      brokenReason = reason
      process.kill()
    },
  })
  const ended = process.ended.then((end) => {
    const reason = brokenReason || explainEnd(end, mask(process.complaints()))
    children.killAll()
    link.end(failure(isStopped ? 'CANCELLED' : 'PROGRAM_ENDED', reason))
    // Code 0 is no fault. An end by signal has the code null and counts as one, unless "stop" was
    // called.
    return { isFault: !isStopped && (brokenReason !== '' || end.code !== 0), reason }
  })

  // Comes last, because answers need the link and the children. What the program said earlier was
  // kept and is delivered now.
  process.listen((message) => void answer(process, message))

  // Requests that come together share this one greeting.
  let initialized: Promise<ProgramAnswer> | undefined
  async function initialize(): Promise<ProgramAnswer> {
    const params = {
      ...{ protocolVersion: MCP_PROTOCOL_VERSION, capabilities: {} },
      clientInfo: { name: 'Marnu', version: '1' },
    }
    const answer = await link.request({ method: 'initialize', params, silenceLimitMs: MCP_INITIALIZE_LIMIT_MS })
    if (answer.ok) link.notify('notifications/initialized', {})
    else initialized = undefined // the next request tries anew
    return answer
  }

  return {
    ended,
    async request(request) {
      if (isMcp) {
        initialized ??= initialize()
        // An abort ends only this wait, not the greeting that others share. The link then sees the
        // aborted signal and answers CANCELLED.
        const answer = await untilAborted(initialized, request.signal).catch(() => undefined)
        if (answer && !answer.ok) return answer
      }
      onActive()
      const answer = await link.request(request)
      onActive()
      return answer
    },
    isIdle: () => !link.openMethods().length && !children.count(),
    async stop() {
      // Set before the process is ended, so that open requests fail as CANCELLED and the end is no
      // fault.
      isStopped = true
      children.killAll()
      await process.end(label)
    },
  }
}

/** The system can be short of something for a moment. */
async function startPatiently(
  { preparation, file, folder, label, log }: ProgramOptions,
  readPatiently: ReadPatiently,
): Promise<ProgramProcess> {
  for (let attempt = 1; ; attempt++) {
    const process = startProcess({ preparation, file, folder, readPatiently })
    // "ready" resolves with nothing and "ended" with an object, so an empty result means that the
    // program runs.
    const begun = Promise.race([process.ready, process.ended])
    const end = await untilAborted(begun, timeLimit(START_LIMIT_MS)).catch(() => {
      process.kill()
      return { code: null, signal: null, error: 'it did not start in time' }
    })
    if (!end) return process
    const reason = explainEnd(end, process.complaints())
    log.warn('a program of a plug-in did not start', { program: label, attempt, reason })
    if (attempt === MAX_START_ATTEMPTS) throw new Error(reason)
  }
}

/**
 * Code 1 with a complaint gives "(code 1): …". SIGKILL gives "(SIGKILL)." alone, because
 * complaints don't explain an end from outside.
 */
function explainEnd({ code, signal, error }: ProcessEnd, complaints: string): string {
  if (error) return `The program could not be started: ${error}`
  const said = signal ? '' : explainComplaints(complaints)
  return `The program has ended (${signal ?? `code ${code}`})${said ? `: ${said}` : '.'}`
}
