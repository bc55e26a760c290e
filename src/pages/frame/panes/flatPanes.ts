import { isRecord } from '@marnu/maker-shared/records'
import { MOST_PANES, type PaneTree, readPaneTree } from './paneTree'

/** Older layouts are one list of panes with weights, all in a row or all in a column. */
export function migrateFlatPaneLayout(stored: unknown): PaneTree | null {
  if (!isRecord(stored) || !Array.isArray(stored.panes)) return null
  const sessions = new Set<string>()
  const panes = stored.panes
    .filter(isRecord)
    .filter(({ sessionId }) => {
      const id = typeof sessionId === 'string' ? sessionId.trim() : ''
      if (!id || sessions.has(id)) return false
      sessions.add(id)
      return true
    })
    .slice(0, MOST_PANES)
    .map(({ key, sessionId, fraction }) => ({
      pane: { type: 'pane', key, sessionId },
      weight: typeof fraction === 'number' && fraction > 0 && Number.isFinite(fraction) ? fraction : 1,
    }))
  return panes.length < 2 ? null : readPaneTree(toNestedSplits(panes, stored.direction))
}

/** Each split has its first pane on one side and all that follow on the other. */
function toNestedSplits(
  [head, ...rest]: readonly { readonly pane: object; readonly weight: number }[],
  direction: unknown,
): unknown {
  if (!head || !rest.length) return head?.pane
  const sum = rest.reduce((total, { weight }) => total + weight, head.weight)
  return {
    type: 'split',
    direction,
    fraction: head.weight / sum,
    first: head.pane,
    second: toNestedSplits(rest, direction),
  }
}
