import { recentWorkActivities } from '@marnu/maker-shared/workActivities'
import {
  CircleAlert,
  FilePen,
  FileText,
  FolderOpen,
  Globe,
  ListChecks,
  type LucideIcon,
  Search,
  Sparkle,
  SquareTerminal,
  Users,
  Wrench,
} from 'lucide-react'
import { memo, type ReactNode, useMemo } from 'react'
import { Markdown } from '../../../markdown'
import { useText } from '../../../texts'
import { classNames } from '../../../ui/classNames'
import { activitiesOf, type ToolActivity, toolCallActivities } from '../model/activities'
import { formatElapsed } from '../model/durations'
import { categoryOf, describeActivity, mainCategory, summarizeWork } from '../model/phrases'
import { isThought, joinThoughts, thinkingTime } from '../model/thoughts'
import type { MessageItem, TimelineItem, WorkGroupItem } from '../model/timelineItems'
import { itemId } from '../model/timelineItems'
import { isSameList } from '../model/timelineMemo'
import { faultOf, isFailedCall, readToolCall } from '../model/toolCalls'
import { useOpenState } from '../openState'
import { useWorkingTask } from '../workingCalls'
import { AgentTask } from './AgentTask'
import { CallWork } from './CallWork'
import { FoldedReviewNotes, ReviewNote } from './ReviewNote'
import { CALL_STATUS, Disclosure, Phrases } from './WorkLine'
import styles from './work.module.css'

/** Up to here all steps of a turn stand in one list; longer work stays folded by what the agent said in between. */
const MAX_FLAT = 20

interface WorkGroupProps {
  readonly group: WorkGroupItem
  readonly isInner: boolean
}

/** The agent's work in one line, open to its steps. */
const WorkGroup = memo(function WorkGroup({ group, isInner }: WorkGroupProps) {
  const t = useText()
  // The first group within another begins with the same message.
  const [isOpen, toggle] = useOpenState(`${isInner ? 'inner' : 'group'}-${itemId(group)}`)
  const activities = useMemo(() => activitiesOf(group.children, group.isStreaming), [group])
  // What still runs is told by the line below, except at the beginning.
  const { phrases, category } = useMemo(() => {
    const done = activities.filter(({ status }) => status === 'done')
    const told = done.length ? done : activities.slice(0, 1)
    return {
      phrases: done.length ? summarizeWork(done, t) : told.map((activity) => describeActivity(activity, t)),
      category: mainCategory(told.filter(({ call }) => !faultOf(call))) ?? mainCategory(told),
    }
  }, [activities, t])
  const [only, ...others] = joinThoughts(group.children)
  // Thoughts alone, or one step, need no line above their own.
  if (only && !others.length && activities.length < 2) return <Step step={only} running={group.isStreaming} />
  // Words before a question to the user have nothing to fold them into.
  if (!category && !group.children.some(isThought)) {
    return group.children.map((child) => <WorkItem key={child.key} item={child} running={false} />)
  }
  const Icon = category ? ICONS[category] : Sparkle
  const idle = group.isStreaming ? 'chat.work.thinking' : 'chat.work.thoughtShort'
  return (
    <div>
      <Disclosure
        isOpen={isOpen}
        onToggle={toggle}
        icon={<Icon size={14} className={styles.icon} />}
        trailing={formatElapsed(group.durationMs, t)}
      >
        <Phrases phrases={phrases.length ? phrases : [{ text: t(idle) }]} />
      </Disclosure>
      {isOpen ? (
        <div className={styles.steps}>
          {joinThoughts(
            group.children.flatMap((child) =>
              child.type === 'work_group' && activities.length <= MAX_FLAT ? child.children : [child],
            ),
          ).map((step) => (
            <Step key={step[0].key} step={step} running={group.isStreaming} isInner />
          ))}
        </div>
      ) : (
        <>
          <FoldedReviewNotes activities={activities} />
          {group.isStreaming && (
            <>
              <RecentWork activities={activities} />
              <LiveThought item={group.children.at(-1)} />
            </>
          )}
        </>
      )}
    </div>
  )
})

const MAX_RECENT = 3

/** The latest steps of a run that goes on. What runs now is told by the line below the conversation. */
function RecentWork({ activities }: { readonly activities: readonly ToolActivity[] }) {
  const done = activities.filter(({ status }) => status === 'done')
  if (done.length < 2) return null
  return (
    <div className={styles.steps}>
      {recentWorkActivities(done, MAX_RECENT).map((activity) => (
        <ActivityLine key={activity.key} activity={activity} />
      ))}
    </div>
  )
}

interface StepProps extends Omit<WorkItemProps, 'item'> {
  readonly step: ReturnType<typeof joinThoughts>[number]
}

