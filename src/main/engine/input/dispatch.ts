import { narrowest } from '@marnu/maker-shared/authority'
import type { QueuedAgentInput } from '@marnu/maker-shared/inputQueue'
import type { InputHooks, InputRecords, LiveSession, SessionHost, SessionHostCreateOptions } from '../contracts'
import { isAnswer } from '../session/turnStream'
import { bringsAlong, isAgentCommand, isTyped, type ToldBeside, toAgentMessage } from './agentMessage'
import { DispatchFailure, step } from './dispatchFailure'
import type { ReadReferences } from './inputReferences'
import { screenEntry } from './screening'
import type { ActiveInputTurn, AgentInputState, QueueEntry } from './state'
import { settleUndelivered } from './transitions'

export interface DispatchDeps {
  readonly host: Pick<SessionHost, 'createSession' | 'getSession'>
  readonly records: InputRecords
  readonly hooks: InputHooks
  readonly readReferences: ReadReferences
  /** False when nothing, or no folder, is at the path. */
  readonly isDirectory: (path: string) => Promise<boolean>
}

export interface DispatchTurn extends DispatchDeps {
  readonly state: AgentInputState
  readonly turn: ActiveInputTurn
  /** Tells windows and the stored queue of a change. */
  readonly changed: () => void
  readonly stored: () => Promise<void>
  /** False once the turn was cancelled, or its data owner is no longer the active one. */
  readonly isCurrent: () => boolean
  /** The queue has ended. */
  readonly isOver: () => boolean
}

/**
 * "carried-out": the app itself has done it. "ended": it had its turn before. "held-back": somebody may rule on it and keeps
 * it here. In neither case an agent gets it.
 */
export type DispatchResult = 'taken' | 'withdrawn' | 'carried-out' | 'ended' | 'held-back'

/**
 * Brings the active turn's input to the agent. Resolves when the agent has it, or when it must never get it; fails when it
 * did not take it. A turn that was cancelled meanwhile never reaches the agent.
 */
export async function dispatchActiveTurn(dispatch: DispatchTurn): Promise<DispatchResult> {
  const { state, turn, records, hooks, changed, stored } = dispatch
  const { sessionId } = state
  const { isRestored = false, isPersisted = false } = turn.entry

  // An input that can't be kept goes back to its sender: the history must not have it then.
  await step('SEND_FAILED', stored)
  if (!findStopped(dispatch)) assertCurrent(dispatch)
  const command = await step('SEND_FAILED', () => findCommand(hooks, sessionId, turn.entry.item))
  if (command || !findStopped(dispatch)) assertCurrent(dispatch)
  if (command) {
    await step('SEND_FAILED', command)
    return 'carried-out'
  }
  const noteWait = () => {
    turn.isHeldUp = true
  }
  const screened = await step('SEND_FAILED', () => screenEntry(dispatch, turn.entry, noteWait))
  turn.isHeldUp = false
  const stopped = findStopped(dispatch)
  if (stopped) {
    await step('SEND_FAILED', () => writeStopped(dispatch, stopped, { ...screened, isStopped: true }))
    changed()
  }
  assertCurrent(dispatch)
  if (screened !== turn.entry) {
    turn.entry = screened
    if (screened.item.heldBackBy) return 'held-back'
    const { authority } = screened.item
    // What others say waits until nothing is lost by it.
    if (dispatch.host.getSession(sessionId)?.wouldEndWork(authority)) {
      throw new DispatchFailure('SESSION_RUNNING', 'The agent still works on something that this would end.')
    }
    turn.rights = narrowest(turn.rights, authority)
    changed()
    await step('SEND_FAILED', stored)
    assertCurrent(dispatch)
  }
  const { item } = turn.entry
  // An input that was stopped while its row was being written may lack it.
  for (const earlier of state.undelivered.filter(({ isPersisted }) => !isPersisted)) {
    const entry = await step('SEND_FAILED', () => screenEntry(dispatch, earlier))
    // Else the next dispatch looks at it too.
    assertCurrent(dispatch)
    await step('SEND_FAILED', () => writeStopped(dispatch, earlier, entry))
  }
  const isNew = !isRestored && !isPersisted
  const row = await step('SEND_FAILED', () => records.persistUserInput(sessionId, item, { isNew }))
  if (row === 'withdrawn' || row === 'ended') return row
  turn.entry = { ...turn.entry, isPersisted: true }
  assertCurrent(dispatch)
  turn.dispatchLifecycle = 'awaiting-dispatch-hooks'
  changed()

  await step('SEND_FAILED', () => hooks.beforeDispatchUserTurn.call(sessionId, item))
  assertCurrent(dispatch)
  await step('SEND_FAILED', () => hooks.onAcceptedQueuedMessage.call(sessionId, item, isRestored))
  assertCurrent(dispatch)

  turn.dispatchLifecycle = 'sending'
  const session = await openSession(dispatch, sessionId)
  const background = isAgentCommand(item)
    ? null
    : await step('SEND_FAILED', () => hooks.tellBeforeInput.call(sessionId))
  const ofModel = await step('SEND_FAILED', () => hooks.rightsOfModel.call(sessionId))
  if (ofModel) turn.rights = narrowest(turn.rights, ofModel)
  const inputs = [...earlierOf(dispatch), turn.entry].map((entry) => entry.item)
  const references = await step('SEND_FAILED', () => dispatch.readReferences(inputs))
  // From here on a crash can't tell whether the agent has the input. The stored queue must say so first.
  await step('SEND_FAILED', stored)
  assertCurrent(dispatch)
  await step('SEND_FAILED', () => sendTo(session, dispatch, { background, references }))
  return 'taken'
}

