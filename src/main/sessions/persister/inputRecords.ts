/*
 * Stores what is sent to an agent, and reads back from the rows what the engine needs to go on
 * with a session. An ordinary input is written through the write chain, then opens a turn in the
 * transcript and counts as dispatching until the agent makes progress. The coordinator's
 * projections end the turn of an input that stops being active before that. Whoever stores an
 * input captures the owner before waiting and hands it to the chain, so that the write belongs to
 * the owner for whom it began.
 */
import { randomUUID } from 'node:crypto'
import { fromStoredAgentKind, type StoredAgentKind } from '@marnu/maker-shared/agentKinds'
import { authorityOf, narrowest, readAuthority, type TurnRights } from '@marnu/maker-shared/authority'
import { sessionChannels } from '@marnu/maker-shared/channels'
import { rewriteOf } from '@marnu/maker-shared/ghosts/rewrites'
import type { InputQueueProjection, InterruptingError, QueuedAgentInput } from '@marnu/maker-shared/inputQueue'
import { readPersistedUserContent } from '@marnu/maker-shared/persistedUserContent'
import { parseJsonRecord } from '@marnu/maker-shared/records'
import { projectReadableText } from '@marnu/maker-shared/references/agentReferences'
import type { Unsubscribe } from '../../../shell/types'
import type { InputCoordinator, InputRecords, SessionHostCreateOptions, StoredQueue } from '../../engine'
import type { CaptureOwner, OwnerWork } from '../../foundation/ownerWork'
import type { Logger } from '../../foundation/types'
import type { TransactionResult } from '../../localDb'
import { extractMessagePreview, titleFromMessage } from '../rows/previewText'
import { toSessionMessage } from '../rows/storedMessage'
import { readInputEnd } from './inputEnd'
import { orcaInstructions } from './orcaInstructions'
import { openStoredQueue, readList } from './storedQueue'
import { storeMessage } from './storeMessage'
import { redactTurnError } from './turnErrorContent'
import type { TurnPersister } from './turnPersister'
import { typedWords } from './typedWords'
import type { WriteChain } from './writeChain'

const { localDb } = sessionChannels

/** Who says more within one turn is not looked at. */
const MAX_INPUTS_OF_TURN = 50
/**
 * Null and not missing, so that a patch of the stored meta overwrites the marks of an earlier try.
 */
const NO_TURN_MARKS = { turnCompleted: null, turnStopped: null, turnUsageDetails: null }

type StoredInput = TransactionResult<'message.storeUserInput'>

/** The users' inputs as they are stored: their rows, and the queues in which they wait. */
export class StoredInputs implements InputRecords {
  readonly #captureOwner: CaptureOwner
  readonly #chain: WriteChain
  readonly #persister: TurnPersister
  readonly #logger: Logger
  /** By session: the input whose turn is stamped as begun, though the agent has not said anything yet. */
  readonly #dispatching = new Map<string, string>()
  /**
   * Not set before follow is called; until then persistUserInput has no projection to compare its
   * input with.
   */
  #coordinator: Pick<InputCoordinator, 'getProjection'> | undefined

  constructor(captureOwner: CaptureOwner, chain: WriteChain, persister: TurnPersister, logger: Logger) {
    this.#captureOwner = captureOwner
    this.#chain = chain
    this.#persister = persister
    this.#logger = logger
  }

