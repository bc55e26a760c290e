/*
 * Takes in sessions that another computer hands over, and keeps for each move a folder with the
 * files and a note on how far it has come. The pieces are put there first, then a take builds the
 * session from them and leaves it resting, and settling either reveals it or removes it again. The
 * note goes from receiving to resting to settled, so a request that is repeated after a restart
 * goes on from there. Work on one move runs one after another in a keyed queue, while an abort
 * reaches a take that is already under way.
 */
import { mkdir, readdir, readFile, rm, stat } from 'node:fs/promises'
import path from 'node:path'
import { replaceFileDurably, syncFolder } from '@marnu/host-files/durableFiles'
import { freeBytesOf } from '@marnu/host-files/freeBytes'
import { AGENT_KINDS } from '@marnu/maker-shared/agentKinds'
import { throwIpcError } from '@marnu/maker-shared/ipcErrors'
import { parseJson } from '@marnu/maker-shared/records'
import { asBytes } from '@marnu/maker-shared/wire'
import { createKeyedQueue } from '@marnu/maker-shared/workQueue'
import * as z from 'zod'
import { errorText } from '../../foundation/errorCode'
import type { OwnerWork } from '../../foundation/ownerWork'
import { sameIdFor } from '../../foundation/requestedIds'
import type { Logger } from '../../foundation/types'
import { receivePiece, sizeOf } from './filePieces'
import { refuseMove } from './moveFailures'
import { FILE_NAMES, type FoldersOfMoves, type SessionsOfMoves } from './types'

export interface ArrivalsOptions {
  readonly owner: OwnerWork
  /** One folder in it for each. */
  readonly folder: string
  readonly sessions: SessionsOfMoves
  readonly folders: FoldersOfMoves
  readonly log: Logger
}

/**
 * Its modification time also tells how old a move is, see `removeForgotten`.
 */
const NOTE = 'arrival.json'
/** Of a computer that never came back. A session that rests stays: it may be the only one. */
const FORGOTTEN_MS = 60 * 24 * 60 * 60_000
/** The files lie here packed, and then unpacked. */
const NEEDED_ROOM = 3

/**
 * Becomes the name of a folder inside `folder`, so neither a dot nor a slash gets through.
 */
const id = z.string().regex(/^[\w-]{1,64}$/)
const text = z.string().max(512)
const size = z.number().int().min(0)

const lookShape = z.object({ commits: z.array(z.string().regex(/^[\da-f]{40,64}$/)).max(5000) })
const pieceShape = z.object({ moveId: id, name: z.enum(FILE_NAMES), offset: size, total: size, bytes: z.unknown() })
/**
 * A file that the sender doesn't have is left out of `sizes`, and `take` then insists that there
 * is none here either.
 */
const arrivalShape = z.object({
  moveId: id,
  carried: z.unknown(),
  known: z.string().nullable(),
  workspaceKind: z.enum(['project', 'dialogue']),
  agentKind: z.enum(AGENT_KINDS),
  model: z.object({
    model: text,
    providerId: text.nullable(),
    effort: text.nullable(),
    permissionMode: text,
    fastMode: z.boolean(),
  }),
  sizes: z.partialRecord(z.enum(FILE_NAMES), size),
})

const noteShape = z.object({
  deviceId: z.string(),
  /** "resting": the session is there, and waits to hear whether it goes on here. */
  stage: z.enum(['receiving', 'resting', 'settled']),
  sessionId: z.string(),
  /** A folder that was made for it. */
  made: z.string().nullable(),
})
type Note = z.infer<typeof noteShape>

