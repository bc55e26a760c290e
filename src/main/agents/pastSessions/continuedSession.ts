import type { AgentKind } from '@marnu/maker-shared/agentKinds'
import type { OwnerWork } from '../../foundation/ownerWork'
import { keyOf } from './conversations'
import { type ImportTools, importSession } from './importSession'
import { createReader } from './recordReader'

export interface ContinuedSession {
  readonly sessionId: string
  readonly agent: AgentKind
  readonly sdkSessionId: string
  /** The agent's record, with which the user has gone on outside the app. */
  readonly file: string
  /** What was said until then is known. */
  readonly since: number
  /** The agent goes on without reading its record again. */
  readonly mustTell: boolean
}

/** Shows in a session what was said there outside the app. False when that was nothing new. */
export async function addOutsideTurns(
  { workersDir, ...tools }: Omit<ImportTools, 'reader'> & { readonly workersDir: string },
  owner: OwnerWork,
  { sessionId, agent, sdkSessionId: id, file, since, mustTell }: ContinuedSession,
): Promise<boolean> {
  const reader = createReader(workersDir)
  const about = {
    title: '',
    workingDir: '',
    updatedAt: 0,
    isDialogue: false,
    isArchived: false,
    origin: 'app',
  } as const
  try {
    const added = await importSession({ ...tools, reader }, owner, {
      conversation: { ...about, key: keyOf(agent, id), agent, id, file },
      stored: { id: sessionId },
      since,
      mustTell,
      model: { model: '', providerId: null, effort: null, permissionMode: '' },
      signal: new AbortController().signal,
      onProgress: () => {},
    })
    return added > 0
  } finally {
    reader.dispose()
  }
}
