/*
 * Shows a plan as one foldable line with the count of completed steps and the step at hand, and
 * lists all steps when open. The open state is held under the key 'plan'.
 */
import type { PlanTodo } from '@marnu/maker-shared/plans'
import { ListChecks } from 'lucide-react'
import { memo } from 'react'
import { useText } from '../../../texts'
import { useOpenState } from '../openState'
import { PlanList } from './PlanList'
import { Disclosure } from './WorkLine'
import styles from './work.module.css'

/** How far the agent is with its plan, open to all of its steps. */
export const CurrentPlan = memo(function CurrentPlan({ todos }: { readonly todos: readonly PlanTodo[] }) {
  const t = useText()
  const [isOpen, toggle] = useOpenState('plan')
  const done = todos.filter(({ status }) => status === 'completed').length
  // With steps completed, in_progress and pending, done is 1 of 3 and the second is shown. Before
  // any has begun it is the first pending one, and with all completed the line has no text.
  const current =
    todos.find(({ status }) => status === 'in_progress') ?? todos.find(({ status }) => status === 'pending')
  return (
    <div>
      <Disclosure
        isOpen={isOpen}
        onToggle={toggle}
        icon={<ListChecks size={14} className={styles.icon} />}
        trailing={t('chat.plan.progress', { done, count: todos.length })}
      >
        {current?.activeForm ?? current?.content}
      </Disclosure>
      {isOpen && (
        <div className={styles.details}>
          <PlanList todos={todos} />
        </div>
      )}
    </div>
  )
})
