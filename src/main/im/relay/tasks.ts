/*
 * Carries a dispatched task from its arrival to the report of its end. `take` refuses it, or puts
 * it into a session's queue, notes it as an open reply and acknowledges it; `follow` then waits
 * for the input to end and `tell` hands the answer to `deliver`. `running` holds what is followed
 * in this process, while the open replies outlast it, so `resume` can go on with them at the next
 * start. Delivery alone doesn't close an open reply: that takes a call of `end`. Once `dispose`
 * has set `isOver`, a turn that ends is no longer told, and its reply stays open.
 */
import { createHash } from 'node:crypto'
import path from 'node:path'
import { createAppInput } from '@marnu/maker-shared/appInput'
import { relayAuthority } from '@marnu/maker-shared/authority'
import { BoundedMap } from '@marnu/maker-shared/boundedMap'
import type { QueuedAgentInput } from '@marnu/maker-shared/inputQueue'
import { redactSensitiveText } from '@marnu/maker-shared/redactSensitiveText'
import { createWorkQueue } from '@marnu/maker-shared/workQueue'
import { groupLaneOf } from '@marnu/slack-hook-protocol/lanes'
import type { TaskAck, TaskDispatch, TurnEnd } from '@marnu/slack-hook-protocol/tasks'
import type { RelayProvider } from '@marnu/slack-hook-protocol/values'
import type { InputCoordinator, InputEnd, InputRecords } from '../../engine'
import { steadyNow } from '../../foundation/clock'
import { errorText } from '../../foundation/errorCode'
import type { CaptureOwner } from '../../foundation/ownerWork'
import type { HostText, Logger } from '../../foundation/types'
import type { SessionRecords } from '../../sessions'
import { withoutPictures } from '../core/answerPictures'
import { type ChatQueue, isAtWork } from '../core/chatQueue'
import { RELAY_CONTEXT } from '../core/conversations'
import { wasCutOff } from '../core/cutOff'
import { failureText } from '../core/failureText'
import { createOpenReplies, type OpenReply } from '../core/openReplies'
import { inputFilesOf } from '../files'
import type { ImHost, StagedFile } from '../types'
import { agentTextOf, hookSourceOf } from './agentText'
import type { Reach } from './reach'
import type { RelaySettingsStore } from './settings'

/**
 * Refusals are remembered by request id, so a dispatch that is repeated gets the same answer again
 * and not a second attempt.
 */
const MAX_REFUSED = 500
/** Together with those that wait. */
const MAX_RUNNING = 50

/** A task that has a session. `userMessageId` is the relay's id of it, `userId` its conversation there. */
type Task = OpenReply<RelayProvider> & { readonly userMessageId: string }

/** What the relay hears of a turn beside how it ended. */
interface Told {
  /**
   * Empty when the input ended before any turn took it.
   */
  readonly finalText: string
  readonly errorMessage?: string | null
  /**
   * Left out for a turn that an earlier run of the app began, as its start isn't known here.
   */
  readonly durationMs?: number | null
}

export interface TaskDeps {
  readonly provider: RelayProvider
  readonly captureOwner: CaptureOwner
  readonly coordinator: ChatQueue & Pick<InputCoordinator, 'clearError'>
  readonly records: Pick<SessionRecords, 'whenStored'>
  readonly inputRecords: Pick<InputRecords, 'readCreateOptions' | 'readInputEnd'>
  readonly readAnswer: (sessionId: string, clientId: string) => Promise<string>
  /** The name of whose model answers in a session. */
  readonly providerOf: (sessionId: string) => Promise<string | undefined>
  readonly files: ImHost['files']
  readonly settings: Pick<RelaySettingsStore, 'get'>
  readonly reach: Pick<Reach, 'sessionFor'>
  readonly acknowledge: (ack: TaskAck) => void
  readonly deliver: (end: TurnEnd) => void
  readonly t: HostText
  readonly log: Logger
}

