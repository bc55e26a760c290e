/*
 * Runs workers whose lead is here and whose session is on another computer. `open` has the session
 * made there and joins it to the team; `follow` then keeps one loop, `keepUp`, for each computer,
 * which releases what has ended, brings waiting words and asks for news. The store holds whatever
 * must outlast the app, while `lines`, `opening` and `heard` live in memory only. `begin` has to
 * be called once to take up what the last run left, and `dispose` ends the loops.
 */
import { type RequestChannel, sessionChannels, teamChannels } from '@marnu/maker-shared/channels'
import { isIpcError, throwIpcError } from '@marnu/maker-shared/ipcErrors'
import { recordOf, recordsIn, textOf } from '@marnu/maker-shared/records'
import {
  type NewsOfWorker,
  type OrcaWorkerRecord,
  WORKER_STATUSES,
  type WordElsewhere,
  type WorkerBegun,
  type WorkerElsewhere,
  type WorkersComputer,
} from '@marnu/maker-shared/teams'
import { createKeyedQueue } from '@marnu/maker-shared/workQueue'
import { isShutOutThere } from '../deviceLink/types'
import type { InputCoordinator } from '../engine'
import { errorText } from '../foundation/errorCode'
import type { CaptureOwner, OwnerWork } from '../foundation/ownerWork'
import type { Logger } from '../foundation/types'
import type { SessionRecords } from '../sessions'
import type { Delivery, DeliveryOptions } from './delivery'
import * as elsewhere from './elsewhereStore'
import * as store from './teamStore'

/** The account's other computers. */
export interface OtherComputers {
  readonly ask: (deviceId: string, channel: string, args: readonly unknown[]) => Promise<unknown>
  /** Those on which this one may work now. */
  readonly list: () => Promise<readonly { readonly deviceId: string; readonly name: string }[]>
  /**
   * Returns the function that ends the listening.
   */
  readonly onOnline: (listener: (deviceId: string) => void) => () => void
}

export interface WorkersElsewhereDeps {
  readonly captureOwner: CaptureOwner
  readonly computers: () => Promise<OtherComputers>
  readonly records: Pick<SessionRecords, 'changeStatus'>
  readonly coordinator: Pick<InputCoordinator, 'whenStored'>
  readonly deliverToLead: (from: string, lead: string, message: string, about: DeliveryOptions) => Promise<Delivery>
  readonly tell: (owner: OwnerWork, leadSessionId: string) => void
  readonly log: Pick<Logger, 'info' | 'warn'>
}

/** Its lead goes on meanwhile: what has not arrived by then waits. */
const PATIENCE_MS = 5000
/**
 * The longest wait after a failure. A wake, such as the computer coming online, cuts it short.
 */
const TRY_AGAIN_MS = 30_000
/** The other computer forgets the reports that it knows to be here. */
const MOST_HEARD = 50

/**
 * Exists as long as a loop follows the computer. `wake` is replaced in each round and ends the
 * wait of the current one.
 */
interface Line {
  wake: () => void
  isReachable: boolean
}

const channels = teamChannels.teams.forLeadElsewhere

/**
 * Workers of leads here that live on other computers. What a lead says is kept until it has arrived there, and what a worker
 * reports is kept there until the lead has it in its queue: so each counts once, whichever app ends in between.
 */
