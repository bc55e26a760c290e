import { managedWorktreePlace } from '@marnu/maker-shared/managedWorktrees'
import type { SessionRow } from '@marnu/maker-shared/sessionRecords'
import type { TaskTag } from '@marnu/maker-shared/taskTags'
import { GitBranch } from 'lucide-react'
import { memo, type ReactNode, useState } from 'react'
import { PullRequestMark } from '../../common/pullRequests'
import type { SessionPhase } from '../../stores/sessions/sessionActivity'
import { useText } from '../../texts'
import { Tooltip } from '../../ui/Tooltip'
import { AgentStatusIcon } from './AgentStatusIcon'
import { PhaseMark } from './PhaseMark'
import { SessionDetails } from './SessionDetails'
import styles from './SessionList.module.css'
import { SessionUse, showsUse } from './SessionUse'
import { sessionDragHandle } from './sessionWindow'
import type { RowField } from './sidebarView'
import { TagDots } from './TagDots'

/** A button that takes the place of the age below the pointer. From the keyboard the list itself has a key for it. */
export interface RowAction {
  readonly label: string
  readonly icon: ReactNode
  readonly run: (row: SessionRow) => void
}

interface SessionItemProps {
  readonly row: SessionRow
  readonly phase?: SessionPhase | undefined
  readonly age: string
  /** Only worth its room where the others have another one. */
  readonly isAgentShown: boolean
  /** Where the list doesn't say it already. */
  readonly folder?: string | undefined
  /** Another one on which it lives. */
  readonly computer?: string | undefined
  readonly tags?: readonly TaskTag[] | undefined
  /** What the user wants to see in each row. */
  readonly fields?: readonly RowField[]
  readonly actions: readonly RowAction[]
}

/** A session on one line. */
export const SessionItem = memo(function SessionItem(props: SessionItemProps) {
  const { row, phase, age, isAgentShown, folder, computer, tags = [], fields = [], actions } = props
  const t = useText()
  // Rows pass by quickly; few of them ever meet the pointer.
  const [wasPointed, setPointed] = useState(false)
  return (
    <Tooltip text={<SessionDetails row={row} />} side="right">
      {/* What can be dragged is a group to a browser, and a group hides the row's name from screen readers. */}
      <span
        role="presentation"
        className={styles.session}
        onPointerEnter={() => setPointed(true)}
        {...sessionDragHandle(row)}
      >
        {isAgentShown && <AgentStatusIcon agentKind={row.agentKind} />}
        {managedWorktreePlace(row.workingDir) && <GitBranch size={12} className={styles.branch} />}
        <span className={styles.title} dir="auto">
          {row.title || t('sessionList.untitled')}
        </span>
        {(folder || computer) && <span className={styles.folder}>{folder ?? computer}</span>}
        {showsUse(fields) && <SessionUse sessionId={row.id} fields={fields} />}
        <TagDots tags={tags} />
        <PullRequestMark sessionId={row.id} />
        <span className={styles.trailing}>
          {phase ? <PhaseMark phase={phase} /> : <time dateTime={row.updatedAt}>{age}</time>}
        </span>
        {wasPointed && (
          <span className={styles.actions}>
            {actions.map((action) => (
              <ActionButton key={action.label} action={action} row={row} />
            ))}
          </span>
        )}
      </span>
    </Tooltip>
  )
})

function ActionButton({ action, row }: { readonly action: RowAction; readonly row: SessionRow }) {
  return (
    <Tooltip text={action.label}>
      <button
        type="button"
        tabIndex={-1}
        aria-hidden
        className={styles.action}
        onMouseDown={(event) => event.preventDefault()} // it goes with its row, and the focus would go with it
        onClick={(event) => {
          event.stopPropagation()
          // After the first click the next row stands here.
          if (event.detail < 2) action.run(row)
        }}
        onDoubleClick={(event) => event.stopPropagation()}
      >
        {action.icon}
      </button>
    </Tooltip>
  )
}