/** Sessions that come to this computer. Each rests until the other one has let go of it. */
export function createArrivals({ owner, folder, sessions, folders, log }: ArrivalsOptions) {
  // Keyed by the move: pieces, take and settling of one move never overlap, while different moves
  // don't wait for each other.
  const inOrder = createKeyedQueue()
  // Only the takes that run now. What is finished is known from the note.
  const taking = new Map<string, { readonly stop: AbortController; readonly done: Promise<string> }>()

  const placeOf = (moveId: string) => path.join(folder, moveId)

  // Gives null where the note is absent or can't be parsed, so that both count as a move of which
  // nothing has come. The move belongs to the device that sent its first piece, and another one is
  // refused.
  async function readNote(moveId: string, deviceId: string): Promise<Note | null> {
    const stored = await readFile(path.join(placeOf(moveId), NOTE), 'utf8').catch(() => '') // there is none yet
    const note = noteShape.safeParse(parseJson(stored)).data ?? null
    if (note && note.deviceId !== deviceId) throwIpcError('PERMISSION_DENIED', 'it comes from another computer')
    return note
  }

  async function writeNote(moveId: string, note: Note): Promise<Note> {
    await mkdir(placeOf(moveId), { recursive: true, mode: 0o700 })
    await replaceFileDurably(path.join(placeOf(moveId), NOTE), JSON.stringify(note))
    await syncFolder(placeOf(moveId))
    return note
  }

  /** Also what an interrupted try has left. */
  async function take(value: unknown, deviceId: string, signal: AbortSignal): Promise<string> {
    const { moveId, carried, known, sizes, workspaceKind, agentKind, model } = read(arrivalShape, value)
    const place = placeOf(moveId)
    // Without a note no piece was ever put, so there is nothing to build from.
    let note = (await readNote(moveId, deviceId)) ?? refuseMove('MIGRATION_TRANSFER_FAILED', 'nothing of it has come')
    // An earlier take got to its end but its answer may have been lost. The same id goes back and
    // nothing is built twice.
    if (note.stage !== 'receiving') return note.sessionId
    // A file must have exactly the size that was announced: with 1000 announced and 600 here the
    // move is refused. One that was not announced counts as -1, the size that stands for no file.
    for (const name of FILE_NAMES) {
      if ((await sizeOf(path.join(place, name))) !== (sizes[name] ?? -1)) {
        refuseMove('MIGRATION_TRANSFER_FAILED', `${name} has not come as a whole`)
      }
    }
    // A try that was cut off may have left a half-stored session, a folder and unpacked parts.
    // They go before anything is built anew.
    const { sessionId } = note
    const parts = path.join(place, 'parts')
    await sessions.removeUnfinished(owner, sessionId, parts)
    if (note.made) await folders.remove(note.made)
    await rm(parts, { recursive: true, force: true })
    signal.throwIfAborted()
    // Puts the folder into the note, so that a later try or a refusal can remove it. The local
    // `note` changes too, otherwise the write at the end would lose `made`.
    const noteMade = async (made: string) => {
      note = await writeNote(moveId, { ...note, made })
    }
    const dialogue = workspaceKind === 'dialogue' ? await sessions.dialogueDir(sessionId) : null
    // Looked up again, since the repository may have gone after `look` named the commit. A
    // difference can't be unpacked without it.
    const repository = known ? ((await folders.findRepository([known]))?.root ?? null) : null
    const isThereStill = !known || repository !== null
    if (!isThereStill) refuseMove('MIGRATION_WORKSPACE_CHANGED', 'the repository is gone')
    // Only a dialogue can come without a folder, and then it gets its own directory here.
    const workingDir = carried
      ? await folders.unpack(carried, place, { sessionId, dialogue, repository, note: noteMade, signal })
      : (dialogue ?? refuseMove('MIGRATION_TRANSFER_FAILED', 'its folder has not come'))
    signal.throwIfAborted()
    const chosen = await sessions.chooseModel(owner, agentKind, model)
    const file = path.join(place, 'conversation')
    await sessions.store(owner, { sessionId, file, folder: parts, workingDir, workspaceKind, model: chosen }, signal)
    // Written only once the session is stored. After a kill between the two the note still says
    // receiving, which settling has to allow for.
    await writeNote(moveId, { ...note, stage: 'resting' })
    return sessionId
  }

  // The note stays, so that a settled move is still recognised when it is asked about again.
  async function removeFiles(moveId: string): Promise<void> {
    for (const name of [...FILE_NAMES, 'parts']) {
      await rm(path.join(placeOf(moveId), name), { recursive: true, force: true, maxRetries: 5 })
    }
  }

  async function removeForgotten(): Promise<void> {
    for (const name of await readdir(folder).catch(() => [])) {
      const file = path.join(folder, name, NOTE)
      // A folder without a note counts as changed in 1970, and so goes at once. With a note it has
      // 60 days from the last write of that note, not from the last piece.
      const changedAt = (await stat(file).catch(() => null))?.mtimeMs ?? 0
      const stage = noteShape.safeParse(parseJson(await readFile(file, 'utf8').catch(() => ''))).data?.stage
      if (stage === 'resting' || Date.now() - changedAt < FORGOTTEN_MS) continue
      await rm(path.join(folder, name), { recursive: true, force: true, maxRetries: 5 })
    }
  }

  // Starts right away, and `put` waits for it: a new folder is made before its note, and the
  // cleaning would take it for a forgotten one. A failure is only logged, so that moves can still
  // come.
  const cleaned = removeForgotten().catch((error) =>
    log.warn('files of earlier moves stay', { error: errorText(error) }),
  )
  return {
    async look(value: unknown): Promise<{ readonly known: string | null }> {
      return { known: (await folders.findRepository(read(lookShape, value).commits))?.commit ?? null }
    },
    async put(value: unknown, deviceId: string): Promise<{ readonly size: number }> {
      const { moveId, name, offset, total, bytes } = read(pieceShape, value)
      const piece = asBytes(bytes) ?? throwIpcError('INVALID_PARAMS', 'bytes must be bytes')
      return inOrder(moveId, async () => {
        await cleaned
        const note = await readNote(moveId, deviceId)
        // The first piece opens the move. The session id follows from device and move, and is
        // fixed before the session exists.
        if (!note) {
          const sessionId = `moved-${sameIdFor([deviceId, moveId])}`
          await writeNote(moveId, { deviceId, stage: 'receiving', sessionId, made: null })
        } else if (note.stage !== 'receiving') throwIpcError('PRECONDITION_FAILED', 'it is here already')
        // Looked at only for the first piece of each file: one of 2 GB needs 6 GB free. Where the
        // free space is unknown, the piece is taken.
        const free = freeBytesOf(folder)
        if (!offset && free !== null && free < NEEDED_ROOM * total)
          refuseMove('MIGRATION_NO_SPACE', 'the disk is too full')
        // With a total of 1000, a piece of 200 at offset 900 would end at 1100 and is refused.
        if (offset + piece.length > total) throwIpcError('INVALID_PARAMS', 'the piece is too long')
        return { size: await receivePiece(path.join(placeOf(moveId), name), { offset, bytes: piece }) }
      })
    },
    /** Whoever asks again, since no answer came, gets that of the first time. */
    async take(value: unknown, deviceId: string): Promise<{ readonly sessionId: string }> {
      const { moveId } = read(arrivalShape, value)
      const known = taking.get(moveId)
      if (known) return { sessionId: await known.done }
      const stop = new AbortController()
      // The entry is removed in a later microtask at the earliest, so the `set` below always comes
      // before the `delete`.
      const done = inOrder(moveId, () => take(value, deviceId, stop.signal)).finally(() => taking.delete(moveId))
      taking.set(moveId, { stop, done })
      return { sessionId: await done }
    },
    async settle(value: unknown, isHere: boolean, deviceId: string): Promise<void> {
      const moveId = read(id, value)
      // Done outside the queue, because a running take holds it: a refusal inside would wait until
      // the whole session was built.
      if (!isHere) taking.get(moveId)?.stop.abort(new Error('the session stays where it was'))
      await inOrder(moveId, async () => {
        const note = await readNote(moveId, deviceId)
        if (isHere) {
          // The sender acts on NOT_FOUND: it takes the session for lost and makes its own active
          // again.
          if (!note || note.stage === 'receiving') return throwIpcError('NOT_FOUND', 'the session is not here')
          await sessions.reveal(owner, note.sessionId)
          await writeNote(moveId, { ...note, stage: 'settled' })
          return removeFiles(moveId)
        }
        // Nothing came, or an earlier refusal has removed it, so repeating a refusal does no harm.
        if (!note) return
        if (note.stage === 'settled') throwIpcError('PRECONDITION_FAILED', 'the session goes on here already')
        // A kill can have come between the session and its note.
        const isStored = note.stage === 'resting' || (await sessions.isActive(owner, note.sessionId))
        if (isStored) await sessions.setStatus(note.sessionId, 'deleted')
        else await sessions.removeUnfinished(owner, note.sessionId, path.join(placeOf(moveId), 'parts'))
        if (note.made) await folders.remove(note.made)
        // Last, since the note lies in it: if the steps above are cut off, the next refusal still
        // finds what to remove.
        await rm(placeOf(moveId), { recursive: true, force: true, maxRetries: 5 })
      })
    },
    // Waits for the takes and the cleaning to stop, whether they fail or not. An aborted take
    // leaves its note, so it can be asked for again.
    async dispose(): Promise<void> {
      for (const { stop } of taking.values()) stop.abort(new Error('the data owner is leaving'))
      await Promise.allSettled([cleaned, ...[...taking.values()].map(({ done }) => done)])
    },
  }
}

function read<Shape extends z.ZodType>(shape: Shape, value: unknown): z.infer<Shape> {
  const parsed = shape.safeParse(value)
  return parsed.success ? parsed.data : throwIpcError('INVALID_PARAMS', z.prettifyError(parsed.error))
}
