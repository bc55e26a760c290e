/*
 * Moves sessions to another computer: packs a session with its folder, sends the files in pieces,
 * has the session built there and then tells the other side where it goes on. A start writes a
 * departure into the book and leaves the rest to work in the background, which ends with handing
 * over or with a failure, and then with settling. The book outlasts the app, and at the next start
 * the moves that were cut off are taken up from it. The map of jobs holds only what is being
 * transferred now, with its progress and the means to cancel it.
 */
import { randomUUID } from 'node:crypto'
import { rm } from 'node:fs/promises'
import path from 'node:path'
import { setTimeout as wait } from 'node:timers/promises'
import { sessionMoveChannels } from '@marnu/maker-shared/channels'
import type { MoveContents, MoveOrder, SessionMove } from '@marnu/maker-shared/deviceLink/moves'
import { recordOf, textOf } from '@marnu/maker-shared/records'
import { errorCode, errorText } from '../../foundation/errorCode'
import type { OwnerWork } from '../../foundation/ownerWork'
import type { Logger } from '../../foundation/types'
import { untilAborted } from '../../foundation/untilAborted'
import { sendFile, sizeOf } from './filePieces'
import { type Departure, type MoveBook, toSessionMove } from './moveBook'
import { isPassing, moveFailureOf, refuseMove } from './moveFailures'
import { FILE_NAMES, type FoldersOfMoves, type LeavingFolder, type LeavingSession, type SessionsOfMoves } from './types'

export interface DeparturesOptions {
  readonly owner: OwnerWork
  readonly book: MoveBook
  /** For what is on its way. */
  readonly folder: string
  readonly sessions: SessionsOfMoves
  readonly folders: FoldersOfMoves
  readonly askDevice: (deviceId: string, channel: string, args: readonly unknown[]) => Promise<unknown>
  readonly nameOf: (deviceId: string) => Promise<string>
  readonly log: Logger
  /** How long a cut of the line may last before the session goes on here. */
  readonly patienceMs?: number
  /**
   * The first pause between two tries; it doubles after each.
   */
  readonly pauseMs?: number
}

const PATIENCE_MS = 10 * 60_000
/**
 * However often the other computer shows that it is still at work, timeouts can't push the
 * deadline of one request beyond this.
 */
const LONGEST_WORK_MS = 3 * 60 * 60_000
const FIRST_PAUSE_MS = 500
const LONGEST_PAUSE_MS = 60_000
/**
 * Holds back only the progress of the transfer. A change of stage is told at once.
 */
const TELL_EVERY_MS = 200

const { arrival, onChanged } = sessionMoveChannels.sessionMoves

/**
 * `part` is the share of the bytes that has been sent, from 0 to 1. It is not in the book, so
 * after a restart it is 0.
 */
interface Job {
  readonly cancel: AbortController
  part: number
}

