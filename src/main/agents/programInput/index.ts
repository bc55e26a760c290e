import { randomBytes } from 'node:crypto'
import { once } from 'node:events'
import fs from 'node:fs/promises'
import http, { type IncomingMessage, type ServerResponse } from 'node:http'
import os from 'node:os'
import path from 'node:path'
import { isProgram } from '@marnu/host-files/findProgram'
import { readBody } from '../../../shell/answers'
import { errorText } from '../../foundation/errorCode'
import type { Logger } from '../../foundation/types'
import { findAskingProgram } from './askingProgram'
import { askpassHelperScript, INPUT_HANDOFF_ROUTE_ENV, PID_HEADER, ROUTE_HEADER } from './askpass'

const MAX_QUESTION_BYTES = 16_384
const MAX_PROMPT_LENGTH = 500
const MAX_COMMAND_LENGTH = 300

export interface ProgramQuestion {
  /** The program's own words. */
  readonly prompt: string
  /** Its command line. */
  readonly program: string
  readonly isSecret: boolean
}

export interface ProgramInputOptions {
  /** Nothing: the user would rather not. Aborted once the program waits no more. */
  readonly ask: (sessionId: string, question: ProgramQuestion, signal: AbortSignal) => Promise<string | undefined>
  readonly log: Pick<Logger, 'info' | 'warn'>
}

/** Has the user type what programs of agents need: a password for sudo, the passphrase of a key, an answer to ssh. */
export function createProgramInput({ ask, log }: ProgramInputOptions) {
  const routes = new Map<string, string>()
  let listening: ReturnType<typeof listen> | undefined

  async function listen() {
    // Nobody else may enter this folder.
    const folder = await fs.mkdtemp(path.join(os.tmpdir(), 'marnu-ask-'))
    const [script, socketPath] = [path.join(folder, 'ask'), path.join(folder, 'socket')]
    await fs.writeFile(script, askpassHelperScript(socketPath), { mode: 0o700 })
    const server = http.createServer({ requestTimeout: 0 }, (request, response) => {
      answer(request, response, socketPath).catch((error) => {
        log.warn('a program was not answered', { error: errorText(error) })
        if (!response.headersSent) response.writeHead(500)
        response.end()
      })
    })
    server.listen(socketPath)
    await once(server, 'listening')
    server.unref()
    return { folder, script, server }
  }

  async function answer(request: IncomingMessage, response: ServerResponse, socketPath: string): Promise<void> {
    const gone = new AbortController()
    response.on('close', () => gone.abort())
    const sessionId = routes.get(String(request.headers[ROUTE_HEADER] ?? ''))
    const [text, program] = await Promise.all([
      readBody(request, MAX_QUESTION_BYTES),
      findAskingProgram(Number(request.headers[PID_HEADER]), socketPath),
    ])
    if (!sessionId || !program || text === null || gone.signal.aborted) return void response.writeHead(403).end()
    const prompt = shownPrompt(new URLSearchParams(text).get('prompt') ?? '')
    log.info('a program asks for something to be typed', { sessionId, program: program.split(' ')[0] })
    const question = { prompt, program: program.slice(0, MAX_COMMAND_LENGTH), isSecret: !isOpen(prompt) }
    const typed = await ask(sessionId, question, gone.signal)
    if (typed === undefined) response.writeHead(403).end()
    else response.writeHead(200, { 'content-type': 'text/plain; charset=utf-8' }).end(`${typed}\n`)
  }

  return {
    /** What the commands of a session need so that their programs ask here. What the user has chosen himself holds. */
    async variablesFor(
      sessionId: string,
      chosen: Readonly<Record<string, string | undefined>>,
    ): Promise<Readonly<Record<string, string>>> {
      // curl is what the helper speaks with, and Windows has no such helpers.
      if (process.platform === 'win32' || !(await isProgram('/usr/bin/curl'))) return {}
      listening ??= listen()
      const { script } = await listening.catch((error) => {
        listening = undefined
        throw error
      })
      const known = [...routes].find(([, id]) => id === sessionId)?.[0]
      const route = known ?? randomBytes(24).toString('base64url')
      routes.set(route, sessionId)
      return {
        [INPUT_HANDOFF_ROUTE_ENV]: route,
        ...(!chosen.SUDO_ASKPASS && { SUDO_ASKPASS: script }),
        ...(!chosen.SSH_ASKPASS && { SSH_ASKPASS: script, SSH_ASKPASS_REQUIRE: 'prefer' }),
      }
    },
    async dispose(): Promise<void> {
      const open = await listening?.catch(() => undefined) // it never stood
      if (!open) return
      open.server.close().closeAllConnections()
      await fs.rm(open.folder, { recursive: true, force: true })
    },
  }
}

/** Without what could paint over the rest of the card. */
function shownPrompt(given: string): string {
  // biome-ignore lint/suspicious/noControlCharactersInRegex: these are the ones to remove
  const text = given.replace(/[\u0000-\u0008\u000b-\u001f\u007f-\u009f]/g, '').trim()
  return text.slice(0, MAX_PROMPT_LENGTH) || 'Password:'
}

/** Whatever isn't known to be open is secret. */
const isOpen = (prompt: string): boolean =>
  /\(yes\/no(\/\[fingerprint\])?\)\??$/i.test(prompt) || /^(username|login|user name)\b/i.test(prompt)