/** The turn's input, when the user has stopped it before it had a row. It gets one, so that it stays in sight. */
function findStopped({ state, turn, isCurrent, isOver }: DispatchTurn): QueueEntry | undefined {
  if (isCurrent() || isOver()) return undefined
  const { clientId } = turn.entry.item
  return state.undelivered.find(({ item, isPersisted }) => item.clientId === clientId && !isPersisted)
}

/** A stopped input gets its row, unless somebody keeps it back. */
async function writeStopped(
  { state, records }: Pick<DispatchTurn, 'state' | 'records'>,
  stopped: QueueEntry,
  screened: QueueEntry,
): Promise<void> {
  const replace = (...left: readonly QueueEntry[]) => {
    state.undelivered = state.undelivered.flatMap((other) => (other === stopped ? left : [other]))
  }
  if (!state.undelivered.includes(stopped)) return
  if (screened.item.heldBackBy) {
    state.pendingQueue.push(screened)
    return replace()
  }
  const row = await records.persistUserInput(state.sessionId, screened.item)
  replace(...(row === 'withdrawn' ? [] : [{ ...screened, isPersisted: true }]))
}

/** What the app does itself for an input. Others' words are no commands. */
export const findCommand = async (
  hooks: Pick<InputHooks, 'findCommand'>,
  sessionId: string,
  input: QueuedAgentInput,
) => (isTyped(input) ? hooks.findCommand.call(sessionId, input) : null)

export async function openSession(
  { host, records, isDirectory }: Pick<DispatchDeps, 'host' | 'records' | 'isDirectory'>,
  sessionId: string,
): Promise<LiveSession> {
  const options = await step('HOST_NOT_READY', () => records.readCreateOptions(sessionId))
  if (!options) throw new DispatchFailure('SESSION_NOT_FOUND', 'This session no longer exists.')
  await assertWorkingDir(options, isDirectory)
  return step(options.resumeSessionId ? 'REHYDRATE_FAILED' : 'LAZY_CREATE_FAILED', () => host.createSession(options))
}

async function assertWorkingDir(options: SessionHostCreateOptions, isDirectory: DispatchDeps['isDirectory']) {
  if (options.remoteHostId || (await isDirectory(options.workingDir))) return
  const message = `The folder of this session is gone: ${options.workingDir}. Put it back, then try again.`
  throw new DispatchFailure('WORKDIR_MISSING', message)
}

/** Inputs that the agent gets together with the one of the turn. */
const earlierOf = ({ state, turn }: DispatchTurn): readonly QueueEntry[] =>
  isAgentCommand(turn.entry.item) ? [] : state.undelivered.filter(({ item }) => bringsAlong(turn.entry.item, item))

async function sendTo(session: LiveSession, dispatch: DispatchTurn, beside: ToldBeside): Promise<void> {
  const { state, turn, changed } = dispatch
  turn.sessionInstanceId = session.instanceId
  turn.earlier = earlierOf(dispatch)
  const untold = turn.earlier.filter(({ heardBy }) => heardBy !== session.instanceId)
  turn.rights = narrowest(turn.rights, ...untold.map(({ item }) => item.authority))
  await session.send(toAgentMessage(turn.entry, untold, beside), {
    rights: turn.rights,
    onAccepted(turnGeneration) {
      noteAnswer(session, turnGeneration, () => {
        turn.isAnswered = true
        changed()
      })
      turn.vendorTurnGeneration = turnGeneration
      turn.dispatchLifecycle = 'dispatched'
      settleUndelivered(state, turn)
      changed()
    },
  })
}

/** Calls once the agent has begun to answer in this turn; never, when the turn ends before. */
export function noteAnswer(session: LiveSession, turnGeneration: number, answered: () => void): void {
  const stop = session.onEvent((event) => {
    const isOver = event.sessionTurnGeneration !== turnGeneration
    if (!isOver && !isAnswer(event)) return
    stop()
    if (!isOver) answered()
  })
}

function assertCurrent({ isCurrent }: DispatchTurn): void {
  if (isCurrent()) return
  throw new Error('[SEND_CANCELLED_BEFORE_DISPATCH] User turn was cancelled before vendor dispatch')
}