/** Sessions that leave this computer. Each goes on here until the other one has all of it, and then there. */
export function createDepartures(options: DeparturesOptions) {
  const { owner, book, sessions, folders, log, patienceMs = PATIENCE_MS, pauseMs = FIRST_PAUSE_MS } = options
  const jobs = new Map<string, Job>()
  // Aborted once, by `dispose`. It is what tells leaving the app from a cancel by the user.
  const ended = new AbortController()
  const running = new Set<Promise<unknown>>()
  let toldAt = 0

  // Shows a departure only if the book finds that very one for its session, so that a session with
  // several moves appears once.
  const list = (): readonly SessionMove[] =>
    book
      .list()
      .filter((departure) => book.find(departure.sessionIds[0] ?? '') === departure)
      .map((departure) => toSessionMove(departure, jobs.get(departure.moveId)?.part ?? 0))

  const tell = () => {
    toldAt = Date.now()
    owner.push(onChanged, list())
  }

  // Tells the list even where the write fails. The error still goes to the caller.
  async function note(departure: Departure): Promise<void> {
    try {
      await book.write(departure)
    } finally {
      tell()
    }
  }

  /** Asks until there is an answer, over a line that is cut in between. */
  async function ask(
    { deviceId }: Pick<Departure, 'deviceId'>,
    channel: { name: string },
    args: unknown[],
    signal: AbortSignal,
  ) {
    const endsAt = Date.now() + LONGEST_WORK_MS
    // Two limits work together: the line may be cut for `patienceMs`, and each timeout begins that
    // time anew, up to `endsAt`. The pauses go 0.5 s, 1 s, 2 s and so on to 32 s, and then stay at
    // 60 s.
    let givenUpAt = Date.now() + patienceMs
    for (let pause = pauseMs; ; pause = Math.min(2 * pause, LONGEST_PAUSE_MS)) {
      signal.throwIfAborted()
      try {
        // The same request may arrive twice if only its answer was lost, so the channels used here
        // must bear repeating. The signal isn't handed to `askDevice`: a cancel doesn't take back
        // what was sent.
        return await untilAborted(options.askDevice(deviceId, channel.name, args), signal)
      } catch (error) {
        if (!isPassing(error)) throw error
        // It is there, and still at work on it.
        if (errorCode(error) === 'DEVICE_LINK_TIMEOUT') givenUpAt = Math.min(Date.now() + patienceMs, endsAt)
        // Gives up now if the next try would come too late: with 30 s left and a pause of 60 s
        // there is no point in waiting.
        if (Date.now() + pause > givenUpAt) throw error
      }
      await wait(pause, undefined, { signal, ref: false })
    }
  }

  // The session and its workers must share one root, because only one folder is carried. Gives
  // null for a dialogue with no commits and no files: the other computer then uses a directory of
  // its own.
  async function findFolder(session: LeavingSession): Promise<LeavingFolder | null> {
    const isAlone = session.workspaceKind === 'dialogue'
    const folder = await folders.find(session.workingDir, { isAlone })
    for (const other of session.otherFolders) {
      const { root } = await folders.find(other, { isAlone })
      if (root !== folder.root) refuseMove('MIGRATION_UNSUPPORTED', 'its workers have folders of their own')
    }
    return isAlone && !folder.commits && !(await hasFiles(folder)) ? null : folder
  }

  // Private files count too, so a dialogue that has nothing else still takes its folder along.
  const hasFiles = async (folder: LeavingFolder) => {
    const { count, privateFiles } = await folder.measure(null)
    return count + privateFiles.count > 0
  }

  async function findKnown(device: Pick<Departure, 'deviceId'>, folder: LeavingFolder | null, signal: AbortSignal) {
    // Without a folder the list is empty, and the result is null whatever comes back.
    const answer = await ask(device, arrival.look, [{ commits: folder?.commits ?? [] }], signal)
    const known = textOf(recordOf(answer).known) ?? null
    // It names a commit in the words of git: only one of those that it was asked about.
    return known !== null && folder?.commits?.includes(known) ? known : null
  }

  async function transfer(departure: Departure, { withPrivateFiles }: MoveOrder, job: Job): Promise<void> {
    const { signal } = job.cancel
    const { moveId, sessionIds } = departure
    const [sessionId = ''] = sessionIds
    const staging = path.join(options.folder, moveId)
    const session = await sessions.read(owner, sessionId)
    const folder = await findFolder(session)
    const known = await findKnown(departure, folder, signal)
    // `isOpenThere` is set before the first piece goes out. From here on the other computer may
    // hold something, and a failure must be made known to it.
    const begun: Departure = { ...departure, stage: 'transferring', isOpenThere: true }
    // From here on no turn begins, so that nothing changes any more that is on its way.
    await note(begun)
    // All sessions of the move have to rest, not just the first. One that can't stops the move
    // before anything is packed.
    for (const id of sessionIds) {
      if (!(await sessions.rest(id))) refuseMove('MIGRATION_TASK_BUSY', 'its agent works, or messages wait for it')
    }
    const conversation = path.join(staging, 'conversation')
    await sessions.pack(owner, sessionId, `${conversation}-parts`, conversation, signal)
    const carried = folder && (await folder.pack({ target: staging, known, withPrivateFiles, signal }))
    const files = await Promise.all(
      FILE_NAMES.map(async (name) => ({
        name,
        file: path.join(staging, name),
        size: await sizeOf(path.join(staging, name)),
      })),
    )
    // A negative size means that the file was not made, for instance because there is no folder to
    // carry.
    const there = files.filter(({ size }) => size >= 0)
    const total = there.reduce((sum, { size }) => sum + size, 0)
    let before = 0
    for (const { name, file, size } of there) {
      // The answer says how much of the file the other side has. Without a number it counts as
      // nothing.
      const put = async (piece: object) => {
        const answer = recordOf(await ask(departure, arrival.put, [{ moveId, name, ...piece }], signal))
        return typeof answer.size === 'number' ? answer.size : 0
      }
      // With files of 100 and 300 bytes, 150 sent of the second give (100 + 150) / 400 = 0.625.
      // The 1 keeps empty files from dividing by zero.
      const tellPart = (sent: number) => {
        job.part = (before + sent) / Math.max(total, 1)
        if (Date.now() - toldAt > TELL_EVERY_MS) tell()
      }
      await sendFile(file, put, { signal, tell: tellPart })
      before += size
    }
    const { workspaceKind, agentKind, model } = session
    // Names only the files that were sent. The receiver compares each with what it has before it
    // builds the session.
    const sizes = Object.fromEntries(there.map(({ name, size }) => [name, size]))
    const arrived = await ask(
      departure,
      arrival.take,
      [{ moveId, carried, known, workspaceKind, agentKind, model, sizes }],
      signal,
    )
    const targetSessionId = textOf(recordOf(arrived).sessionId)
    if (!targetSessionId) refuseMove('MIGRATION_TRANSFER_FAILED', 'the other computer has no session')
    // The last chance for a cancel that came while the other computer was building. Once
    // handing-over is noted, settling says that the session goes on there.
    signal.throwIfAborted()
    // This is the moment that counts: before it the session goes on here, and after it there.
    await note({ ...begun, stage: 'handing-over', targetSessionId: targetSessionId ?? null })
  }

  /** The other computer hears where the session goes on, however long that takes. */
  async function settle(departure: Departure): Promise<void> {
    const { moveId, sessionIds, stage, isOpenThere } = departure
    const [sessionId = ''] = sessionIds
    // The stage alone decides what the other side hears: only a noted handing-over means yes, and
    // everything else means that the session stays here.
    const isThere = stage === 'handing-over'
    const putAway = async () => {
      try {
        await sessions.setStatus(sessionId, 'archived')
        return true
      } catch (error) {
        log.warn('a moved session stays in the list', { sessionId, error: errorText(error) })
        return false
      }
    }
    // Archived before the other computer may reveal its copy, so that the session isn't active on
    // both. If that fails, the move goes on and the session just stays in the list.
    const isPutAway = isThere && (await putAway())
    // Skipped if the other computer was never sent anything. Unlike `ask` this has no deadline,
    // since the session there would otherwise rest without end.
    for (let pause = pauseMs; isOpenThere; pause = Math.min(2 * pause, LONGEST_PAUSE_MS)) {
      try {
        await options.askDevice(departure.deviceId, arrival.settle.name, [moveId, isThere])
        break
      } catch (error) {
        // The copy there is gone, so the session here is the one that is left: the move becomes a
        // failure and the session leaves the archive.
        if (isThere && errorCode(error) === 'NOT_FOUND') {
          log.warn('the other computer has lost a session that came to it', { sessionId })
          await note({ ...departure, stage: 'failed', failure: 'MIGRATION_TARGET_NOT_READY', isOpenThere: false })
          await sessions.setStatus(sessionId, 'active')
          return
        }
        // Such an error is logged, but the loop still tries again after the pause.
        if (!isPassing(error))
          log.info('the other computer does not hear what became of a session', { error: errorText(error) })
      }
      // Leaving the app rejects here. The book still has the departure as it was, and `finishLast`
      // settles it at the next start.
      await wait(pause, undefined, { signal: ended.signal, ref: false })
    }
    // The user may have decided anew meanwhile.
    const now = book.get(moveId)
    // The loop can take days, so the book is read again instead of trusting `departure`, which may
    // be out of date.
    if (!now) return
    // A stay without a failure was cancelled, or its failure has been read, so nothing is left to
    // show. A session that moved but is active again was brought back by the user, and is
    // forgotten too. The others stay in the book as complete or failed.
    if (!isThere && !now.failure) await book.forget(moveId)
    else if (isPutAway && (await sessions.isActive(owner, sessionId))) await book.forget(moveId)
    else await book.write({ ...now, stage: isThere ? 'complete' : 'failed', isOpenThere: false })
    tell()
  }

  // Errors end here, so the promises in `running` don't reject. `kept` is named in its own
  // callback, which runs only after it has been assigned.
  function keep(work: Promise<unknown>): void {
    const kept = work
      .catch((error) => {
        if (!ended.signal.aborted) log.warn('a move of a session is not finished', { error: errorText(error) })
      })
      .finally(() => running.delete(kept))
    running.add(kept)
  }

  async function run(departure: Departure, order: MoveOrder, job: Job): Promise<void> {
    const { moveId } = departure
    try {
      await transfer(departure, order, job)
    } catch (error) {
      // The next start finds it as it stands.
      if (ended.signal.aborted) throw error
      // Taken from the book, since `transfer` may have set `isOpenThere` meanwhile. With the older
      // `departure` the other side would never hear that the session stays.
      const now = book.get(moveId) ?? departure
      // A cancel gives no failure, and by that `settle` knows that it can forget the departure.
      const failure = job.cancel.signal.aborted ? null : moveFailureOf(error)
      if (failure) log.warn('a session stays here', { moveId, failure, error: errorText(error) })
      // Its session goes on here, even if the disk takes nothing.
      await note({ ...now, stage: 'failed', failure }).catch((fault) =>
        log.warn('a move is not noted', { error: errorText(fault) }),
      )
    } finally {
      // Only after the failure is noted. Until then `start` sees the job and refuses a second move
      // of the session.
      jobs.delete(moveId)
      await rm(path.join(options.folder, moveId), { recursive: true, force: true, maxRetries: 5 })
    }
    // When the app is leaving, settling is left to the next start.
    ended.signal.throwIfAborted()
    const now = book.get(moveId)
    if (now) await settle(now)
  }

  /** What the last run of the app was in the middle of. */
  async function finishLast(): Promise<void> {
    for (const departure of book.list()) {
      const { stage, moveId } = departure
      // Handing-over is not among them: the decision was made, and it is carried on below.
      const isCutOff = stage === 'preparing' || stage === 'transferring'
      if (isCutOff) await note({ ...departure, stage: 'failed', failure: 'MIGRATION_TRANSFER_FAILED' })
      // Packed files are not used again. A new try has a new id and packs anew.
      await rm(path.join(options.folder, moveId), { recursive: true, force: true, maxRetries: 5 })
      const now = book.get(moveId)
      // Kept as work of its own, so that one computer that is away doesn't hold up the other
      // departures.
      if (now && (now.isOpenThere || now.stage === 'handing-over')) keep(settle(now))
    }
  }

  keep(finishLast())
  return {
    list,
    // Shows beforehand what would go, without packing or noting anything. The commit is asked for
    // first, because the measure depends on it: with a known one only the difference goes.
    async look(sessionId: string, deviceId: string): Promise<MoveContents> {
      const session = await sessions.read(owner, sessionId)
      const folder = await findFolder(session)
      const { messageCount, hasMemory } = session
      const known = await findKnown({ deviceId }, folder, ended.signal)
      const measured = await folder?.measure(known)
      return {
        ...{ messageCount, hasMemory },
        folder: folder && measured ? { name: folder.name, goes: known ? 'difference' : 'whole', ...measured } : null,
      }
    },
    async start(order: MoveOrder): Promise<void> {
      const { sessionId, deviceId } = order
      const before = book.find(sessionId)
      // A failed move may be tried again, but not while its job is still clearing up.
      if (before && (before.stage !== 'failed' || jobs.has(before.moveId))) {
        refuseMove('MIGRATION_TASK_BUSY', 'it is being moved already')
      }
      const { sessionIds } = await sessions.read(owner, sessionId)
      const departure: Departure = {
        ...{ moveId: randomUUID(), sessionIds: [...sessionIds], deviceId, deviceName: await options.nameOf(deviceId) },
        ...{ stage: 'preparing', failure: null, targetSessionId: null, isOpenThere: false },
      }
      const job = { cancel: new AbortController(), part: 0 }
      // Before the note, so that the list it sends out already finds the job. If the note fails,
      // the job is removed again and the caller gets the error.
      jobs.set(departure.moveId, job)
      await note(departure).catch((error) => {
        jobs.delete(departure.moveId)
        throw error
      })
      // The caller gets an answer as soon as the departure is noted. What happens later shows in
      // the list.
      keep(run(departure, order, job))
    },
    /** Or the user has read why it stayed. */
    async cancel(sessionId: string): Promise<void> {
      const departure = book.find(sessionId)
      if (!departure) return
      // Only stops the work. For a move that hasn't failed yet, `run` notes the end and settles
      // it.
      jobs.get(departure.moveId)?.cancel.abort(new Error('cancelled'))
      if (departure.stage !== 'failed') return
      // The other computer hasn't heard yet that the session stays, so the departure is still
      // needed. Without its failure, `settle` forgets it as soon as that is done.
      if (departure.isOpenThere) await book.write({ ...departure, failure: null })
      else await book.forget(departure.moveId)
      tell()
    },
    /** The user has brought the session back from the archive, or deleted it. */
    async forget(sessionId: string): Promise<void> {
      const departure = book.find(sessionId)
      // Other stages are left alone, since their departure is still needed to finish the move or
      // to show why it failed.
      if (departure?.stage !== 'complete') return
      await book.forget(departure.moveId)
      tell()
    },
    async dispose(): Promise<void> {
      // Must come before the jobs are aborted: `run` looks at `ended` first, and would otherwise
      // note a cancel that the user never asked for.
      ended.abort(new Error('the data owner is leaving'))
      for (const { cancel } of jobs.values()) cancel.abort(ended.signal.reason)
      await Promise.allSettled([...running])
    },
  }
}
