import { randomUUID } from 'node:crypto'
import { errorCode, errorText } from '../../foundation/errorCode'
import { MAX_JOB_ID_CHARS, MAX_KEPT_JOBS, MAX_RUNNING_JOBS } from './limits'

export interface Job<Result> {
  readonly ghostKey: string
  readonly startedAt: number
  status: 'running' | 'done' | 'failed'
  doneAt?: number
  result?: Result
  errorCode?: string | undefined
  error?: string
  /** What is known of it before it ends. */
  sessionId?: string
}

/** What plug-ins have ordered, until they have asked for it or newer jobs take the room. None outlives the app. */
export function createJobList<Result>(now: () => number = Date.now) {
  const jobs = new Map<string, Job<Result>>()
  const of = (ghostKey: string) => [...jobs].filter(([, job]) => job.ghostKey === ghostKey)

  /** Room for one more. What runs is never given up. */
  function evictSettledJobs(ghostKey: string): void {
    const own = of(ghostKey)
    const settled = own.filter(([, { status }]) => status !== 'running')
    const running = own.length - settled.length
    const kept = Math.max(0, MAX_KEPT_JOBS - running - 1)
    const oldest = settled.sort(([, a], [, b]) => (a.doneAt ?? 0) - (b.doneAt ?? 0))
    for (const [id] of oldest.slice(0, Math.max(0, settled.length - kept))) jobs.delete(id)
  }

  return {
    /** Undefined while too many of the plug-in's run. `done` never fails. */
    start(
      ghostKey: string,
      work: (job: Job<Result>) => Promise<Result>,
    ): { readonly jobId: string; readonly job: Job<Result>; readonly done: Promise<void> } | undefined {
      if (of(ghostKey).filter(([, { status }]) => status === 'running').length >= MAX_RUNNING_JOBS) return undefined
      evictSettledJobs(ghostKey)
      const jobId = randomUUID()
      const job: Job<Result> = { ghostKey, startedAt: now(), status: 'running' }
      jobs.set(jobId, job)
      const done = work(job).then(
        (result) => void Object.assign(job, { status: 'done', result, doneAt: now() }),
        (error) =>
          void Object.assign(job, {
            ...{ status: 'failed', error: errorText(error), errorCode: errorCode(error), doneAt: now() },
          }),
      )
      return { jobId, job, done }
    },
    /** Undefined when it is gone, or another plug-in's. */
    find(ghostKey: string, jobId: string): Job<Result> | undefined {
      const job = jobs.get(jobId)
      return job?.ghostKey === ghostKey ? job : undefined
    },
    elapsedSeconds: ({ startedAt }: Job<Result>) => Math.max(0, Math.round((now() - startedAt) / 1000)),
    isBusy: () => [...jobs.values()].some(({ status }) => status === 'running'),
  }
}

export const isJobId = (value: unknown): value is string =>
  typeof value === 'string' && value !== '' && value.length <= MAX_JOB_ID_CHARS
