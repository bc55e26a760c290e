/*
 * Holds this computer's end of an agent that works elsewhere. The constructor ties a Talk to the
 * RunLine that carries it, and to the workspace tools, tool links and programs that run here for
 * the agent. `start` opens the line before it sends its request, and later requests take the same
 * way through `ask`. News that comes in is sorted by topic: tool and exec news is dealt with here,
 * the rest goes to the owner's `hear`. `stop` ends one turn and leaves the run usable, while `end`
 * closes the tools, links, programs, line and talk.
 */
import { randomUUID } from 'node:crypto'
import type { AgentKind } from '@marnu/maker-shared/agentKinds'
import { isRecord } from '@marnu/maker-shared/records'
import type { Agents } from '../../../agents'
import type { LocalAccess } from '../../../agents/types'
import { type Clock, systemClock } from '../../../foundation/clock'
import type { FindTools } from '../../../tools'
import type { FarMessage, StartRequest } from '../host/startRequest'
import { RunLine } from '../line/runLine'
import { Talk, type TalkAnswers } from '../line/talk'
import type { AskRuns, RunTiming } from '../line/types'
import { ToolLinksOfServers } from '../toolLinks'
import { createWorkspaceTools, type ToldCall, WORKSPACE_SERVER, WORKSPACE_TOOLS } from '../tools'
import { allow } from '../tools/allow'
import { ExecPrograms } from '../tools/execPrograms'

/**
 * Follows the result of the tool finder, so that `servers` and `caller` are options under the
 * names used there.
 */
type Found = Awaited<ReturnType<FindTools>>

export interface FarRunOptions extends Pick<TalkAnswers, 'answer'>, Found {
  readonly sessionId: string
  readonly workingDir: string
  readonly access: LocalAccess
  readonly ensureProgram: Agents['ensureProgram']
  /**
   * Awaited before a call from the tool links is put to `allow`, which gets the id it resolves to.
   */
  readonly whenTold: (call: ToldCall) => Promise<string | undefined>
  readonly ask: AskRuns
  readonly timing: RunTiming
  readonly clock?: Clock | undefined
  /** News of the agent itself. */
  readonly hear: (topic: string, data: unknown) => void
  readonly onLost: (error: Error) => void
}

/**
 * The omitted fields are filled in by `start`, from the options and from the servers made here.
 */
type Wanted = Omit<StartRequest, 'servers' | 'ownTools' | 'sessionId' | 'workingDir'> & {
  readonly agentKind: AgentKind
}

/** One agent at work on another computer, with all that it uses here. */
export class FarRun {
  readonly #options: FarRunOptions
  readonly #talk: Talk
  readonly #line: RunLine
  readonly #tools: ReturnType<typeof createWorkspaceTools>
  readonly #links: ToolLinksOfServers
  readonly #programs: ExecPrograms
  readonly #servers: Found['servers']
  /**
   * Empty until `start` has its answer, so `can` says no to everything before that.
   */
  #operations: readonly unknown[] = []
  /** Of the turn that runs. */
  #stopped = new AbortController()

  constructor(options: FarRunOptions) {
    const { sessionId, workingDir, access, servers, caller, ask, timing, clock = systemClock, onLost } = options
    this.#options = options
    // `hear` reaches for the links and programs when news comes, not now, so the talk can be made
    // before them. They in turn need the talk.
    this.#talk = new Talk({ answer: options.answer, hear: (topic, data) => this.#hear(topic, data) })
    // The run id is new for each FarRun, unlike the session id, which a later run may share.
    this.#line = new RunLine({ run: randomUUID(), ask, talk: this.#talk, timing, clock, onLost })
    // What outlives the app under this name, its next start ends.
    const place = { workingDir, access, processName: `agent-command --marnu-agent-session=${sessionId}` }
    this.#tools = createWorkspaceTools({ ...place, whenTold: options.whenTold })
    // The links serve this same list whose names `start` sends, so the agent's names and the
    // servers here match.
    this.#servers = [this.#tools.server, ...servers]
    this.#links = new ToolLinksOfServers(this.#talk, this.#servers, caller, async (toolName, input) => {
      // The link gives a name and an input but no id, so the call has to be recognised by those
      // two.
      const toolUseId = await options.whenTold({ toolName, input, toolUseId: undefined })
      return allow(access, { toolName, input, toolUseId, signal: this.#stopped.signal })
    })
    this.#programs = new ExecPrograms({
      ...place,
      // A function, so that the program is not looked for until something asks for it.
      program: () => options.ensureProgram('codex'),
      onRefused: (reason) => {
        const text = `A file was not changed, for this reason: ${reason}`
        // The refusal reaches the agent as a steering message. If that fails, the rejection is
        // dropped here, or it would go unhandled.
        this.ask('steer', { text, images: [] } satisfies FarMessage).catch(() => undefined)
      },
      tell: (news) => this.#talk.tell('exec', news),
    })
  }

  async start(wanted: Wanted, signal: AbortSignal | undefined): Promise<void> {
    const { sessionId, workingDir } = this.#options
    // If the line does not open, this rejects and no request is sent.
    await this.#line.open()
    const request: StartRequest = {
      ...{ ...wanted, sessionId, workingDir },
      servers: this.#servers.map(({ name, isTrusted }) => ({ name, isTrusted })),
      ownTools: { server: WORKSPACE_SERVER, names: [...WORKSPACE_TOOLS] },
    }
    const started = await this.ask('start', request, signal)
    // An answer without a list of operations is no failure: the run has started, and `can` keeps
    // saying no.
    const { operations } = isRecord(started) ? started : {}
    if (Array.isArray(operations)) this.#operations = operations
  }

  /** Whether the agent there can be asked for this. */
  can(operation: string): boolean {
    return this.#operations.includes(operation)
  }

  ask(method: string, args: unknown, signal?: AbortSignal): Promise<unknown> {
    return this.#talk.ask(method, args, signal)
  }

  #hear(topic: string, data: unknown): void {
    // `exec` and `exec-end` are the topics that ExecSocket tells on the other computer. A topic
    // not named here goes on to the owner.
    if (topic === 'tool') this.#links.receive(data)
    else if (topic === 'tool-end') this.#links.end(data)
    else if (topic === 'exec') this.#programs.receive(data)
    else if (topic === 'exec-end') this.#programs.end(data)
    else this.#options.hear(topic, data)
  }

  /** Ends the turn there, and before that all that it runs here. */
  stop(): void {
    this.#stopped.abort()
    // An aborted controller stays aborted. Without a new one, calls of the next turn would be
    // handed a signal that has already fired.
    this.#stopped = new AbortController()
    this.#tools.stopAll()
    this.#programs.stopAll()
    this.#line.stop().catch(() => undefined) // Whoever waits for the end of the turn gives the run up.
  }

  /** What the agent has begun here ends at once. */
  end(reason: string): void {
    // No new controller follows here, so a call that still comes in gets an aborted signal.
    this.#stopped.abort()
    this.#tools.stopAll()
    this.#links.endAll()
    this.#programs.endAll()
    this.#line.close()
    this.#talk.end(new Error(reason))
  }
}
