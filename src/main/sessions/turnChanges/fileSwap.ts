import { randomUUID } from 'node:crypto'
import fs from 'node:fs/promises'
import path from 'node:path'
import { removeEmptyFolders } from '@marnu/host-files/emptyFolders'
import { WORKSPACE_STATES } from '@marnu/maker-shared/channels'
import * as z from 'zod'
import { errorCode } from '../../foundation/errorCode'
import type { Logger } from '../../foundation/types'
import { createWorkNotes, type WorkNotes } from '../../foundation/workNotes'

// Several files change together or not at all, also when the process is killed in between: what they were and what they
// become is written down first.

const swappedFile = z.object({
  /** Links followed. */
  path: z.string(),
  /** Base64; null for no file. */
  before: z.string().nullable(),
  after: z.string().nullable(),
  /** Beside the file. It holds the new content until it takes the file's place. */
  temporary: z.string(),
})
type SwappedFile = z.infer<typeof swappedFile>

const fileSwap = z.object({
  version: z.literal(1),
  sessionId: z.string(),
  changeSetId: z.string(),
  /** The state of the change set once all files are swapped. */
  workspaceState: z.enum(WORKSPACE_STATES),
  /** Folders that are empty afterwards go, but never this one. */
  root: z.string(),
  files: z.array(swappedFile),
})
type FileSwap = z.infer<typeof fileSwap>

export interface PlannedFile {
  readonly path: string
  readonly before: Uint8Array | null
  readonly after: Uint8Array | null
}

/** Somebody has changed a file after it was looked at. */
export class ChangedMeanwhileError extends Error {
  readonly file: string
  constructor(file: string) {
    super(`the file was changed meanwhile: ${file}`)
    this.file = file
  }
}

type ReachedState = Pick<FileSwap, 'sessionId' | 'changeSetId' | 'workspaceState'>

/** Where it is stored whether a turn's changes are in the files. */
export interface StoredStates {
  has(state: ReachedState): Promise<boolean>
  set(state: ReachedState): Promise<void>
}

export class FileSwaps {
  readonly #notes: WorkNotes<FileSwap>
  readonly #logger: Logger
  readonly #states: StoredStates

  constructor(folder: string, logger: Logger, states: StoredStates) {
    this.#notes = createWorkNotes(folder, fileSwap, ({ root }) => root)
    this.#logger = logger
    this.#states = states
  }

  /** Changes all files, or none and fails. */
  async run(of: Omit<FileSwap, 'version' | 'files'>, planned: readonly PlannedFile[]): Promise<void> {
    // What goes makes room first: a folder can have taken the place of a file, or a file that of a folder.
    const inOrder = planned.toSorted((a, b) => Number(a.after !== null) - Number(b.after !== null))
    const files = inOrder.map(({ path: file, before, after }) => ({
      path: file,
      before: encode(before),
      after: encode(after),
      temporary: path.join(path.dirname(file), `.marnu-${randomUUID()}.tmp`),
    }))
    const swap: FileSwap = { version: 1, ...of, files }
    const removeNote = await this.#notes.begin(swap)
    try {
      for (const file of files) await install(file, swap.root)
      await this.#states.set(swap)
    } catch (error) {
      await this.#undo(swap)
      throw error
    } finally {
      await removeNote()
    }
  }

  /** Ends what an earlier run of the app was in the middle of. */
  recover(): Promise<void> {
    return this.#notes.finishAll((swap) => this.#finish(swap))
  }

  async #finish(swap: FileSwap): Promise<void> {
    // All was done but for the note. What has changed since is the user's.
    if (await this.#states.has(swap)) return
    const { sessionId, changeSetId } = swap
    try {
      // One that was cut off in the making would stand in the way.
      for (const { temporary } of swap.files) await fs.rm(temporary, { force: true }).catch(nullIfMissing)
      const states = await Promise.all(swap.files.map(stateOf))
      if (states.includes('other')) throw new Error('a file was changed since')
      for (const [at, file] of swap.files.entries()) {
        if (states[at] === 'before') await install(file, swap.root)
        else if (file.after === null) await removeEmptyFolders(path.dirname(file.path), swap.root)
      }
      await this.#states.set(swap)
    } catch (error) {
      this.#logger.warn('an interrupted change of files is undone', { sessionId, changeSetId, error })
      await this.#undo(swap)
    }
  }

  /** Brings back what was swapped already. A file that somebody has changed since stays his. */
  async #undo({ files, root }: FileSwap): Promise<void> {
    for (const file of files.toReversed()) {
      try {
        if ((await stateOf(file)) === 'after') await install({ ...file, before: file.after, after: file.before }, root)
      } catch (error) {
        this.#logger.error('a file could not be brought back', { file: file.path, error })
      }
    }
  }
}

async function stateOf({ path: file, before, after }: SwappedFile): Promise<'before' | 'after' | 'other'> {
  const now = encode(await readIfPresent(file))
  return now === before ? 'before' : now === after ? 'after' : 'other'
}

async function install({ path: file, before, after, temporary }: SwappedFile, root: string): Promise<void> {
  if (after === null) {
    if (encode(await readIfPresent(file)) !== before) throw new ChangedMeanwhileError(file)
    await fs.rm(file)
    await removeEmptyFolders(path.dirname(file), root)
    return
  }
  await fs.mkdir(path.dirname(file), { recursive: true })
  try {
    const handle = await fs.open(temporary, 'wx')
    try {
      await handle.writeFile(Buffer.from(after, 'base64'))
      const replaced = await fs.stat(file).catch(() => null) // one that is gone is noticed below
      if (replaced) await handle.chmod(replaced.mode & 0o7777)
      await handle.sync()
    } finally {
      await handle.close()
    }
    // As late as possible: an editor may have saved the file.
    if (encode(await readIfPresent(file)) !== before) throw new ChangedMeanwhileError(file)
    await fs.rename(temporary, file)
  } finally {
    await fs.rm(temporary, { force: true })
  }
}

export const readIfPresent = (file: string): Promise<Buffer | null> => fs.readFile(file).catch(nullIfMissing)

/** A folder is no file either. */
function nullIfMissing(error: unknown): null {
  if (['ENOENT', 'ENOTDIR', 'EISDIR'].includes(errorCode(error) ?? '')) return null
  throw error
}

const encode = (bytes: Uint8Array | null) => (bytes === null ? null : Buffer.from(bytes).toString('base64'))
