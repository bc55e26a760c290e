/*
 * Draws the progress of a workflow in two ways: as lists of subagents by phase, and as a short
 * strip of squares. Both send the entries and the status through buildWorkflowTree and name the
 * states with the same hook, so they agree on the order and the state of each subagent. The result
 * is memoized and built anew only when the entries or the status change.
 */
import type { AgentTaskStatus } from '@marnu/maker-shared/subagents'
import type { WorkflowProgressEntry } from '@marnu/maker-shared/workflowProgress'
import { useMemo } from 'react'
import { useText } from '../../texts'
import { formatElapsed } from '../timeline/model/durations'
import { InlineText } from './InlineText'
import styles from './workflow.module.css'
import { type AgentCell, buildWorkflowTree } from './workflowPhases'

interface WorkflowProps {
  readonly entries: readonly WorkflowProgressEntry[]
  readonly status: AgentTaskStatus
}

/** The phases of a workflow with the subagents in each. */
export function WorkflowTree({ entries, status }: WorkflowProps) {
  const t = useText()
  const stateText = useStateText()
  const groups = useMemo(() => buildWorkflowTree(entries, status), [entries, status])
  // The builder drops empty and repeated titles, so a title can serve as the key, and the empty
  // key is left for the group without one.
  return groups.map(({ title, cells }) => (
    <section key={title ?? ''} className={styles.phase}>
      <h3>{title ?? t('subagents.workflow.rest')}</h3>
      <ul>
        {cells.map((cell) => (
          <li key={cell.key}>
            <Square cell={cell} />
            <span className={styles.label}>{cell.label}</span>
            <span className={styles.state}>{stateText(cell.state)}</span>
            {formatElapsed(cell.durationMs, t) && (
              <span className={styles.state}>{formatElapsed(cell.durationMs, t)}</span>
            )}
            {cell.note && (
              <span className={styles.note}>
                <InlineText text={cell.note} />
              </span>
            )}
          </li>
        ))}
      </ul>
    </section>
  ))
}

const MAX_SQUARES = 24

/** The state of all subagents of a workflow at a glance. */
export function WorkflowAgentStrip({ entries, status }: WorkflowProps) {
  // Flattened in the order of the phases, those without a phase last, so the limit cuts off the
  // end of that order.
  const cells = useMemo(() => buildWorkflowTree(entries, status).flatMap((group) => group.cells), [entries, status])
  const stateText = useStateText()
  if (!cells.length) return null
  // With 30 cells, 24 squares are followed by +6. With 24 or fewer this is not above zero and no
  // number appears.
  const left = cells.length - MAX_SQUARES
  return (
    <span className={styles.strip} data-workflow-agent-strip="true" aria-hidden>
      {cells.slice(0, MAX_SQUARES).map((cell) => (
        <Square key={cell.key} cell={cell} title={[cell.label, stateText(cell.state)].filter(Boolean).join(' · ')} />
      ))}
      {left > 0 && `+${left}`}
    </span>
  )
}

const Square = ({ cell, title }: { readonly cell: AgentCell; readonly title?: string }) => (
  <i className={styles.square} data-state={cell.state} title={title} />
)

const STATES = { queued: 'queued', start: 'start', progress: 'progress', done: 'done', error: 'error' } as const

/** What a state is called; one that is new stands as the agent says it. */
function useStateText(): (state: string) => string {
  const t = useText()
  // The check comes before the cast: 'done' has an entry and is translated, while 'skipped' has
  // none and is shown as it came.
  return (state) => (state in STATES ? t(`subagents.workflow.state.${STATES[state as keyof typeof STATES]}`) : state)
}
