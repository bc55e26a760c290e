import path from 'node:path'
import type { MessagePort } from 'node:worker_threads'
import { EncodedValue } from '@marnu/maker-shared/wire'
import { steadyNow } from '../../foundation/clock'
import { LastingThread, PortCalls } from '../../foundation/lastingThread'
import { createLogger, type LogLine, passLogsOn } from '../../foundation/logger'
import { type NamedPrograms, repositoryPrograms, repositoryTrust } from '../git'
import type { RepositoryWork, WorkAnswer, WorkName } from './repositoryWork'

/** For as long the thread waits for more. */
const IDLE_MS = 60_000
/** Every run of git ends sooner. Only a file system that doesn't answer takes longer. */
const LIMIT_MS = 10 * 60_000
const AT_ONCE_MS = 1000
/** Git itself outlives the thread that has started it. */
const CUT_OFF =
  'Work in the repository was cut off, but git may have finished it. Look at what has changed before you try again.'

/** What would disturb others that write there before it is over. */
const WRITES: ReadonlySet<WorkName> = new Set<WorkName>(['stageFiles', 'stageHunk', 'commit', 'push'])

/** Nobody waits any longer, but the work may still go on. */
export class UnansweredError extends Error {
  readonly whenOver: Promise<unknown>

  constructor(work: Promise<unknown>) {
    super(
      'The repository does not answer, and git may still be at work there. Look at what has changed before you try again.',
    )
    this.whenOver = work.catch(() => undefined)
  }
}

export interface RepositoryWorker {
  ask<Name extends WorkName>(name: Name, ...args: Parameters<RepositoryWork[Name]>): Promise<WorkAnswer<Name>>
  /** For answers that only a page reads. However long they are, they don't hold the host up. */
  askForPage<Name extends WorkName>(
    name: Name,
    ...args: Parameters<RepositoryWork[Name]>
  ): Promise<WorkAnswer<Name> | EncodedValue<WorkAnswer<Name>>>
  dispose(): void
}

interface Order {
  readonly name: WorkName
  readonly args: readonly unknown[]
  readonly isForPage: boolean
}

type Answer = { readonly answer: unknown } | { readonly json: Uint8Array<ArrayBuffer> }

/** What the thread leaves to the host. */
type Errand = { readonly log: LogLine } | { readonly untrusted: string } | { readonly programs: NamedPrograms }

interface Place {
  readonly thread: LastingThread
  /** So many wait for it. */
  awaited: number
  /** So many questions are open, for which the user takes the time that he needs. */
  questions: number
  answeredAt: number
}

/** Works in repositories from a thread, which begins with the first request and ends when nobody asks any more. */
export function createRepositoryThread(workersDir: string): RepositoryWorker {
  const places = new Set<Place>()
  /** Whoever asks gets this one. */
  let current: Place | undefined
  let idle: NodeJS.Timeout | undefined

  function open(): Place {
    const thread = new LastingThread(path.join(workersDir, 'repository.js'), CUT_OFF, async (errand: Errand) => {
      if ('log' in errand) {
        const { scope, level, message } = errand.log
        return createLogger(scope)[level](message)
      }
      const askedAt = steadyNow()
      place.questions++
      const answer =
        'programs' in errand ? repositoryPrograms.call(errand.programs) : repositoryTrust.call(errand.untrusted)
      const isAllowed = await answer.catch(() => undefined)
      place.questions--
      // What the user has answered before is no question.
      if (steadyNow() - askedAt > AT_ONCE_MS) place.answeredAt = steadyNow()
      return isAllowed
    })
    const place: Place = { thread, awaited: 0, questions: 0, answeredAt: Number.NEGATIVE_INFINITY }
    places.add(place)
    return place
  }

  function end(place: Place, cause: Error): void {
    places.delete(place)
    place.thread.end(cause)
  }

  function letGo(place: Place): void {
    place.awaited--
    if (place.awaited > 0) return
    if (place !== current || place.thread.isOver) end(place, new Error('nobody asks'))
    else idle = setTimeout(() => end(place, new Error('nobody asks')), IDLE_MS).unref()
  }

  async function send(name: WorkName, args: readonly unknown[], isForPage: boolean): Promise<unknown> {
    clearTimeout(idle)
    if (!current || current.thread.isOver) current = open()
    const place = current
    place.awaited++
    const work = place.thread.ask<Answer>({ name, args, isForPage } satisfies Order)
    let limit: NodeJS.Timeout | undefined
    const tooLong = new Promise<never>((_, reject) => {
      limit = setTimeout(() => {
        if (place.questions > 0 || steadyNow() < place.answeredAt + LIMIT_MS) return void limit?.refresh()
        // Others may be in the middle of a commit there, in another repository.
        if (current === place) current = undefined
        reject(WRITES.has(name) ? new UnansweredError(work) : new Error('the repository does not answer'))
      }, LIMIT_MS).unref()
    })
    const result = Promise.race([work, tooLong])
    const over = WRITES.has(name) ? work : result
    over.catch(() => undefined).then(() => letGo(place))
    try {
      const answer = await result
      return 'json' in answer ? new EncodedValue(answer.json) : answer.answer
    } finally {
      clearTimeout(limit)
    }
  }

  return {
    ask: (name, ...args) => send(name, args, false) as Promise<WorkAnswer<typeof name>>,
    askForPage: (name, ...args) => send(name, args, true) as Promise<EncodedValue<WorkAnswer<typeof name>>>,
    dispose() {
      for (const place of places) end(place, new Error('the review has ended'))
    },
  }
}

/** The other side, in the thread. */
export function serveRepositoryWork(port: MessagePort, work: RepositoryWork): void {
  const host = new PortCalls(
    port,
    async ({ name, args, isForPage }: Order): Promise<Answer> => {
      const answer = await (work[name] as (...args: readonly unknown[]) => unknown)(...args)
      return isForPage ? { json: new TextEncoder().encode(JSON.stringify(answer)) } : { answer }
    },
    (answer: Answer) => ('json' in answer ? [answer.json.buffer] : []),
  )
  const ask = <Result>(errand: Errand) => host.ask<Result>(errand)
  passLogsOn((log) => void ask({ log }))
  repositoryTrust.set((untrusted) => ask({ untrusted }))
  repositoryPrograms.set((programs) => ask({ programs }))
}