  async persistUserInput(
    sessionId: string,
    input: QueuedAgentInput,
    { isNew = false } = {},
  ): Promise<StoredInput['state']> {
    const owner = this.#captureOwner()
    // The same one for each try, by which a lost answer is given again.
    const id = randomUUID()
    const write = () => this.#writeInput(owner, { id, sessionId, isNew }, input)
    const stored = await this.#chain.enqueueDurableWrite(`user:${sessionId}:${input.clientId}`, write, owner)
    // For these two no turn is begun: the transcript does not hear of the input, and without a
    // dispatching entry no end is marked for it later.
    if (stored.state === 'withdrawn' || stored.state === 'ended') return stored.state
    const transcript = this.#persister.transcriptOf(sessionId, owner)
    // Takes the time that the transaction returned and not a fresh one, so the transcript agrees
    // with the turnStartedAt that #writeInput has pushed.
    transcript.beginTurn(stored.createdAt, input.clientId, input.autoResume)
    if (input.origin?.isQuiet) transcript.quietOutput.begin()
    // What an earlier try left there no longer holds.
    if (stored.state === 'exists') this.#persister.patchInputMeta(sessionId, input.clientId, NO_TURN_MARKS)
    // Has to be set before the projection is looked at below, since #noteProjection finds the
    // input only through this entry.
    this.#dispatching.set(sessionId, input.clientId)
    // It may have been cancelled while it was written.
    if (this.#coordinator) this.#noteProjection(this.#coordinator.getProjection(sessionId))
    return stored.state
  }

  /**
   * Stores an input that joins a running turn. It begins no turn and gets no dispatching entry;
   * its delivery mark lets readLastRights tell it from the input that began the turn.
   */
  async persistSteeredInput(sessionId: string, input: QueuedAgentInput): Promise<void> {
    const owner = this.#captureOwner()
    const transcript = this.#persister.transcriptOf(sessionId, owner)
    // Whoever talks to the agent hears what it says.
    transcript.quietOutput.end()
    // Built before the write is queued, so that its time and content are the same however often
    // the write runs.
    const message = {
      sessionId,
      clientId: input.clientId,
      role: 'user',
      content: input.persistedContent,
      createdAt: transcript.now(),
      agentMeta: { ...metaOf(input), delivery: 'steer' },
      isPreview: true,
    } as const
    const write = (current: OwnerWork) => storeMessage(current, message)
    await this.#chain.enqueueDurableWrite(`user:${sessionId}:${input.clientId}`, write, owner)
  }

  /** What the turn said last may still be on its way into the history. */
  readInputEnd(sessionId: string, clientId: string): ReturnType<InputRecords['readInputEnd']> {
    return this.#chain.enqueueDurableWrite(`input-end:${sessionId}:${clientId}`, ({ db }) =>
      readInputEnd(db, sessionId, clientId),
    )
  }

  persistHeldError(sessionId: string, error: InterruptingError): void {
    // The flag comes after the spread and so wins over whatever the error itself says.
    const held = redactTurnError({ ...error, isTerminal: true })
    this.#persister.transcriptOf(sessionId, this.#captureOwner()).persistError(held)
  }

  async rewindUserInput(sessionId: string, clientId: string): Promise<void> {
    const owner = this.#captureOwner()
    const write = async ({ db, push }: OwnerWork) => {
      const rewound = { sessionId, clientId, rewoundAt: Date.now() }
      const { changes } = await db.tx('message.rewindUserAfterClear', rewound)
      // Windows are told only if the transaction changed something.
      if (changes) push(localDb.messages.onDeleted, { sessionId, clientId, clientIds: [clientId] })
    }
    await this.#chain.enqueueDurableWrite(`user-rewind:${sessionId}:${clientId}`, write, owner)
    // By now another input of the session may be the one on its way, and its turn must not be
    // ended here. The turn of the rewound one ends as neither completed nor stopped.
    if (this.#dispatching.get(sessionId) === clientId) this.#endUndispatched(sessionId)
  }

  async readCreateOptions(sessionId: string): Promise<SessionHostCreateOptions | null> {
    const row = await this.#captureOwner().db.queryOne<CreateColumns>(
      `SELECT title, agent_kind AS agentKind, working_dir AS workingDir, model, provider_id AS providerId, effort,
         permission_mode AS permissionMode, fast_mode AS fastMode, plan_mode_enabled AS planMode,
         sdk_session_id AS resumeSessionId, extra_dirs AS extraDirs, writable_dirs AS writableDirs,
         remote_host_id AS remoteHostId, agent_device_id AS agentDeviceId, orca_role AS orcaRole
       FROM sessions WHERE id = ? AND status <> 'deleted'`,
      [sessionId],
    )
    if (!row) return null
    // Null is kept for a session that is missing or deleted. One that exists without a directory,
    // be it null or an empty string, throws instead.
    if (!row.workingDir) throw new Error(`Session ${sessionId} has no working directory`)
    // Translates the columns: flags of 0 and 1 become booleans, and an empty effort becomes null.
    // The keys spread in at the end are left out when their column is null or empty.
    return {
      id: sessionId,
      agentKind: fromStoredAgentKind(row.agentKind),
      workingDir: row.workingDir,
      model: row.model ?? '',
      providerId: row.providerId,
      effort: row.effort || null,
      permissionMode: row.permissionMode,
      fastMode: row.fastMode === 1,
      planMode: row.planMode === 1,
      extraDirs: readList(row.extraDirs),
      writableDirs: readList(row.writableDirs),
      ...(row.title && { title: row.title }),
      ...(row.resumeSessionId && { resumeSessionId: row.resumeSessionId }),
      ...(row.remoteHostId && { remoteHostId: row.remoteHostId }),
      ...(row.agentDeviceId && { agentDeviceId: row.agentDeviceId }),
      ...(row.orcaRole && { userPrompt: orcaInstructions(row.orcaRole) }),
    }
  }

