/*
 * Keeps downloaded models on disk and tells which of them are complete. A pull resolves its
 * reference to files, notes the resulting id in `downloads.json`, fetches the files into the
 * folder of that id and writes `model.json` last. Listing accepts only folders with a valid
 * record, so a broken download stays out of sight until it is pulled again or discarded. Memory
 * holds just the context lengths already read and the ids now being fetched.
 */
import { createHash } from 'node:crypto'
import fs from 'node:fs'
import path from 'node:path'
import { setTimeout as wait } from 'node:timers/promises'
import { atomicWriteFileSync } from '@marnu/host-files/atomicFiles'
import { parseJsonRecord } from '@marnu/maker-shared/records'
import { download } from '../../foundation/download'
import type { PullStep } from '../types'
import { readContextLength } from './ggufFacts'
import {
  addressOfFile,
  chooseModelFiles,
  isHuggingFaceFile,
  listModelFiles,
  type ModelFile,
  readRepository,
} from './huggingFace'

export interface StoredModel {
  readonly id: string
  readonly repo: string
  /** The first one, where the model has several. */
  readonly file: string
  readonly size: number
  readonly path: string
  readonly maxContext: number | undefined
}

const LOOK_AGAIN_MS = 200
/**
 * The shape that `idOf` gives. `discard` and `remove` test it before they delete, so an odd id
 * can't lead to another path.
 */
const FOLDER = /^model-[\da-f]{24}$/
const baseName = (file: string) => path.posix.basename(file)

/** Model files, each in a folder of its own. A folder without its record is a download that has not ended. */
export function createModelStore(folder: string, fetch: typeof globalThis.fetch) {
  /** The files never change. */
  const contexts = new Map<string, number | undefined>()
  /** Two references can mean the same model, and only one download at a time may write its files. */
  const fetching = new Set<string>()

  function contextOf(file: string): number | undefined {
    // `has` rather than the value is tested, because undefined is a result too and would otherwise
    // be read from the file again and again.
    if (!contexts.has(file)) contexts.set(file, readContextLength(file))
    return contexts.get(file)
  }

  // Gives one model or an empty array, which `list` flattens away.
  function read(id: string): StoredModel[] {
    const record = path.join(folder, id, 'model.json')
    const {
      id: named,
      repo,
      file,
      size,
    } = (fs.existsSync(record) && parseJsonRecord(fs.readFileSync(record, 'utf8'))) || {}
    // The record must name the folder that it lies in; a missing or unreadable one fails here as
    // well.
    if (named !== id || typeof repo !== 'string' || typeof file !== 'string' || !Number.isSafeInteger(size)) return []
    // Only the base name is used, as in the download, so folders within the repository don't
    // matter.
    const model = path.join(folder, id, baseName(file))
    return fs.existsSync(model)
      ? [{ id, repo, file, size: Number(size), path: model, maxContext: contextOf(model) }]
      : []
  }

  /** Which one it is stands fixed once its download has begun, whatever is added to the repository later. */
  const plans = path.join(folder, 'downloads.json')
  // A missing or unreadable file counts as no plans.
  const readPlans = () => (fs.existsSync(plans) && parseJsonRecord(fs.readFileSync(plans, 'utf8'))) || {}
  const writePlans = (next: Readonly<Record<string, unknown>>) => atomicWriteFileSync(plans, JSON.stringify(next))

  async function fetchFiles(
    id: string,
    repository: string,
    files: readonly ModelFile[],
    report: (step: PullStep) => void,
    signal: AbortSignal,
  ): Promise<void> {
    const place = path.join(folder, id)
    fs.mkdirSync(place, { recursive: true })
    const step = (file: ModelFile, completed: number): PullStep => ({
      phase: 'downloading',
      part: { id: file.path, completed, total: file.size },
    })
    // All parts are announced with their sizes before the first byte, so the whole amount is known
    // from the beginning.
    for (const file of files) report(step(file, 0))
    for (const file of files) {
      const request = { address: addressOfFile(repository, file.path), isAllowed: isHuggingFaceFile }
      await download(
        { ...request, file: path.join(place, baseName(file.path)), size: file.size, sha256: file.sha256 },
        {
          fetch,
          signal,
          onProgress: (completed) => report(step(file, completed)),
          onVerifying: () => report({ phase: 'verifying' }),
        },
      )
    }
    // Reached only when every part has been downloaded. The record makes the folder a model, so it
    // must be written last; its size is the sum of all parts.
    const size = files.reduce((sum, file) => sum + file.size, 0)
    const record = { id, repo: repository, file: files[0]?.path, size }
    atomicWriteFileSync(path.join(place, 'model.json'), JSON.stringify(record))
  }

  return {
    list: (): readonly StoredModel[] =>
      fs.existsSync(folder)
        ? fs
            .readdirSync(folder)
            .filter((name) => FOLDER.test(name))
            .flatMap(read)
        : [],

    async pull(reference: string, report: (step: PullStep) => void, signal: AbortSignal): Promise<void> {
      const { repository, quantisation } = readRepository(reference)
      report({ phase: 'manifest' })
      const files = chooseModelFiles(await listModelFiles(repository, fetch, signal), quantisation)
      // There is a first one: `chooseModelFiles` throws rather than return an empty list.
      const [first] = files as [ModelFile]
      const id = idOf(repository, first.path)
      // Noted before the download, so that `discard` can find the folder by the reference. Nothing
      // is awaited between reading and writing, so parallel pulls keep each other's entries.
      writePlans({ ...readPlans(), [reference]: id })
      // An abort also ends this wait, by an error. Between the last check and `add` nothing is
      // awaited, so only one waiting pull gets through.
      while (fetching.has(id)) await wait(LOOK_AGAIN_MS, undefined, { signal })
      fetching.add(id)
      try {
        await fetchFiles(id, repository, files, report, signal)
      } finally {
        fetching.delete(id)
      }
      // Read again, since other pulls may have changed the file meanwhile. After a failure this
      // isn't reached, and the plan stays for `discard`.
      const { [reference]: _, ...others } = readPlans()
      writePlans(others)
    },

    /** What has come of a download that was given up. */
    discard(reference: string): void {
      const { [reference]: id, ...others } = readPlans()
      if (typeof id !== 'string' || !FOLDER.test(id)) return
      // The folder stays if another reference still plans the same id, or if the model in it is
      // complete.
      const isWanted = Object.values(others).includes(id)
      if (!isWanted && !read(id).length) fs.rmSync(path.join(folder, id), { recursive: true, force: true })
      writePlans(others)
    },

    remove(id: string): void {
      if (FOLDER.test(id)) fs.rmSync(path.join(folder, id), { recursive: true, force: true })
    },
  }
}

/**
 * The same repository and first file give the same id in every run, whichever reference led there.
 */
const idOf = (repository: string, file: string) =>
  `model-${createHash('sha256').update(`${repository}\n${file}`).digest('hex').slice(0, 24)}`
