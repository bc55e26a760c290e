/*
 * Keeps the downloads of models in a map, runs them and notes them in a file. Starting one
 * attaches a `work` to its entry, and the steps the runtime reports update phase, parts and speed
 * until the run ends and detaches it. Pausing and cancelling set the phase first, then abort and
 * wait for that end; cancelling goes on to remove the parts. A finished or discarded download
 * leaves the map, while a paused or failed one stays and can be started again.
 */
import fs from 'node:fs'
import path from 'node:path'
import { atomicWriteFileSync } from '@marnu/host-files/atomicFiles'
import {
  FETCHING_RUNTIMES,
  type FetchingRuntimeKind,
  type LocalModelPull,
  type PullPhase,
} from '@marnu/maker-shared/channels/localModels'
import { isLocalModelReference } from '@marnu/maker-shared/localModelReferences'
import { isRecord, parseJson } from '@marnu/maker-shared/records'
import { errorText } from '../foundation/errorCode'
import type { Logger } from '../foundation/types'
import { reasonOf } from './reasonOf'
import { SpeedMeter } from './speedMeter'
import type { FetchingRuntime, PullStep } from './types'

export interface PullsOptions {
  /** Downloads outlive the app: those that its end broke off are paused at the next start. */
  readonly file: string
  readonly runtimeOf: (kind: FetchingRuntimeKind) => FetchingRuntime
  /**
   * Called for every step reported, not only when the phase changes, so it has to be cheap.
   */
  readonly onChanged: () => void
  /** A model is there. */
  readonly onPulled: (kind: FetchingRuntimeKind) => Promise<void>
  readonly log: Logger
  readonly now?: () => number
}

interface Pull {
  readonly runtime: FetchingRuntimeKind
  readonly name: string
  phase: PullPhase
  error?: string
  /**
   * By the part's id. Kept through a pause, since both the progress shown and the later removal of
   * parts rely on it.
   */
  readonly parts: Map<string, { readonly completed: number; readonly total: number }>
  speed: SpeedMeter
  /** Missing while nothing is fetched. */
  work?: { readonly abort: AbortController; readonly done: Promise<void> }
}

/** The downloads of models, each at most once. */
export function createPulls({ file, runtimeOf, onChanged, onPulled, log, now = Date.now }: PullsOptions) {
  const pulls = new Map<string, Pull>(readPulls(file).map((pull) => [keyOf(pull), pull]))
  let isDisposed = false

  function save(): void {
    // One whose parts are being removed must not come back as paused after a restart.
    const kept = [...pulls.values()].filter(({ phase }) => phase !== 'cancelled')
    const records = kept.map(({ runtime, name, phase, error, parts }) => ({
      runtime,
      name,
      phase,
      error,
      parts: [...parts],
    }))
    try {
      fs.mkdirSync(path.dirname(file), { recursive: true })
      atomicWriteFileSync(file, JSON.stringify(records))
    } catch (error) {
      // Failing to write costs only the memory across restarts, so the downloads go on.
      log.warn('the downloads of models are not noted', { error: errorText(error) })
    }
  }

  function changed(): void {
    save()
    onChanged()
  }

  function note(pull: Pull, { phase, part }: PullStep): void {
    // Has to be worked out before the pull is updated below. Plain byte progress isn't written to
    // the file, so the counts noted there can lag behind.
    const isNews = pull.phase !== phase || (part && !pull.parts.has(part.id))
    pull.phase = phase
    if (part) {
      pull.parts.set(part.id, part)
      pull.speed.note(part.id, part.completed, now())
    }
    if (isNews) changed()
    else onChanged()
  }

  async function run(pull: Pull, signal: AbortSignal): Promise<void> {
    const { runtime, name } = pull
    try {
      // A step that arrives after the abort would overwrite 'paused' or 'cancelled', so it is
      // ignored.
      await runtimeOf(runtime).pull(name, (step) => !signal.aborted && note(pull, step), signal)
      // Until its model is listed, so that it is never gone from both.
      await onPulled(runtime)
      pulls.delete(keyOf(pull))
    } catch (error) {
      // After an abort the phase stays as the one who aborted left it; the rejection is expected
      // and no error.
      if (!signal.aborted) {
        log.info('a model could not be fetched', { runtime, name, error: reasonOf(error) })
        pull.phase = 'error'
        pull.error = reasonOf(error)
      }
    } finally {
      pull.work = undefined
      // While closing, `dispose` saves once for all runs.
      if (!isDisposed) changed()
    }
  }

  async function giveUp(pull: Pull): Promise<void> {
    // Nobody can go on with it while its parts are being removed.
    pull.phase = 'cancelled'
    onChanged()
    // Models can share layers. If this pull has parts x and y and a paused one of the same runtime
    // has y, only x is discarded.
    const others = [...pulls.values()].filter((other) => other !== pull && other.runtime === pull.runtime)
    const needed = new Set(others.flatMap(({ parts }) => [...parts.keys()]))
    const parts = [...pull.parts.keys()].filter((part) => !needed.has(part))
    try {
      await runtimeOf(pull.runtime).discard(pull.name, parts)
    } finally {
      // The entry goes even if the removal fails; the failure still reaches the caller.
      pulls.delete(keyOf(pull))
      changed()
    }
  }

  const find = (runtime: FetchingRuntimeKind, name: string) => pulls.get(keyOf({ runtime, name }))

  return {
    list: (): readonly LocalModelPull[] => [...pulls.values()].map((pull) => toView(pull, now())),

    isFetching: () => [...pulls.values()].some(({ work }) => work !== undefined),

    async start(runtime: FetchingRuntimeKind, name: string): Promise<void> {
      const stopping = find(runtime, name)
      // A pause that is still winding down has its `work`, and starting now would be taken for a
      // second start and ignored.
      if (stopping?.phase === 'paused') await stopping.work?.done
      if (isDisposed) return
      // Looked up again, because the map may have changed during the wait.
      const pull: Pull = find(runtime, name) ?? {
        runtime,
        name,
        phase: 'starting',
        parts: new Map(),
        speed: new SpeedMeter(),
      }
      // Nothing is awaited from here until `work` is set, so two calls can't both start the same
      // download.
      if (pull.work || pull.phase === 'cancelled') return
      pulls.set(keyOf(pull), pull)
      pull.phase = 'starting'
      pull.error = undefined
      // A fresh meter keeps samples from before the pause out of the new speed.
      pull.speed = new SpeedMeter()
      const abort = new AbortController()
      // Deferred so that `work` is set before `run` begins. If the runtime threw at once, `run`
      // would clear `work` first and this assignment would put it back, leaving the pull fetching
      // forever.
      pull.work = { abort, done: Promise.resolve().then(() => run(pull, abort.signal)) }
      changed()
    },

    async abort(action: 'pause' | 'cancel', runtime: FetchingRuntimeKind, name: string): Promise<void> {
      const pull = find(runtime, name)
      if (!pull?.work || pull.phase === 'cancelled') return
      const { abort, done } = pull.work
      pull.phase = action === 'pause' ? 'paused' : 'cancelled'
      abort.abort()
      onChanged()
      // Parts may be removed only after the run has ended.
      await done
      // It may have been complete just then.
      if (action === 'cancel' && pulls.has(keyOf(pull))) await giveUp(pull)
    },

    // For downloads at rest, paused or failed; a running one has to be cancelled through `abort`.
    async discard(runtime: FetchingRuntimeKind, name: string): Promise<void> {
      const pull = find(runtime, name)
      if (pull && !pull.work && pull.phase !== 'cancelled') await giveUp(pull)
    },

    async dispose(): Promise<void> {
      // Set before the aborts, so that the ending runs neither save nor notify. Their phases stay
      // as they were, and the next start reads them as paused.
      isDisposed = true
      const running = [...pulls.values()].flatMap(({ work }) => work ?? [])
      for (const { abort } of running) abort.abort()
      await Promise.all(running.map(({ done }) => done))
      if (running.length) save()
    },
  }
}

