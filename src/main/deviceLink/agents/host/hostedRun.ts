/*
 * Runs an agent session on this computer and lets another one steer it through a Talk. The first
 * request has to be `start`, which sets up a folder, a tool connection, for Codex an exec socket,
 * and then the session. What is opened goes into a field at once, so that the end can clear up
 * after a start that broke off halfway. Later requests go to the session's handle, while its
 * events, questions and changes of state are told to the other side. Ending waits for a start
 * under way before it closes anything.
 */
import { randomUUID } from 'node:crypto'
import { mkdir, rm, writeFile } from 'node:fs/promises'
import path from 'node:path'
import type { AgentKind } from '@marnu/maker-shared/agentKinds'
import { isRecord } from '@marnu/maker-shared/records'
import type { AgentSessionHandle, AgentStartOptions, AgentUserMessage } from '../../../engine/types'
import { errorText } from '../../../foundation/errorCode'
import type { Logger } from '../../../foundation/types'
import type { ToolBridge, ToolConnection } from '../../../tools/bridge'
import { Talk } from '../line/talk'
import { type FarState, stateOf } from '../state'
import { ToolLinksOfAgent } from '../toolLinks'
import { ExecSocket } from './execSocket'
import { operate, operationsOf } from './operations'
import { farMessage, startRequest } from './startRequest'

export interface HostedRunOptions {
  /** Ends an earlier run of the same conversation, and answers the id that this computer has for that. */
  readonly takeOver: (sessionId: string, run: HostedRun) => Promise<string>
  /** Where runs have a folder to work in, in which nothing ever lies. */
  readonly folder: string
  readonly bridge: Pick<ToolBridge, 'connect'>
  readonly startSession: (kind: AgentKind, options: AgentStartOptions) => Promise<AgentSessionHandle>
  readonly log: Logger
}

/** An agent that works here for another computer. */
export class HostedRun {
  readonly talk: Talk
  readonly #options: HostedRunOptions
  readonly #tools: ToolLinksOfAgent
  #handle: AgentSessionHandle | undefined
  #connection: ToolConnection | undefined
  #exec: ExecSocket | undefined
  #folder: string | undefined
  /**
   * The state last told, as JSON, against which `#tellState` compares the next.
   */
  #told = ''
  /**
   * Set by the first `start` and never cleared: it refuses a second one, even after a failure, and
   * lets `#close` wait.
   */
  #start: Promise<unknown> | undefined
  #end: Promise<void> | undefined

  constructor(options: HostedRunOptions) {
    this.#options = options
    // `#tools` is made from this talk, so it is looked up when news comes. Exec news without a
    // socket is dropped.
    this.talk = new Talk({
      answer: (method, args, signal) => this.#answer(method, args, signal),
      hear: (topic, data) => {
        if (topic === 'tool') this.#tools.receive(data)
        if (topic === 'exec') this.#exec?.receive(data)
      },
    })
    this.#tools = new ToolLinksOfAgent(this.talk)
  }

  get hasEnded(): boolean {
    return this.#end !== undefined
  }

  /**
   * False from the moment that `end` is called, even while the handle is still closing.
   */
  get isTurnRunning(): boolean {
    return !this.hasEnded && this.#handle?.isTurnRunning() === true
  }