/** Makes the tasks of one relay turns of sessions, each once, and tells how they ended. */
export function createTasks(deps: TaskDeps) {
  const { provider, captureOwner, coordinator, records, inputRecords, readAnswer, providerOf, files, settings } = deps
  const { reach, acknowledge, deliver, t, log } = deps
  const openReplies = createOpenReplies<RelayProvider>(captureOwner)
  // `take` awaits many steps between looking a task up and noting it. Run one after another, a
  // repeat finds what the first one noted.
  const inOrder = createWorkQueue()
  /** By the relay's ids. */
  const running = new Map<string, Task>()
  const refused = new BoundedMap<string, TaskAck>(MAX_REFUSED)
  let isOver = false

  // Any number means "queued", even 0; only null means "accepted".
  const accept = ({ userMessageId: requestId, sessionId }: Task, queuePosition: number | null = null) =>
    acknowledge({
      ...{ requestId, sessionId, queuePosition, reason: null },
      result: queuePosition === null ? 'accepted' : 'queued',
    })

  function refuse(requestId: string, reason: TaskAck['reason']): void {
    const ack: TaskAck = { requestId, result: 'rejected', reason, sessionId: null, queuePosition: null }
    refused.set(requestId, ack)
    acknowledge(ack)
  }

  async function take(dispatch: TaskDispatch): Promise<void> {
    const { requestId, externalKey, options } = dispatch
    // Refusals are looked up first, so a refused task reaches neither a session nor the queue when
    // it is sent again.
    const earlier = refused.get(requestId)
    if (earlier) return acknowledge(earlier)
    const clientId = clientIdOf(provider, requestId)
    // The open replies also know tasks from before a restart. Such a task is acknowledged again
    // without a new input, and followed only if nothing follows it yet.
    const known = await openReplies.find(clientId)
    if (known) {
      const task: Task = { ...known, userMessageId: requestId }
      accept(task)
      if (!running.has(requestId)) void follow(task)
      return
    }
    // `follow` enters a task into `running` before its first await, so the count already includes
    // the one taken just before. With 50 in it, the next new task is refused, while a known one
    // has been answered above.
    if (running.size >= MAX_RUNNING) return refuse(requestId, 'busy')
    const found = await reach.sessionFor({ ...dispatch, workspace: dispatch.workspace ?? '' })
    if ('reason' in found) return refuse(requestId, found.reason)
    const { sessionId } = found
    const createOpts = await inputRecords.readCreateOptions(sessionId)
    // Checked before files are staged and anything is queued, so a refusal here leaves no input
    // behind.
    if (!createOpts?.model) return refuse(requestId, 'no-credentials')
    const attached = await stage(dispatch)
    // The order matters: the queue has to be restored before leftovers can be seen in it, and they
    // have to be gone before it is asked whether a new turn must wait. That in turn is asked
    // before `enqueue`, while the task's own input isn't there yet.
    await coordinator.ensureQueueRestored(sessionId)
    clearLeftovers(sessionId)
    const waits = coordinator.shouldQueueNewTurn(sessionId)
    const { source } = dispatch
    const name = source?.sender?.name
    // A task from a group lane gets "ask" whatever mode the settings hold. `text` is what the
    // agent reads, `kept` the user's own words, or the prompt where those are missing or empty.
    coordinator.enqueue(
      sessionId,
      createAppInput({
        authority: relayAuthority(groupLaneOf(externalKey) ? 'ask' : settings.get().mode, options?.permissionMode),
        ...{ clientId, createOpts, text: agentTextOf(dispatch) },
        kept: source?.userText || dispatch.prompt,
        origin: { kind: 'hook', source: provider, ...(name && { label: name }) },
        hookSource: hookSourceOf(dispatch),
        ...inputFilesOf(attached),
      }),
    )
    // The input is stored before the open reply is noted, so no reply is noted for an input that
    // was not. The acknowledgement comes after both.
    await coordinator.whenStored(sessionId)
    const task: Task = {
      ...{ clientId, sessionId, channel: provider, botContextId: RELAY_CONTEXT, userId: externalKey, scopeKey: '' },
      ...{ userMessageId: requestId, liveMessageId: null, sentChars: 0 },
    }
    // From here on the task survives a crash, and one that comes again is known.
    await openReplies.add(task)
    // The input may have left the queue during the awaits above; `findIndex` then gives -1, which
    // is told as place 0. With two inputs ahead of it the place is 2.
    const place = coordinator.getProjection(sessionId).pendingQueue.findIndex((input) => input.clientId === clientId)
    accept(task, waits ? Math.max(0, place) : null)
    void follow(task)
  }

  /**
   * What is left of a task that failed, or that the end of the app cut off, waits for the user in the session. The next
   * task must not wait with it: whoever gives it may be far from the desk.
   */
  function clearLeftovers(sessionId: string): void {
    const { pendingQueue, queuePaused, recovery } = coordinator.getProjection(sessionId)
    // Only inputs with the trust "others" are touched here; what the user has typed stays as it
    // is.
    const isOurs = ({ authority }: QueuedAgentInput) => authority.trust === 'others'
    // Nothing counts as cut off while the queue isn't paused, so inputs that wait normally are
    // kept.
    const cutOff = pendingQueue.filter((input) => queuePaused && input.autoResumeInfo && isOurs(input))
    for (const { clientId } of cutOff) coordinator.drop(sessionId, clientId)
    if (recovery?.kind === 'active-turn' && isOurs(recovery.item)) coordinator.clearError(sessionId)
    // A paused queue goes on only if nothing but cut-off tasks was in it. With three waiting and
    // two of them cut off, the two are dropped and the third stays paused; an empty paused queue
    // goes on, as 0 equals 0.
    if (queuePaused && cutOff.length === pendingQueue.length) coordinator.resume(sessionId)
  }

  async function stage({ attachments = [] }: TaskDispatch): Promise<readonly StagedFile[]> {
    const staged: StagedFile[] = []
    for (const { name, mimeType: given, dataBase64 } of attachments) {
      const buffer = Buffer.from(dataBase64, 'base64')
      // " Image/JPG" becomes "image/jpeg", the registered name of the type.
      const mimeType = given.trim().toLowerCase().replace('image/jpg', 'image/jpeg')
      // Decoding base64 skips characters that don't belong to it and doesn't throw, so broken data
      // can end up here as an empty buffer.
      if (buffer.length) staged.push(await files.stage({ fileName: name || 'attachment', buffer, mimeType }))
      else log.warn('an empty attachment is left out', { mimeType })
    }
    return staged
  }

  async function follow(task: Task): Promise<void> {
    const { userMessageId: requestId, sessionId, clientId } = task
    // Taken when following begins, so the duration told includes the time in the queue.
    const startedAt = steadyNow()
    running.set(requestId, task)
    try {
      const end = await coordinator.follow(sessionId, clientId)
      // The next start goes on with it.
      if (end.kind === 'left' || isOver) return
      // The answer is read from the records, so they have to be written first.
      await records.whenStored()
      const errorMessage =
        end.kind === 'error' ? failureText(t, { ...end, provider: await providerOf(sessionId), isRelay: true }) : null
      // An input that was never taken has no answer to read.
      const finalText = end.wasTaken ? await readAnswer(sessionId, clientId) : ''
      tell(task, end, { finalText, errorMessage, durationMs: steadyNow() - startedAt })
    } catch (error) {
      // The failure stops here, since callers start `follow` without awaiting it and a rejection
      // would go unhandled.
      if (!isOver) log.error('the relay does not hear how a turn ended', { provider, error: errorText(error) })
    } finally {
      running.delete(requestId)
    }
  }

  function tell(task: Task, end: InputEnd, { finalText, errorMessage = null, durationMs = null }: Told): void {
    const { userMessageId: requestId, userId: externalKey, sessionId } = task
    // Beside "done" and "error" it counts whether a turn had begun: taken gives "aborted", still
    // waiting gives "cancelled".
    const status =
      end.kind === 'done' ? 'done' : end.kind === 'error' ? 'error' : end.wasTaken ? 'aborted' : 'cancelled'
    // The relay takes words alone.
    const { text, places } = withoutPictures(finalText)
    // The file name alone is told, without its folders: "/tmp/out/chart.png" becomes "chart.png".
    const names = places.map((place) => path.basename(place)).join(', ')
    const answer = names ? `${text}\n\n${t('im.turn.fileNotSent', { name: names })}` : text
    deliver({
      ...{ requestId, externalKey, sessionId, status },
      // Everybody reads along there.
      finalText: provider === 'x' ? redactSensitiveText(answer) : answer,
      errorMessage,
      usage: { durationMs },
    })
  }

  // Gives the very object held in `running`, which `cancel` relies on when it compares by
  // identity.
  const activeIn = (sessionId: string): Task | undefined =>
    [...running.values()].find((task) => task.sessionId === sessionId && isAtWork(coordinator, task))

  const reported = (work: Promise<unknown>, requestId: string) =>
    work.catch((error) => {
      if (!isOver) log.error('a task of the relay came to nothing', { provider, requestId, error: errorText(error) })
    })

  return {
    dispatch: (task: TaskDispatch) =>
      void inOrder(() =>
        take(task).catch((error) => {
          // After `dispose` the relay gets no refusal; before it, a failure in `take` is still
          // answered, so the relay isn't left waiting.
          if (isOver) return
          log.error('a task of the relay was not taken', { provider, error: errorText(error) })
          refuse(task.requestId, 'busy')
        }),
      ),
    refuse,
    /** The task whose turn runs in a session now. */
    activeIn,
    /** Takes back what waits, and stops what runs for this very task. */
    cancel(requestId: string): void {
      const task = running.get(requestId)
      if (!task) return void log.info('the relay cancels what is over', { requestId })
      const { sessionId } = task
      // `drop` gets the id the coordinator names for this input now, not the one the task began
      // with.
      const current = coordinator.currentOf(sessionId, task.clientId)
      // Another task may be at work in the same session; its turn is not stopped. Nothing is
      // delivered here: `follow` still waits for this input and tells its end.
      if (activeIn(sessionId) === task) {
        // Only this one was to end. Nobody is at the desk to let what comes next begin.
        const goOn = () => void coordinator.resume(sessionId)
        // The queue goes on only after the stop has succeeded; a stop that fails is logged and
        // nothing is resumed.
        void reported(coordinator.stop(sessionId).then(goOn), requestId)
      } else coordinator.drop(sessionId, current)
    },
    /** The relay has heard all of it. */
    async end(requestId: string): Promise<void> {
      await reported(openReplies.end({ clientId: clientIdOf(provider, requestId) }), requestId)
    },
    /** What the last run of the app has left. */
    async resume(): Promise<void> {
      // One reply after another, and a failure is logged for its task alone, so the rest still get
      // their turn.
      for (const reply of await openReplies.list()) {
        const { channel, botContextId, userMessageId, sessionId, clientId } = reply
        // The open replies can hold those of other channels and contexts, which are not for this
        // relay.
        if (channel !== provider || botContextId !== RELAY_CONTEXT || userMessageId === null) continue
        // A dispatch may have come again before this and be followed already.
        if (running.has(userMessageId)) continue
        const task: Task = { ...reply, userMessageId }
        await reported(
          wasCutOff(coordinator, inputRecords, sessionId, clientId).then(async (isCut) => {
            // Not awaited, or one long turn would hold up all replies after it.
            if (!isCut) return void follow(task)
            const said = await readAnswer(sessionId, clientId)
            // An empty answer is filtered out, so the notice then stands alone without blank lines
            // before it.
            const finalText = [said, `⚠️ ${t('im.turn.interrupted')}`].filter(Boolean).join('\n\n')
            // This pair of values makes `tell` report "aborted".
            tell(task, { kind: 'cancelled', wasTaken: true }, { finalText })
          }),
          userMessageId,
        )
      }
    },
    // The flag is set first, so that work still under way finds it and ends without a word. The
    // open replies are not touched.
    dispose(): void {
      isOver = true
      running.clear()
    },
  }
}

export type Tasks = ReturnType<typeof createTasks>

/** The same for the same task: what the relay sends again begins no second turn. */
const clientIdOf = (provider: RelayProvider, requestId: string): string =>
  `relay-${provider}-${createHash('sha256').update(requestId).digest('hex').slice(0, 32)}`
