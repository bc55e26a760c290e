import { isTerminalTurnEvent } from '@marnu/maker-shared/agentEvents'
import { authorityOf, readAuthority, type TurnRights } from '@marnu/maker-shared/authority'
import type { QueuedAgentInput } from '@marnu/maker-shared/inputQueue'
import {
  createSessionHost,
  type InputRecords,
  type SessionHostCreateOptions,
  type StoredQueuedInput,
  turnOutcomeOf,
} from '..'
import { FakeAgent, type FakeAgentScript } from '../testing/fakeAgent'
import { FakeClock } from '../testing/fakeClock'
import { createInputCoordinator } from '.'

const silent = { debug() {}, info() {}, warn() {}, error() {}, fatal() {} }

const createOptions: SessionHostCreateOptions = {
  id: 's1',
  agentKind: 'claude-code',
  workingDir: '/work',
  model: 'fake-model',
  effort: null,
  permissionMode: 'ask',
}

export function inputOf(text: string, more: Partial<QueuedAgentInput> = {}): QueuedAgentInput {
  const { id: _, ...createOpts } = createOptions
  const chatMessage = { clientId: text, role: 'user', content: text, createdAt: '2026-01-01T00:00:00Z' }
  return {
    authority: readAuthority(more),
    clientId: text,
    text,
    persistedContent: JSON.stringify({ text }),
    chatMessage,
    createOpts,
    ...more,
  }
}

/** Of the last input whose row stands on a disk. */
const lastRights = new WeakMap<Disk, TurnRights>()

/** What outlives the app: the rows and the stored queue of the session "s1". */
export interface Disk {
  rows: string[]
  /** How the turns of the rows have ended, as far as a test wants that known. */
  ends?: Record<string, 'done' | 'error'>
  queue: readonly StoredQueuedInput[]
}

export interface AppOptions extends FakeAgentScript {
  /** Turns that something interrupted go on by themselves. */
  readonly resumes?: boolean
  readonly disk?: Disk
  readonly permissionMode?: string
  /** Called before and after everything that leaves the process; a test fails, delays or ends it here. */
  readonly checkpoint?: (name: string) => Promise<void> | void
}

/** The coordinator over the real session host, with a scripted agent and records in memory. */
export function startApp(options: AppOptions = {}) {
  const {
    disk = { rows: [], queue: [] },
    checkpoint = () => {},
    resumes = false,
    permissionMode = 'ask',
    ...script
  } = options
  const agent = new FakeAgent(script)
  const clock = new FakeClock()
  const start = agent.startSession.bind(agent)
  agent.startSession = async (options) => {
    await checkpoint('start')
    const handle = await start(options)
    const send = handle.send.bind(handle)
    handle.send = async (...args) => {
      await checkpoint('send')
      await send(...args)
      await checkpoint('send done')
    }
    return handle
  }
  async function onDisk<T>(name: string, change: () => T): Promise<T> {
    await checkpoint(name)
    const result = change()
    await checkpoint(`${name} done`)
    return result
  }
  const heldErrors: string[] = []
  const records: InputRecords = {
    readInputEnd: async (_, clientId) => {
      const at = disk.rows.indexOf(clientId)
      const kind = disk.ends?.[clientId]
      return at < 0 || !kind ? null : { kind, wasTaken: true, isLast: at === disk.rows.length - 1 }
    },
    persistUserInput: (_, { clientId, authority }, { isNew = false } = {}) =>
      onDisk('persist', () => {
        if (isNew && disk.ends?.[clientId]) return 'ended'
        lastRights.set(disk, authority)
        if (disk.rows.includes(clientId)) return 'exists'
        disk.rows.push(clientId)
        return 'written'
      }),
    persistSteeredInput: (_, { clientId }) =>
      onDisk('persist', () => {
        if (!disk.rows.includes(clientId)) disk.rows.push(clientId)
      }),
    persistHeldError: (_, { message }) => void heldErrors.push(message),
    rewindUserInput: (_, clientId) =>
      onDisk('rewind', () => {
        disk.rows = disk.rows.filter((row) => row !== clientId)
      }),
    readCreateOptions: async () => ({ ...createOptions, permissionMode }),
    readLastRights: async () => lastRights.get(disk) ?? authorityOf('user'),
    openQueue: () => ({
      isCurrent: () => true,
      load: () => onDisk('load', () => disk.queue),
      save: (inputsJson) =>
        onDisk('save', () => {
          disk.queue = JSON.parse(inputsJson)
        }),
    }),
    listSessionsWithQueue: async () => (disk.queue.length ? ['s1'] : []),
  }
  const storage = { get: async () => null, update: async () => {}, compareAndClearSdkSessionId: async () => true }
  const host = createSessionHost({ adapters: [agent], storage, logger: silent, clock })
  const folders = new Set(['/work'])
  const isDirectory = async (path: string) => folders.has(path)
  const isResumptionOn = () => resumes
  const coordinator = createInputCoordinator({ host, records, isDirectory, isResumptionOn, clock, logger: silent })
  host.onSession((session) => {
    session.onEvent((event) => {
      const isEnd = event.turnScope !== 'background' && isTerminalTurnEvent(event)
      if (isEnd) coordinator.onTurnEnded(session.id, turnOutcomeOf(event, session))
    })
    session.onStatusChange((status) => {
      if (status === 'closed' || status === 'error') coordinator.onSessionClosed(session.id)
    })
  })

  return {
    agent,
    clock,
    coordinator,
    disk,
    folders,
    /** What was written down although the turn was to go on by itself. */
    heldErrors,
    host,
    records,
    /** What the agent has read, in order, over all its processes. */
    received: () => agent.handles.flatMap((handle) => handle.messages.map(({ content }) => String(content))),
    /** What the user sees of the queue, without the empty parts. */
    shown() {
      const { pendingQueue, queuePaused, recovery, error, activeClientId } = coordinator.getProjection('s1')
      const waiting = pendingQueue.map(({ clientId }) => clientId)
      return {
        ...(activeClientId && { active: activeClientId }),
        ...(waiting.length && { waiting }),
        ...(queuePaused && { paused: true }),
        ...(recovery && { retry: recovery.clientId }),
        ...(error && { error }),
      }
    },
  }
}

export type App = ReturnType<typeof startApp>