const keyOf = ({ runtime, name }: Pick<Pull, 'runtime' | 'name'>) => `${runtime} ${name}`

function toView({ runtime, name, phase, error, parts, speed }: Pull, now: number): LocalModelPull {
  // The total covers just the parts reported so far, so the percentage can fall: 100 of 100 is
  // 100%, and a new part with 0 of 300 makes it 25%.
  const sum = (count: 'completed' | 'total') => [...parts.values()].reduce((all, part) => all + part[count], 0)
  const [completed, total] = [sum('completed'), sum('total')]
  const bytesPerSecond = phase === 'downloading' ? speed.read(now) : undefined
  return {
    runtime,
    name,
    phase,
    completed,
    total,
    percent: total ? Math.min(100, Math.round((completed / total) * 100)) : 0,
    ...(bytesPerSecond === undefined ? {} : { bytesPerSecond }),
    ...(error ? { error } : {}),
  }
}

/**
 * Nothing runs after a start, so whatever phase was noted becomes 'paused', except an error that
 * has its text. Records with an unknown runtime or an invalid model name are dropped.
 */
function readPulls(file: string): Pull[] {
  const records = fs.existsSync(file) ? parseJson(fs.readFileSync(file, 'utf8')) : undefined
  return (Array.isArray(records) ? records : []).filter(isRecord).flatMap((record): Pull[] => {
    const { name, error, parts } = record
    const runtime = FETCHING_RUNTIMES.find((kind) => kind === record.runtime)
    if (!runtime || typeof name !== 'string' || !isLocalModelReference(name)) return []
    const hasFailed = record.phase === 'error' && typeof error === 'string'
    return [
      {
        runtime,
        name,
        phase: hasFailed ? 'error' : 'paused',
        ...(hasFailed ? { error } : {}),
        parts: new Map(Array.isArray(parts) ? parts.flatMap(readPart) : []),
        speed: new SpeedMeter(),
      },
    ]
  })
}

/**
 * Gives one pair or none, for `flatMap`. A total of 0 is refused, as in the lines of a download.
 */
function readPart(entry: unknown): [string, { completed: number; total: number }][] {
  if (!Array.isArray(entry) || typeof entry[0] !== 'string' || !isRecord(entry[1])) return []
  const { completed, total } = entry[1]
  if (typeof completed !== 'number' || typeof total !== 'number' || completed < 0 || total <= 0) return []
  return [[entry[0], { completed, total }]]
}
