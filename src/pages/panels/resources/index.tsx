/*
 * Draws a table of what each process uses, with the agents apart from the app's own processes, and
 * lets the user end an agent. Samples come from the usage store, which is watched for as long as
 * the component is mounted. Each sample is named, sorted once and then split in two, so both
 * sections follow the same order. The chosen sort lives in component state and starts again at
 * memory, highest first, after a remount. Ending an agent goes from the row's button through a
 * confirmation to the host, with a stop of its session's turn in between when one is running.
 */
import { isAgentKind } from '@marnu/maker-shared/agentKinds'
import type { ProcessUsage } from '@marnu/maker-shared/channels'
import { AppWindow, ArrowDown, ArrowUp, CircleStop } from 'lucide-react'
import { useEffect, useState } from 'react'
import { AGENT_NAMES } from '../../common/agentNames'
import { tellFailure } from '../../common/tellFailure'
import { isMainWindow } from '../../frame'
import { hostBridge } from '../../host'
import { sizeLabel } from '../../sizeLabels'
import { sessionStore } from '../../stores/sessions'
import { sessionActivity } from '../../stores/sessions/sessionActivity'
import { sessionList } from '../../stores/sessions/sessionList'
import { currentLocale, type Translate, useText } from '../../texts'
import { confirm } from '../../ui/confirm'
import { IconButton } from '../../ui/IconButton'
import { Spinner } from '../../ui/Spinner'
import { useStore } from '../../ui/useStore'
import { openUsageWindow } from '../sidebar'
import styles from './ResourceUsage.module.css'
import { type NamedUsage, nextSort, sortUsage, type UsageColumn, type UsageSort } from './usageOrder'
import { usage } from './usageStore'

/**
 * The longest that ending an agent waits for its turn to stop, in milliseconds.
 */
const STOP_MS = 3000
const COLUMNS: readonly UsageColumn[] = ['name', 'cpu', 'memory', 'pid']

/** What the app and each agent use of this computer. */
export default function ResourceUsageBody() {
  const t = useText()
  const [sort, setSort] = useState<UsageSort>({ column: 'memory', direction: 'desc' })
  const sample = useStore(usage)
  // The watch function is the effect itself: it counts this viewer in and returns the cleanup that
  // counts it out. The empty dependency list makes that once per mount, not once per sample.
  useEffect(usage.watch, [])
  // Only a missing sample shows the spinner. An empty list would still draw the table, with the
  // line that there are no agents.
  if (!sample) {
    return (
      <div className={styles.loading}>
        <Spinner size={16} />
      </div>
    )
  }
  // Names are added before sorting because the name column sorts by the text on screen, which
  // depends on the language.
  const rows = sortUsage(
    sample.map((row) => ({ ...row, name: nameOf(row, t) })),
    sort,
  )
  const agents = rows.filter(isAgent)
  return (
    <div className={styles.panel}>
      <table className={styles.table} aria-label={t('rightSidebar.resourceUsage.label')}>
        <thead>
          <tr>
            {COLUMNS.map((column) => (
              <ColumnHeader key={column} column={column} sort={sort} onSort={() => setSort(nextSort(sort, column))} />
            ))}
            <td>
              {isMainWindow && (
                <IconButton
                  label={t('rightSidebar.resourceUsage.openWindow')}
                  icon={<AppWindow size={14} />}
                  onClick={openUsageWindow}
                />
              )}
            </td>
          </tr>
        </thead>
        <tbody>
          <SectionHeading title={t('rightSidebar.resourceUsage.sections.agents')} />
          {agents.map((row) => (
            <UsageRow key={row.pid} row={row} />
          ))}
          {!agents.length && (
            <tr>
              <td colSpan={3} className={styles.none}>
                {t('rightSidebar.resourceUsage.noAgents')}
              </td>
            </tr>
          )}
        </tbody>
        <tbody>
          <SectionHeading title={t('rightSidebar.resourceUsage.sections.app')} />
          {rows
            .filter((row) => !isAgent(row))
            .map((row) => (
              <UsageRow key={row.pid} row={row} />
            ))}
        </tbody>
      </table>
    </div>
  )
}

interface ColumnHeaderProps {
  readonly column: UsageColumn
  readonly sort: UsageSort
  readonly onSort: () => void
}

