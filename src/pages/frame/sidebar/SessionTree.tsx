import { managedWorktreePlace } from '@marnu/maker-shared/managedWorktrees'
import type { SessionRow } from '@marnu/maker-shared/sessionRecords'
import {
  AppWindow,
  Archive,
  ChevronRight,
  Columns2,
  Folder,
  FolderInput,
  MessagesSquare,
  PencilLine,
  Pin,
  PinOff,
  Sparkles,
} from 'lucide-react'
import { type RefObject, useMemo, useRef, useState } from 'react'
import { CursorList, type CursorListHandle } from '../../common/list/CursorList'
import { ROW_HEIGHT } from '../../common/list/useRowsInSight'
import { usesMouse } from '../../common/mouseUse'
import { pullRequestEntries } from '../../common/pullRequests'
import { type SessionPhase, sessionActivity } from '../../stores/sessions/sessionActivity'
import { useText } from '../../texts'
import type { MenuEntry } from '../../ui/Menu'
import { useStore } from '../../ui/useStore'
import { useOpenBeside } from '../panes/useOpenBeside'
import { foldedGroups, foldGroup } from './foldedGroups'
import { groupSessions, type SessionGroup } from './groupSessions'
import { deleteKey, deleteKeyLabel } from './keys'
import { PhaseMark } from './PhaseMark'
import { renewTitle } from './renewTitle'
import { type RowAction, SessionItem, TitleField } from './SessionItem'
import styles from './SessionList.module.css'
import { type TreeItem, toTreeItems } from './sessionTree'
import { openInNewWindow } from './sessionWindow'
import { useOpenSessionId } from './useOpenSessionId'
import { handOverSession, useSessionActions } from './useSessionActions'
import { HOUR, useSessionAge } from './useSessionAge'
import { usualAgent } from './usualAgent'

/** With some air above, which sets the folders apart. */
const GROUP_LINE = 38

interface SessionTreeProps {
  readonly list: RefObject<CursorListHandle | null>
  readonly rows: readonly SessionRow[]
}