export function createWorkersElsewhere(deps: WorkersElsewhereDeps) {
  const { captureOwner, computers, records, coordinator, deliverToLead, tell, log } = deps
  // Keyed by session, so bringing words and taking one back never overlap for the same worker.
  const inOrder = createKeyedQueue()
  const lines = new Map<string, Line>()
  /** Sessions that are about to become workers. */
  const opening = new Set<string>()
  // Ids of reports that are stored here, sent along with the next question. After a restart this
  // is empty; reports that then come again are recognised by their client id.
  const heard = new Map<string, readonly string[]>()
  let stopListening: (() => void) | undefined
  let isOver = false

  async function ask<F extends (...args: never[]) => unknown>(
    deviceId: string,
    channel: RequestChannel<F>,
    ...args: Parameters<F>
  ): Promise<unknown> {
    const others = await computers()
    // Listens from the first question on, and only once: nothing is awaited between the check and
    // the assignment.
    stopListening ??= others.onOnline((id) => lines.get(id)?.wake())
    return others.ask(deviceId, channel.name, args)
  }

  async function find(reference: string): Promise<Omit<WorkersComputer, 'isReachable'>> {
    const all = await (await computers()).list()
    const wanted = reference.trim().toLowerCase()
    // An id has to match exactly, a name in any case and with spaces around it: ` laptop ` finds
    // `Laptop`. If two have that name, only an id will do.
    const found = all.filter(({ deviceId, name }) => deviceId === reference || name.toLowerCase() === wanted)
    const [only, another] = found
    if (another) throwIpcError('INVALID_PARAMS', `several computers are called ${reference}: give the id of one`)
    return only ?? throwIpcError('NOT_FOUND', `no computer ${reference} can be reached now`)
  }

  /** Has the session made there. `join` makes it a worker here. */
  async function open(
    reference: string,
    worker: WorkerElsewhere,
    join: (worktreeBranch: string | null) => Promise<void>,
  ): Promise<void> {
    const { db } = captureOwner()
    const { sessionId } = worker
    const computer = await find(reference)
    const { deviceId } = computer
    // Before the note is written, because a loop already running for this computer would otherwise
    // take the noted session for an orphan and release it.
    opening.add(sessionId)
    try {
      // First: whatever comes in between, nothing stays there that nobody has.
      await elsewhere.noteOpening(db, deviceId, sessionId, Date.now())
      const begun = readBegun(await ask(deviceId, channels.open, worker), worker)
      // The worker has to exist here before it can be placed on the other computer. If this or any
      // other step fails, the note stays behind.
      await join(begun.worktreeBranch)
      await elsewhere.placeAway(db, worker, begun, computer, Date.now())
    } finally {
      // First out of `opening`, then `follow`: now the loop may treat a session that did not
      // become a worker as an orphan and have it released.
      opening.delete(sessionId)
      follow(deviceId)
    }
  }

  /** Brings what waits for a worker, in order. */
  const bringWords = (deviceId: string, sessionId: string) =>
    inOrder(sessionId, async () => {
      const { db } = captureOwner()
      let delivery: Delivery = 'queued'
      // Read only when its turn in the queue has come, so words that an earlier run has brought
      // are not sent twice.
      const worker = (await elsewhere.listAway(db, deviceId)).find((one) => one.sessionId === sessionId)
      // A worker that has ended, or is not found, gets nothing, and the answer remains `queued`.
      // Otherwise the answer to the last word counts: after `started` and `steered` it is
      // `steered`.
      for (const word of worker?.isEnded ? [] : (worker?.words ?? [])) {
        try {
          const answer = await ask(deviceId, channels.tell, sessionId, word)
          delivery = answer === 'started' || answer === 'steered' ? answer : 'queued'
        } catch (error) {
          // If the link fails, the word stays and those after it are not tried, which keeps their
          // order. If the other computer itself refuses, the lead is told and the word goes, or it
          // would block the rest for good.
          if (!isOwnAnswer(error) || !worker) throw error
          const text = `${worker.label} could not be told: ${errorText(error)}`
          await report(worker, `untold-${word.clientId}`, text)
        }
        // Only after the answer. If the app ends in between, the word is sent again with the same
        // client id.
        await elsewhere.removeWord(db, sessionId, word.clientId)
      }
      return delivery
    })

  async function report(
    { sessionId, leadSessionId, rights }: elsewhere.WorkerAway,
    id: string,
    text: string,
  ): Promise<void> {
    // Made from the session and the report, so the same report always gets the same id and is
    // found by `hasMessage` when it comes a second time.
    const clientId = `away-${sessionId}-${id}`
    if (await store.hasMessage(captureOwner().db, leadSessionId, clientId)) return
    await deliverToLead(sessionId, leadSessionId, text, { clientId, rights })
    // The caller marks the report as heard next, whereupon the other computer may forget it. By
    // then it has to be stored here.
    await coordinator.whenStored(leadSessionId)
  }

  async function take(worker: elsewhere.WorkerAway, { status, reports }: NewsOfWorker): Promise<void> {
    const { sessionId, leadSessionId, label } = worker
    const owner = captureOwner()
    for (const { id, text } of reports) {
      await report(worker, id, text)
      // Only after `report` has succeeded. From the 51st on the oldest id falls out.
      heard.set(sessionId, [...(heard.get(sessionId) ?? []), id].slice(-MOST_HEARD))
    }
    // Null means that the worker is no longer there. The lead is told so only if it was still
    // running and no report has come that speaks for its end.
    if (status === null) {
      if (worker.status === 'running' && !reports.length) await report(worker, 'gone', `${label} was ended there`)
      await records.changeStatus(sessionId, 'archived')
    } else if (status !== worker.status) await store.setWorkerStatus(owner.db, sessionId, status, Date.now())
    tell(owner, leadSessionId)
  }

  /** Keeps up with a computer as long as there is something of this one. */
  function follow(deviceId: string): void {
    // Can be called at any time: a loop that exists is woken and looks again, otherwise one is
    // started.
    const known = lines.get(deviceId)
    known?.wake()
    if (known || isOver) return
    const line: Line = { wake: () => {}, isReachable: true }
    lines.set(deviceId, line)
    keepUp(deviceId, line).catch((error) => {
      // Errors of the computer are handled within the loop; this is for the others, such as a
      // failing database. Without the line gone, later calls would wake a loop that no longer
      // runs.
      lines.delete(deviceId)
      if (!isOver) log.warn('workers on another computer are not followed', { deviceId, error: errorText(error) })
    })
  }

  async function keepUp(deviceId: string, line: Line): Promise<void> {
    while (!isOver) {
      // Set up before anything is read, so that a wake during the reads is not lost: `isWoken`
      // keeps the loop from ending, and `woken` cuts short the wait further down.
      let isWoken = false
      const woken = new Promise<undefined>((resolve) => {
        line.wake = () => {
          isWoken = true
          resolve(undefined)
        }
      })
      const { db } = captureOwner()
      const workers = await elsewhere.listAway(db, deviceId)
      // A session still being opened looks like an orphan, as it has no worker yet, and must not
      // be released.
      const orphans = (await elsewhere.listOrphans(db, deviceId)).filter((id) => !opening.has(id))
      // Check and removal happen without an await between them. So a later `follow` either finds a
      // loop that will look again or starts a new one.
      if (!workers.length && !orphans.length && !opening.size && !isWoken) return void lines.delete(deviceId)
      try {
        const ended = workers.filter(({ isEnded }) => isEnded).map(({ sessionId }) => sessionId)
        for (const sessionId of [...ended, ...orphans]) {
          // Noted as released only after the other computer has agreed. If it can't be asked, the
          // session is still listed in the next round.
          await ask(deviceId, channels.release, sessionId)
          await elsewhere.noteReleased(db, deviceId, sessionId, Date.now())
        }
        const followed = workers.filter(({ isEnded }) => !isEnded)
        // Before asking for news, as that question may stay open for long and the words would wait
        // with it.
        for (const { sessionId, words } of followed) if (words.length) await bringWords(deviceId, sessionId)
        const known = followed.map(({ sessionId, status }) => ({
          ...{ sessionId, status },
          heard: heard.get(sessionId) ?? [],
        }))
        noteReachable(line, true, workers)
        // With nobody to follow, perhaps because a worker is just being opened, there is nothing
        // to ask and only a wake goes on.
        const asked = known.length ? ask(deviceId, channels.follow, known) : woken
        // An answer that nobody waits for any more is given again.
        asked.catch(() => undefined)
        // If the wake comes first there is no news, and the next round asks again with the present
        // state of the store.
        const news = readNews(await Promise.race([asked, woken]))
        for (const worker of followed) {
          const own = news.find(({ sessionId }) => sessionId === worker.sessionId)
          if (own && !isOver) await take(worker, own)
        }
      } catch (error) {
        if (isOver) return
        // Trying again would not help here. Once all is let go, the next round finds nothing more
        // to do and the loop can end.
        if (isShutOutThere(error)) {
          await letGo(deviceId, workers, orphans)
          continue
        }
        log.info('a computer with workers does not answer', { deviceId, error: errorText(error) })
        noteReachable(line, false, workers)
        let timer: NodeJS.Timeout | undefined
        const later = new Promise((resolve) => {
          // `unref`, so that this timer alone does not keep the process alive.
          timer = setTimeout(resolve, TRY_AGAIN_MS).unref()
        })
        await Promise.race([woken, later])
        clearTimeout(timer)
      }
    }
  }

  /** The other computer lets this one in no more, and has ended all that it had begun there. */
  async function letGo(
    deviceId: string,
    workers: readonly elsewhere.WorkerAway[],
    orphans: readonly string[],
  ): Promise<void> {
    // Those not yet ended are archived as if the computer had reported them gone, which also tells
    // the lead of a running one. For the others only the release is noted.
    for (const worker of workers) {
      if (!worker.isEnded) await take(worker, { sessionId: worker.sessionId, status: null, reports: [] })
      await elsewhere.noteReleased(captureOwner().db, deviceId, worker.sessionId, Date.now())
    }
    for (const sessionId of orphans) await elsewhere.noteReleased(captureOwner().db, deviceId, sessionId, Date.now())
  }

  function noteReachable(line: Line, isReachable: boolean, workers: readonly elsewhere.WorkerAway[]): void {
    if (line.isReachable === isReachable) return
    line.isReachable = isReachable
    // Each lead is told once: three workers of two leads make two calls.
    for (const leadSessionId of new Set(workers.map((worker) => worker.leadSessionId)))
      tell(captureOwner(), leadSessionId)
  }

  return {
    open,
    /** Whatever there is to do, also from the last run of the app. */
    async begin(): Promise<void> {
      for (const deviceId of await elsewhere.listComputers(captureOwner().db)) follow(deviceId)
    },
    /** With the folders in which the user works there. */
    async listComputers() {
      const all = await (await computers()).list()
      return Promise.all(
        all.map(async ({ deviceId, name }) => {
          // A computer that does not answer is listed without folders instead of making the whole
          // list fail.
          const recent = await ask(deviceId, sessionChannels.localDb.recentWorkdirs.list).catch(() => [])
          const folders = Array.isArray(recent) ? recent.flatMap((folder) => textOf(folder) ?? []) : []
          return { computer_id: deviceId, name, folders }
        }),
      )
    },
    isReachable: (deviceId: string) => lines.get(deviceId)?.isReachable ?? false,
    async say({ sessionId }: OrcaWorkerRecord, deviceId: string, word: WordElsewhere): Promise<Delivery> {
      // Stored first, so the word is not lost whether the app ends or the computer is away.
      await elsewhere.addWord(captureOwner().db, sessionId, word)
      let timer: NodeJS.Timeout | undefined
      const late = new Promise<Delivery>((resolve) => {
        timer = setTimeout(() => resolve('queued'), PATIENCE_MS)
      })
      // A failure counts as `queued`, because the word is still in the store. The catch also
      // covers a failure after the time is up, when nobody looks at this promise any more.
      const brought = bringWords(deviceId, sessionId).catch(() => 'queued' as const)
      const delivery = await Promise.race([brought, late])
      clearTimeout(timer)
      // Sees to the word if it has not arrived, and starts a loop if none runs for this computer.
      follow(deviceId)
      return delivery
    },
    sleep: (deviceId: string, sessionId: string) => ask(deviceId, channels.sleep, sessionId),
    /** What waits for it there, and what is still on its way. */
    async queueOf(deviceId: string, { sessionId, leadSessionId }: OrcaWorkerRecord) {
      const { maker } = sessionChannels
      const { pendingQueue, queuePaused } = recordOf(await ask(deviceId, maker.input.getProjection, sessionId))
      const there = recordsIn(pendingQueue).map(({ clientId, text, origin }) => ({
        ...{ clientId: textOf(clientId) ?? '', text: textOf(text) ?? '' },
        isOfLead: recordOf(origin).senderSessionId === leadSessionId,
      }))
      // Words still in the store come from the lead, and they are listed after those that already
      // wait there.
      const worker = (await elsewhere.listAway(captureOwner().db, deviceId)).find((one) => one.sessionId === sessionId)
      const here = (worker?.words ?? []).map(({ clientId, text }) => ({ clientId, text, isOfLead: true }))
      return { waiting: [...there, ...here], queuePaused: queuePaused === true }
    },
    takeBack: (deviceId: string, sessionId: string, clientId: string): Promise<boolean> =>
      inOrder(sessionId, async () => {
        // A word that is still here is simply removed. If it has left, the other computer has to
        // drop it. The queue keeps it from being sent between these two steps.
        if (await elsewhere.removeWord(captureOwner().db, sessionId, clientId)) return true
        return recordOf(await ask(deviceId, sessionChannels.maker.input.drop, sessionId, clientId)).dropped === true
      }),
    dispose(): void {
      // Set before the waking, so that each loop that wakes finds it and ends.
      isOver = true
      stopListening?.()
      for (const { wake } of lines.values()) wake()
    },
  }
}