  /** Ends the turn, and answers before that is over. */
  stop(): void {
    this.#handle?.abort().catch((error) => {
      this.#options.log.warn('an agent of another computer did not stop', { error: errorText(error) })
    })
  }

  end(reason: string): Promise<void> {
    // Later calls get the same promise, and the first reason stands.
    this.#end ??= this.#close(reason)
    return this.#end
  }

  async #close(reason: string): Promise<void> {
    this.talk.end(new Error(`the agent has ended: ${reason}`))
    // One that is under way breaks off, and then all that it has opened is known.
    await this.#start?.catch(() => undefined)
    // The agent closes before its tools and folder go. If that fails, they are cleared up all the
    // same, and the error still reaches whoever awaits the end.
    try {
      await this.#handle?.close({ reason })
    } finally {
      this.#connection?.release()
      this.#exec?.close()
      if (this.#folder) await rm(this.#folder, { recursive: true, force: true })
    }
  }

  async #answer(method: string, args: unknown, signal: AbortSignal): Promise<unknown> {
    if (method === 'start') {
      if (this.#start) throw new Error('the agent has begun already')
      // Set before anything is awaited, so a second `start` that comes meanwhile is refused.
      this.#start = this.#begin(args, signal)
      return this.#start
    }
    // Missing until the session has been started, so a message sent during the start is refused
    // too.
    const handle = this.#handle
    if (!handle) throw new Error('the agent has not begun')
    try {
      if (method === 'send') return await this.#send(handle, args, signal)
      // Without `steer` on the handle this answers undefined. The operations that `#begin` answers
      // name it only where it exists.
      if (method === 'steer') return await this.#withMessage(args, (message) => handle.steer?.(message))
      return await operate(handle, method, args)
    } finally {
      // Told after a failure as well, since the request may have changed something before it.
      this.#tellState()
    }
  }

  /** `signal`: the other computer has gone meanwhile, or does not want the agent any more. */
  async #begin(args: unknown, signal: AbortSignal): Promise<unknown> {
    // `farFolder` lies on the other computer; the `workingDir` made below is a folder on this one.
    const { agentKind, sessionId, workingDir: farFolder, note, servers, ownTools, ...wanted } = startRequest.parse(args)
    const { bridge, startSession, takeOver, folder } = this.#options
    const id = await takeOver(sessionId, this)
    // Taking over may last a while. Breaking off here leaves nothing to clear up yet.
    signal.throwIfAborted()
    // The agents file their conversations by folder: the next run of this one has to begin in the same.
    const workingDir = path.join(folder, id)
    await mkdir(workingDir, { recursive: true, mode: 0o700 })
    // From here on `#close` removes the folder.
    this.#folder = workingDir
    const caller = { agentKind, workingDir, sessionId: id }
    const connection = await bridge.connect(
      caller,
      servers.map(({ name }) => this.#tools.server(name)),
    )
    this.#connection = connection
    const places = connection.servers.map(({ name, url }) => {
      // A server counts as trusted just when the request has one of the same name with that flag.
      return { name, url, isTrusted: servers.some((one) => one.name === name && one.isTrusted) }
    })
    const { token, limitSeconds } = connection
    this.#exec = agentKind === 'codex' ? new ExecSocket(this.talk) : undefined
    const execAddress = await this.#exec?.listen()
    // The last moment to break off before an agent is started. The connection and socket are in
    // their fields already.
    signal.throwIfAborted()
    // Optional values are taken out so that, when undefined, their keys are left out of the
    // options altogether.
    const { effort, resumeSessionId, title, userPrompt, ...rest } = wanted
    const handle = await startSession(agentKind, {
      ...rest,
      ...(resumeSessionId !== undefined && { resumeSessionId }),
      ...(title !== undefined && { title }),
      ...(userPrompt !== undefined && { userPrompt }),
      effort,
      sessionId: id,
      sessionInstanceId: randomUUID(),
      workingDir,
      signal,
      // Who works elsewhere is asked there, by the rules of that computer.
      permissionMode: 'ask',
      deviceHosted: {
        ...{ workingDir: farFolder, note, servers: places, token, limitSeconds, ownTools },
        ...(execAddress && { execAddress }),
      },
      // Only a plain `true` from the other computer counts as a yes.
      onInvalidResumeSession: async (expected) => (await this.talk.ask('forget-conversation', expected)) === true,
    })
    // Kept before the signal is looked at again, or a session that began too late would never be
    // closed.
    this.#handle = handle
    signal.throwIfAborted()
    handle.setInteractionResolver(async (request) => {
      this.#tellState()
      const decision = await this.talk.ask('question', request)
      // The cast below rests on this check: an answer of another kind is an error and not a
      // decision.
      if (!isRecord(decision) || decision.kind !== request.kind) throw new Error('the answer can not be read')
      return decision as never
    })
    // Runs as long as the events do, so the answer to `start` does not wait for it.
    void this.#tellEvents(handle)
    this.#tellState()
    return { operations: [...operationsOf(handle), ...(handle.steer ? ['steer'] : [])] }
  }

  async #tellEvents(handle: AgentSessionHandle): Promise<void> {
    try {
      for await (const event of handle.events) {
        this.#tellState()
        this.talk.tell('event', event)
      }
    } catch (error) {
      this.#options.log.warn('the events of an agent broke off', { error: errorText(error) })
    }
    // Told after a break as well, so the other side does not wait for more events.
    this.talk.tell('ended', null)
  }

  /** Before whatever comes of it. */
  #tellState(): void {
    if (!this.#handle) return
    const state: FarState = stateOf(this.#handle)
    const told = JSON.stringify(state)
    if (told === this.#told) return
    this.#told = told
    this.talk.tell('state', state)
  }

  async #send(handle: AgentSessionHandle, args: unknown, signal: AbortSignal): Promise<unknown> {
    // Stays null if the session names no transcript entry before `send` is done.
    let entry: string | null = null
    await this.#withMessage(args, (message, isWordsOnly) =>
      handle.send(message, {
        signal,
        rights: { trust: 'own', reach: isWordsOnly ? 'words' : 'ask' },
        onTranscriptUserEntry: (id) => {
          entry = id
        },
      }),
    )
    return { entry }
  }

  /** Pictures lie here as files for as long as it takes the agent to read them. */
  async #withMessage<T>(
    args: unknown,
    act: (message: AgentUserMessage, isWordsOnly: boolean) => T | Promise<T>,
  ): Promise<T> {
    const { text, images, isWordsOnly } = farMessage.parse(args)
    // Words alone need no folder.
    if (!images.length) return act({ type: 'user', content: text }, isWordsOnly)
    // A name of its own, so that two messages at once do not remove each other's pictures. The
    // parent exists by now, since a handle comes after `#folder` is set.
    const folder = path.join(this.#folder ?? '', `pictures-${randomUUID()}`)
    try {
      await mkdir(folder, { mode: 0o700 })
      const blocks = await Promise.all(
        images.map(async ({ mediaType, data }, index) => {
          // The first picture, of type `image/png`, becomes `1.png`.
          const place = path.join(folder, `${index + 1}.${mediaType.slice('image/'.length)}`)
          await writeFile(place, data, 'base64')
          return { type: 'image', path: place, mimeType: mediaType } as const
        }),
      )
      // The `await` matters: without it the folder would be removed while the agent still reads
      // from it.
      return await act({ type: 'user', content: [...blocks, { type: 'text', text }] }, isWordsOnly)
    } finally {
      await rm(folder, { recursive: true, force: true })
    }
  }
}
