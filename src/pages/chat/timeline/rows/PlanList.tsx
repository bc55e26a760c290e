import type { PlanTodo } from '@marnu/maker-shared/plans'
import { Circle, CircleCheck, CircleDot } from 'lucide-react'
import { useText } from '../../../texts'
import styles from './plan.module.css'

const ICONS = { pending: Circle, in_progress: CircleDot, completed: CircleCheck } as const

/** The steps of a plan with how far each one is. */
export function PlanList({ todos }: { readonly todos: readonly PlanTodo[] }) {
  const t = useText()
  return (
    <ul className={styles.plan} data-selectable>
      {todos.map(({ content, status }, index) => {
        const Icon = ICONS[status]
        return (
          // biome-ignore lint/suspicious/noArrayIndexKey: steps have no identity but their place
          <li key={index} data-status={status}>
            <Icon size={14} aria-label={t(`chat.plan.${status}`)} />
            <span>{content}</span>
          </li>
        )
      })}
    </ul>
  )
}