/** The other computer itself has said so. All else may pass. */
const isOwnAnswer = (error: unknown) => isIpcError(error) && !error.code.startsWith('DEVICE_LINK_')

/**
 * The answer comes from another computer, so each field is read with a fallback. The kind of agent
 * is taken from the request, not from the answer.
 */
function readBegun(answer: unknown, { agentKind }: WorkerElsewhere): WorkerBegun {
  const { session, worktreeBranch } = recordOf(answer)
  const { title, workingDir, model, effort } = recordOf(session)
  return {
    worktreeBranch: textOf(worktreeBranch) ?? null,
    session: {
      ...{ agentKind, title: textOf(title) ?? '', workingDir: textOf(workingDir) ?? '/' },
      ...{ model: textOf(model) ?? '', effort: textOf(effort) ?? null },
    },
  }
}

/**
 * An unknown status becomes null, which `take` treats as the end of the worker. Reports without id
 * or text are left out, and overlong ones are cut.
 */
const readNews = (answer: unknown): readonly NewsOfWorker[] =>
  recordsIn(answer).map(({ sessionId, status, reports }) => ({
    sessionId: textOf(sessionId) ?? '',
    status: WORKER_STATUSES.find((one) => one === status) ?? null,
    reports: recordsIn(reports).flatMap(({ id, text }) =>
      textOf(id) && textOf(text) ? [{ id: String(id).slice(0, 200), text: String(text).slice(0, 100_000) }] : [],
    ),
  }))
