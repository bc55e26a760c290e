import type { RefusedHistoryChange, TurnChangeRefusal, TurnChangeSetSummary } from '@marnu/maker-shared/channels'
import type { TurnFiles } from './types'

/** What these turns have changed in the files, and nobody has taken back yet; the latest change first. */
export async function listChanges(
  turnChanges: TurnFiles,
  sessionId: string,
  inputClientIds: readonly string[],
): Promise<readonly TurnChangeSetSummary[]> {
  const all = await turnChanges.list(sessionId)
  return all
    .filter(({ anchorClientId, workspaceState }) => {
      return inputClientIds.includes(anchorClientId) && workspaceState === 'applied'
    })
    .sort((a, b) => b.createdAt - a.createdAt)
}

const REFUSALS: Readonly<Record<TurnChangeRefusal, RefusedHistoryChange['reason']>> = {
  busy: 'files-busy',
  conflict: 'files-changed',
  unsupported: 'files-failed',
  'not-found': 'files-failed',
  'apply-failed': 'files-failed',
}

/** Takes all of these changes back, or none. What it answers puts them back. */
export async function takeBack(
  turnChanges: TurnFiles,
  changes: readonly TurnChangeSetSummary[],
): Promise<{ readonly refusal?: RefusedHistoryChange; readonly undo: () => Promise<void> }> {
  const done: TurnChangeSetSummary[] = []
  const undo = async () => {
    for (const change of done.toReversed()) await turnChanges.restore(change, 'applied')
  }
  try {
    for (const change of changes) {
      const result = await turnChanges.restore(change, 'reverted')
      if (result.kind === 'refused') {
        await undo()
        return { refusal: { kind: 'refused', reason: REFUSALS[result.reason], files: result.files }, undo }
      }
      done.push(change)
    }
  } catch (error) {
    await undo()
    throw error
  }
  return { undo }
}
