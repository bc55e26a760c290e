/*
 * Shows a button that opens a list of what a subagent did, the last entry on top. ActivityLog gets
 * the entries from its parent and keeps none itself; ActivityEntry draws each one.
 */
import type { SubagentActivity } from '@marnu/maker-shared/channels'
import { ListChecks } from 'lucide-react'
import { Popover } from 'radix-ui'
import { currentLocale, useText } from '../../texts'
import { IconButton } from '../../ui/IconButton'
import popup from '../../ui/popup.module.css'
import styles from './taskFocus.module.css'

/** When a subagent did what, in the words of its agent: also what its own conversation leaves out. */
export function ActivityLog({ activity }: { readonly activity: readonly SubagentActivity[] }) {
  const t = useText()
  // Without entries there is no button either. The hook stands above this return because React
  // needs the same hooks at each render.
  if (!activity.length) return null
  // toReversed makes a new array, so the parent's read-only one keeps its order. The sequence as
  // key ties each entry to its row when new ones come in on top.
  return (
    <Popover.Root>
      <Popover.Trigger asChild>
        <IconButton label={t('subagents.activity.title')} icon={<ListChecks size={15} />} />
      </Popover.Trigger>
      <Popover.Portal>
        <Popover.Content
          align="end"
          sideOffset={4}
          collisionPadding={8}
          className={popup.popup}
          aria-label={t('subagents.activity.title')}
        >
          <ol className={styles.activity}>
            {activity.toReversed().map((entry) => (
              <ActivityEntry key={entry.sequence} entry={entry} />
            ))}
          </ol>
        </Popover.Content>
      </Popover.Portal>
    </Popover.Root>
  )
}

function ActivityEntry({ entry }: { readonly entry: SubagentActivity }) {
  const t = useText()
  const { kind, occurredAt, summary, lastToolName } = entry
  // Must be a valid date, as toISOString throws on any other. The row shows only the time; the
  // full date is in the title.
  const time = new Date(occurredAt)
  return (
    <li>
      <header>
        <span>{t(`subagents.activity.kinds.${kind}`)}</span>
        <time dateTime={time.toISOString()} title={time.toLocaleString(currentLocale())}>
          {time.toLocaleTimeString(currentLocale())}
        </time>
      </header>
      {summary && <p data-selectable>{summary}</p>}
      {lastToolName && <small>{t('subagents.activity.lastTool', { tool: lastToolName })}</small>}
    </li>
  )
}