/** The sessions by folder. */
export function SessionTree({ list, rows: newestFirst }: SessionTreeProps) {
  const t = useText()
  const [isPointed, setPointed] = useState(false)
  const rows = useCalmOrder(newestFirst, isPointed)
  const phases = useStore(sessionActivity)
  const openId = useOpenSessionId()
  const folded = useStore(foldedGroups())
  const [wholeGroups, setWholeGroups] = useState<readonly string[]>([])
  const [renamingId, setRenamingId] = useState<string | null>(null)
  const ageOf = useSessionAge(HOUR)
  const commonAgent = useMemo(() => usualAgent(newestFirst), [newestFirst])
  const actions = useSessionActions()
  const openBeside = useOpenBeside()

  const groups = useMemo(() => groupSessions(rows), [rows])
  const items = useMemo(
    () => toTreeItems(groups, { foldedGroups: folded, wholeGroups, openId, phases, nowMs: Date.now() }),
    [groups, folded, wholeGroups, openId, phases],
  )

  const archive = (row: SessionRow) =>
    actions.archive(
      row,
      items.flatMap((item) => (item.kind === 'session' ? [item.key] : [])),
    )
  const latestArchive = useRef(archive)
  latestArchive.current = archive
  const rowActions = useMemo(
    (): readonly RowAction[] => [
      { label: t('sessionList.archive'), icon: <Archive size={14} />, run: (row) => void latestArchive.current(row) },
    ],
    [t],
  )
  const pin = (row: SessionRow) => actions.pin(row, !row.pinnedAt)
  const showWhole = ({ key }: SessionGroup) =>
    setWholeGroups((whole) => (whole.includes(key) ? whole.filter((other) => other !== key) : [...whole, key]))

  const open = (item: TreeItem) => {
    if (item.kind === 'group') foldGroup(item.key, !item.isFolded)
    else if (item.kind === 'more') showWhole(item.group)
    else actions.open(item.key)
  }

  const menu = (item: TreeItem): readonly MenuEntry[] => {
    if (item.kind === 'group') {
      return [{ label: t(item.isFolded ? 'sessionList.unfold' : 'sessionList.fold'), onSelect: () => open(item) }]
    }
    if (item.kind === 'more') return [{ label: moreLabel(item), onSelect: () => open(item) }]
    const { row } = item
    return [
      {
        label: t('sessionList.rename'),
        icon: <PencilLine size={14} />,
        shortcut: 'F2',
        onSelect: () => setRenamingId(row.id),
      },
      {
        label: t('sessionList.renewTitle.menu'),
        icon: <Sparkles size={14} />,
        disabled: !row.messageCount,
        onSelect: () => void renewTitle(row.id),
      },
      {
        label: t(row.pinnedAt ? 'sessionList.unpin' : 'sessionList.pin'),
        icon: row.pinnedAt ? <PinOff size={14} /> : <Pin size={14} />,
        shortcut: 'P',
        onSelect: () => pin(row),
      },
      {
        label: t('sessionList.openBeside'),
        icon: <Columns2 size={14} />,
        shortcut: 'B',
        disabled: row.id === openId,
        onSelect: () => openBeside(row.id),
      },
      {
        label: t('sessionList.openInNewWindow'),
        icon: <AppWindow size={14} />,
        onSelect: () => openInNewWindow(row.id),
      },
      ...(managedWorktreePlace(row.workingDir)
        ? [
            {
              label: t('sessionList.handOver.menu'),
              icon: <FolderInput size={14} />,
              onSelect: () => void handOverSession(row),
            },
          ]
        : []),
      ...pullRequestEntries(row.id, t),
      {
        label: t('sessionList.archive'),
        icon: <Archive size={14} />,
        shortcut: deleteKeyLabel,
        onSelect: () => void archive(row),
      },
    ]
  }

  const moreLabel = ({ hiddenCount }: TreeItem & { kind: 'more' }) =>
    hiddenCount ? t('sessionList.showMore', { count: hiddenCount }) : t('sessionList.showFewer')

  return (
    <CursorList
      ref={list}
      role="tree"
      label={t('sidebar.sessions')}
      items={items}
      startKey={openId}
      heightOf={(item) => (item.kind === 'group' ? GROUP_LINE : ROW_HEIGHT)}
      onOpen={open}
      onDoubleClick={(item) => item.kind === 'session' && setRenamingId(item.key)}
      onPointerInside={setPointed}
      menu={menu}
      keys={(item, moveTo) =>
        !usesMouse() && {
          ArrowLeft: () => (isUnfolded(item) ? open(item) : moveTo(item.group.key)),
          ArrowRight: () => {
            if (item.kind !== 'group') return
            if (item.isFolded) open(item)
            else moveTo(items[items.indexOf(item) + 1]?.key)
          },
          ...(item.kind === 'session' && {
            F2: () => setRenamingId(item.key),
            b: () => openBeside(item.key),
            p: () => {
              // The session goes to another place, the cursor stays.
              const place = items.indexOf(item)
              moveTo((items[place + 1] ?? items[place - 1])?.key)
              pin(item.row)
            },
            [deleteKey]: () => void archive(item.row),
          }),
        }
      }
      rowProps={(item) => ({
        role: 'treeitem',
        'aria-level': item.kind === 'group' ? 1 : 2,
        'aria-selected': item.key === openId,
        'data-kind': item.kind,
        ...(item.kind === 'group' && {
          'aria-expanded': !item.isFolded,
          'data-holds-open': (item.isFolded && item.group.sessions.some(({ id }) => id === openId)) || undefined,
        }),
      })}
    >
      {(item) => {
        if (item.kind === 'group')
          return <GroupHeading {...item} phase={item.isFolded && phaseOf(item.group, phases)} />
        if (item.kind === 'more') return moreLabel(item)
        const { row } = item
        if (row.id === renamingId) {
          return (
            <TitleField
              title={row.title ?? ''}
              onDone={(title) => {
                setRenamingId(null)
                list.current?.focus()
                if (title !== null) void actions.rename(row, title)
              }}
            />
          )
        }
        return (
          <SessionItem
            row={row}
            phase={phases[row.id]}
            age={ageOf(row.updatedAt)}
            isAgentShown={row.agentKind !== commonAgent}
            actions={rowActions}
          />
        )
      }}
    </CursorList>
  )
}

const isUnfolded = (item: TreeItem) => item.kind === 'group' && !item.isFolded

/** While the pointer is in the list, nothing moves away from under it. */
function useCalmOrder(rows: readonly SessionRow[], isPointed: boolean): readonly SessionRow[] {
  const shown = useRef(rows)
  return useMemo(() => {
    const places = new Map(shown.current.map(({ id }, index) => [id, index]))
    const placeOf = ({ id }: SessionRow) => places.get(id) ?? -1
    shown.current = isPointed ? rows.toSorted((a, b) => placeOf(a) - placeOf(b)) : rows
    return shown.current
  }, [rows, isPointed])
}

const byUrgency: readonly SessionPhase[] = ['needs-interaction', 'error', 'running', 'completed', 'background']

/** What most wants to be seen in a folded group. */
function phaseOf({ sessions }: SessionGroup, phases: Readonly<Record<string, SessionPhase>>): SessionPhase | undefined {
  return byUrgency.find((phase) => sessions.some(({ id }) => phases[id] === phase))
}

interface GroupHeadingProps {
  readonly group: SessionGroup
  readonly phase: SessionPhase | false | undefined
}

function GroupHeading({ group, phase }: GroupHeadingProps) {
  const t = useText()
  const { kind, directory, name } = group
  return (
    <>
      <span className={styles.group} title={directory || undefined}>
        {kind === 'project' ? (
          <Folder size={13} />
        ) : kind === 'pinned' ? (
          <Pin size={13} />
        ) : (
          <MessagesSquare size={13} />
        )}
        <span>{name || t(kind === 'pinned' ? 'sessionList.pinned' : 'sessionList.dialogues')}</span>
        <ChevronRight size={12} className={styles.chevron} />
      </span>
      {phase && <PhaseMark phase={phase} />}
    </>
  )
}
