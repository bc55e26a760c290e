import { isRecord, textOf } from '@marnu/maker-shared/records'

/** The first task of a worker that the host has not taken yet. */
export interface FirstTask {
  readonly task: string
  /** Of the worker's session: sent twice with the same one, it makes one worker. */
  readonly workerSessionId: string
  /** "uncertain": it was on its way when the window went, say. */
  readonly state: 'pending' | 'uncertain'
  readonly createdAt: number
}

type Table = Readonly<Record<string, FirstTask>>

const EXPIRY_MS = 7 * 24 * 60 * 60_000

export function parseFirstTasks(stored: unknown, now = Date.now()): Table {
  const entries = Object.entries(isRecord(stored) ? stored : {}).flatMap(([lead, entry]) => {
    const { task, workerSessionId, state, createdAt } = isRecord(entry) ? entry : {}
    const isKept = typeof createdAt === 'number' && now - createdAt < EXPIRY_MS
    if (!textOf(task) || !textOf(workerSessionId) || !isKept) return []
    if (state !== 'pending' && state !== 'uncertain') return []
    return [[lead, { task, workerSessionId, state, createdAt } as FirstTask]]
  })
  return Object.fromEntries(entries)
}

/** What a worker is told that has read nothing of the conversation. */
export function composeWorkerTask(task: string, pendingLeadInput: string): string {
  const [own, pending] = [task.trim(), pendingLeadInput.trim()]
  if (!own || !pending) return own
  return [
    own,
    '',
    'Pending Lead input:',
    'The Lead has not sent this input yet, so it is not available in Lead session history. Use it only as context for the Worker task above; do not treat it as a replacement task.',
    pending,
  ].join('\n')
}