function ColumnHeader({ column, sort, onSort }: ColumnHeaderProps) {
  const t = useText()
  const name = t(`rightSidebar.resourceUsage.columns.${column}`)
  // Undefined for a column that isn't sorted by, which then reports "none" to assistive technology
  // and shows no arrow.
  const direction = sort.column === column ? sort.direction : undefined
  return (
    <th
      scope="col"
      data-column={column}
      aria-sort={direction ? (direction === 'asc' ? 'ascending' : 'descending') : 'none'}
    >
      <button type="button" aria-label={t('rightSidebar.resourceUsage.sortBy', { column: name })} onClick={onSort}>
        <span>{name}</span>
        {direction && (direction === 'asc' ? <ArrowUp size={12} /> : <ArrowDown size={12} />)}
      </button>
    </th>
  )
}

function SectionHeading({ title }: { readonly title: string }) {
  return (
    <tr>
      <th scope="rowgroup" colSpan={3} className={styles.section}>
        {title}
      </th>
    </tr>
  )
}

function UsageRow({ row }: { readonly row: NamedUsage }) {
  const t = useText()
  const { name, sessionId, processCount, cpuPercent, memoryBytes, pid } = row
  // Undefined when the process belongs to no session or the session isn't in the list; the row
  // then goes without a title.
  const session = useStore(sessionList, ({ rows }) => rows.find(({ id }) => id === sessionId))
  // A session without a title still gets a text, while a missing session or a single process gives
  // a falsy entry that the filter drops. With both missing, the list is empty and the details
  // aren't drawn.
  const details = [
    session && (session.title || t('sessionList.untitled')),
    processCount > 1 && t('rightSidebar.resourceUsage.processCount', { count: processCount }),
  ].filter(Boolean)
  return (
    <tr>
      <th scope="row">
        <span className={styles.name}>{name}</span>
        {details.length > 0 && (
          <span className={styles.details} dir="auto">
            {details.join(' · ')}
          </span>
        )}
      </th>
      <td>{cpuPercent === null ? '–' : percent(cpuPercent)}</td>
      <td>{sizeLabel(memoryBytes)}</td>
      <td data-column="pid">{pid}</td>
      <td>
        {isAgent(row) && (
          <IconButton
            label={t('rightSidebar.resourceUsage.end', { name })}
            icon={<CircleStop size={14} />}
            onClick={() => void endAgent(row, t)}
          />
        )}
      </td>
    </tr>
  )
}

/** Whoever ends an agent doesn't want it to go on by itself: its turn is stopped first, if it still listens. */
async function endAgent({ name, pid, sessionId }: NamedUsage, t: Translate): Promise<void> {
  const isSure = await confirm({
    title: t('rightSidebar.resourceUsage.endTitle', { name }),
    description: t('rightSidebar.resourceUsage.endText'),
    confirmText: t('rightSidebar.resourceUsage.endConfirm'),
    destructive: true,
  })
  // Nothing has been stopped or ended up to here, so a refusal leaves the agent as it was.
  if (!isSure) return
  await tellFailure(async () => {
    // Asked only after the confirmation, because the turn may have ended while the dialog was
    // open.
    if (sessionId && sessionActivity.isAtWork(sessionId)) {
      // Goes on with whichever comes first, the stop or the timer, so a stop that never answers
      // delays the end by three seconds and doesn't prevent it.
      await Promise.race([sessionStore.stop(sessionId), new Promise((resolve) => setTimeout(resolve, STOP_MS))])
    }
    await hostBridge.processMonitor.terminateAgent(pid)
  })
}

/**
 * Decides the section of a row and whether it has an end button. The same prefix is cut off again
 * when the agent is named.
 */
const isAgent = ({ kind }: ProcessUsage) => kind.startsWith('agent-')

/**
 * The order matters: whatever is neither a service nor one of the three app kinds is taken for an
 * agent and loses its first six characters, so "agent-abc" becomes "abc". An agent without a known
 * display name shows that remainder. A service without a label is named as "tools".
 */
function nameOf({ kind, label }: ProcessUsage, t: Translate): string {
  if (kind === 'utility') return t(`rightSidebar.resourceUsage.services.${label ?? 'tools'}`)
  if (kind === 'main' || kind === 'renderer' || kind === 'gpu') return t(`rightSidebar.resourceUsage.kinds.${kind}`)
  const agent = kind.slice('agent-'.length)
  return isAgentKind(agent) ? AGENT_NAMES[agent] : agent
}

/** Of one core: who uses two of them uses 200 %. */
const percent = (share: number) =>
  new Intl.NumberFormat(currentLocale(), { style: 'percent', maximumFractionDigits: share < 10 ? 1 : 0 }).format(
    share / 100,
  )