function Step({ step, ...props }: StepProps) {
  return isThought(step[0]) ? <Thinking items={step.filter(isThought)} /> : <WorkItem item={step[0]} {...props} />
}

interface WorkItemProps {
  readonly item: TimelineItem
  readonly running: boolean
  /** It stands in the steps of a group. */
  readonly isInner?: boolean
}

export function WorkItem({ item, running, isInner = false }: WorkItemProps): ReactNode {
  if (item.type === 'work_group') return <WorkGroup group={item} isInner={isInner} />
  if (item.type === 'agent_task') return <AgentTask call={item.toolCall} running={running} />
  if (item.type === 'tool_segment') {
    return item.toolCalls
      .flatMap((call) => toolCallActivities(call, running))
      .map((activity) => <ActivityLine key={activity.key} activity={activity} />)
  }
  if (isThought(item)) return <Thinking items={[item]} />
  return (
    <div className={styles.interim} data-said={item.message.clientId}>
      <Markdown text={item.message.content} />
    </div>
  )
}

const ICONS: Readonly<Record<ReturnType<typeof categoryOf>, LucideIcon>> = {
  edit: FilePen,
  command: SquareTerminal,
  read: FileText,
  search: Search,
  list: FolderOpen,
  web: Globe,
  agent: Users,
  tool: Wrench,
  plan: ListChecks,
}

const ActivityLine = memo(function ActivityLine({ activity }: { readonly activity: ToolActivity }) {
  const t = useText()
  const [isOpen, toggle] = useOpenState(`step-${activity.key}`)
  const isFailed = isFailedCall(activity.call)
  const { toolName } = readToolCall(activity.call.message)
  const task = useWorkingTask(activity.call)
  // While the agent waits for the step, its own words say that it runs.
  const isInBackground = task !== undefined && activity.status === 'done'
  const Icon = isFailed ? CircleAlert : ICONS[categoryOf(activity)]
  // A skill can have a subagent of its own.
  const hasSubagent = task?.subagentObservation ?? activity.call.message.agentMeta?.agentTaskStatus
  if (toolName === 'Skill' && hasSubagent) return <AgentTask call={activity.call} running={!activity.call.result} />
  const work = <CallWork call={activity.call} task={task} isOpen={isOpen} />
  return (
    <div>
      <Disclosure
        isOpen={isOpen}
        onToggle={toggle}
        icon={<Icon size={14} className={classNames(styles.icon, isFailed && styles.failed)} />}
        trailing={isInBackground && t(CALL_STATUS.running)}
      >
        <Phrases phrases={[describeActivity(activity, t)]} />
      </Disclosure>
      <ReviewNote call={activity.call} isOpen={isOpen} />
      {isOpen ? <div className={styles.details}>{work}</div> : work}
    </div>
  )
})

interface ThinkingProps {
  readonly items: readonly MessageItem[]
}

/** A thought, or several in a row; folded once they are complete. */
export const Thinking = memo(function Thinking({ items }: ThinkingProps) {
  const t = useText()
  const [isOpen, toggle] = useOpenState(`thought-${items[0]?.message.clientId}`)
  const last = items.at(-1)
  const duration = formatElapsed(thinkingTime(items), t)
  const title = last?.message.isStreaming
    ? t('chat.work.thinking')
    : duration
      ? t('chat.work.thought', { duration })
      : t('chat.work.thoughtShort')
  return (
    <div>
      <Disclosure isOpen={isOpen} onToggle={toggle} icon={<Sparkle size={14} className={styles.icon} />}>
        <Phrases phrases={[{ text: title }]} />
      </Disclosure>
      {isOpen ? (
        items.map(({ key, message: { content, isStreaming } }) => (
          <div key={key} className={styles.thought}>
            <Markdown text={content} isStreaming={isStreaming} />
          </div>
        ))
      ) : (
        <LiveThought item={last} />
      )}
    </div>
  )
}, isSameThinking)

/** The list is made anew with each event of the work around it. */
function isSameThinking(a: ThinkingProps, b: ThinkingProps): boolean {
  return isSameList(a.items, b.items, Object.is)
}

/** The last lines of a thought while it streams, in a place of fixed height that closes softly. */
function LiveThought({ item }: { readonly item: TimelineItem | undefined }) {
  const thought = item && isThought(item) ? item.message : undefined
  const isLive = thought?.isStreaming === true
  return (
    <div className={styles.liveThought} data-live={isLive || undefined}>
      <div>
        {isLive && <p data-long={thought.content.length > 340 || undefined}>{thought.content.slice(-600).trim()}</p>}
      </div>
    </div>
  )
}