  /**
   * Gives the narrowest rights among the inputs of the latest turn, with those of the user as the
   * upper bound. Rewound inputs do not count.
   */
  async readLastRights(sessionId: string): Promise<TurnRights> {
    const rows = await this.#captureOwner().db.query<{ agentMeta: string | null }>(
      `SELECT agent_meta AS agentMeta FROM messages WHERE session_id = ? AND role = 'user' AND rewind_at IS NULL
       ORDER BY created_at DESC, rowid DESC LIMIT ${MAX_INPUTS_OF_TURN}`,
      [sessionId],
    )
    const metas = rows.map(({ agentMeta }) => parseJsonRecord(agentMeta) ?? {})
    // What joined the turn, and behind it the input with which it began.
    const joined = metas.findIndex(({ delivery }) => delivery !== 'steer')
    // The rows come newest first. With two steered inputs before the one that began the turn,
    // joined is 2 and the slice takes three rows. If all rows are steered, joined is -1 and the
    // sum 0 turns into undefined, so that all rows read are taken instead of none. Without any
    // rows only the user's own rights go in.
    return narrowest(authorityOf('user'), ...metas.slice(0, joined + 1 || undefined).map(readAuthority))
  }

  openQueue(sessionId: string): StoredQueue {
    return openStoredQueue(this.#captureOwner(), sessionId, this.#logger)
  }

  /**
   * An empty queue can still have its snapshot row, so the payload is compared too.
   */
  async listSessionsWithQueue(): Promise<readonly string[]> {
    const rows = await this.#captureOwner().db.query<{ id: string }>(
      `SELECT id FROM agent_input_queue_snapshots JOIN sessions ON id = session_id
       WHERE status <> 'deleted' AND payload <> '[]'`,
    )
    return rows.map(({ id }) => id)
  }

  /** The agent works on the input: from here on its turn ends like any other. */
  noteTurnProgress(sessionId: string): void {
    // Without the entry, later projections leave this turn alone.
    this.#dispatching.delete(sessionId)
  }

  /** What was on its way for an owner who has left was cut off, and is told when he is back. */
  forgetDispatching(): void {
    // Unlike #endUndispatched, this marks no turn as ended.
    this.#dispatching.clear()
  }

  follow(coordinator: Pick<InputCoordinator, 'getProjection' | 'onProjection'>): Unsubscribe {
    // Kept besides the subscription, because a projection can pass while persistUserInput is still
    // writing, before the input has its entry; it then asks for the current one itself.
    this.#coordinator = coordinator
    return coordinator.onProjection((projection) => this.#noteProjection(projection))
  }

  /** An input that is no longer on its way although its turn never began has no turn that could end by itself. */
  #noteProjection({ sessionId, activeClientId, pendingQueue, recovery }: InputQueueProjection): void {
    const clientId = this.#dispatching.get(sessionId)
    // Nothing is to be done if no input is on its way, or if it is still the active one.
    if (clientId === undefined || clientId === activeClientId) return
    // Say input a is on its way and the active id becomes null. If a waits in the queue again or
    // is up for recovery, its turn ends without counting as stopped, for another try will follow.
    // If it is in neither place, it was taken away and the turn counts as stopped.
    const isTriedAgain = recovery?.clientId === clientId || pendingQueue.some((input) => input.clientId === clientId)
    this.#endUndispatched(sessionId, !isTriedAgain)
  }

  #endUndispatched(sessionId: string, isStopped = false): void {
    // Removed first, so that a further projection finds nothing and does not end the same turn
    // twice.
    this.#dispatching.delete(sessionId)
    this.#persister.markTurnEnded(sessionId, this.#captureOwner(), { completed: false, isStopped })
  }

  /**
   * May run more than once for one input. The id in place stays the same, but the time is taken
   * anew on each run, so what follows goes by the createdAt that the transaction returns.
   */
  async #writeInput(
    owner: OwnerWork,
    place: { readonly id: string; readonly sessionId: string; readonly isNew: boolean },
    input: QueuedAgentInput,
  ): Promise<StoredInput> {
    const { sessionId } = place
    const { clientId, persistedContent: content, autoResume, origin } = input
    // Lists show what the user and the agent say.
    const isUsersOwn = !autoResume && origin?.kind !== 'session'
    const meta = metaOf(input)
    const agentMeta = JSON.stringify(meta)
    // An automatic resume or an input from another session gets neither preview nor title, so it
    // does not change how lists show the session.
    const preview = isUsersOwn ? await extractMessagePreview(content, 'user') : null
    const message = { clientId, role: 'user', content, toolUseId: null, agentMeta }
    const stored = await owner.db.tx('message.storeUserInput', {
      ...message,
      ...place,
      createdAt: Date.now(),
      preview: preview ? { text: preview, role: 'user' } : null,
      title: (isUsersOwn && titleFromMessage(content)) || null,
    })
    if (stored.state === 'withdrawn' || stored.state === 'ended') return stored
    const at = new Date(stored.createdAt).toISOString()
    // Not the isNew in place, which comes from the caller: this one tells that the row was written
    // and not found. For a row that existed, windows hear of the turn's start and of a title if
    // there is one, but not of a new message.
    const isNew = stored.state === 'written'
    if (isNew)
      owner.push(localDb.messages.onCreated, { sessionId, message: toSessionMessage({ ...message, ...stored }) })
    owner.push(localDb.sessionsPush.onPatched, {
      sessionId,
      patch: {
        turnStartedAt: at,
        ...(isNew && { status: 'active', lastUserSendAt: at, updatedAt: at }),
        ...(isNew && preview && { preview }),
        ...(stored.title && { title: stored.title }),
      },
    })
    return stored
  }
}

/**
 * Gathers what is kept beside the content in agent_meta. Fields that are undefined vanish when
 * #writeInput turns the object into JSON. A rewrite is noted only if both the original and the
 * plug-in are known.
 */
function metaOf(input: QueuedAgentInput) {
  const { authority, autoResume, origin, userName, originalSyntheticTrigger, imSource, hookSource } = input
  const { sourcePlugin, sourceDevice, sharedTaskAuthor, original } = input
  const told = { authority, autoResume, origin, userName, originalSyntheticTrigger, imSource, hookSource, sourcePlugin }
  return {
    ...told,
    sourceDevice,
    sharedTaskAuthor,
    // Whatever a plug-in has made of them, these are the user's words.
    autoReviewUserText: typedWords({ ...input, ...original }),
    ...(original && sourcePlugin && { rewrite: rewriteOf(sourcePlugin, readableText(original.persistedContent)) }),
  }
}

/**
 * Content that can not be read as a stored user message is returned as it is.
 */
const readableText = (persistedContent: string): string => {
  const content = readPersistedUserContent(persistedContent)
  return content ? projectReadableText(content) : persistedContent
}

/**
 * The row as the query in readCreateOptions returns it, before translation: flags are numbers, and
 * the lists of directories are still text for readList.
 */
interface CreateColumns {
  readonly title: string
  readonly agentKind: StoredAgentKind
  readonly workingDir: string | null
  readonly model: string | null
  readonly providerId: string | null
  readonly effort: string
  readonly permissionMode: string
  readonly fastMode: 0 | 1
  readonly planMode: 0 | 1
  readonly resumeSessionId: string | null
  readonly extraDirs: string
  readonly writableDirs: string | null
  readonly remoteHostId: string | null
  readonly agentDeviceId: string | null
  readonly orcaRole: 'lead' | 'worker' | null
}
