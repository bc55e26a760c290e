/*
 * Shows the sessions in groups as a virtual listbox, worked by pointer, keyboard and context menu.
 * The rows from the store pass through a calming step, are grouped and then flattened into items,
 * of which the virtualizer draws those near the view. The DOM focus stays on the list, except
 * while a title is edited; a cursor, kept as a session id, marks the row that keys and menu act
 * on. The cursor is separate from the open session and falls back to it. Opening, renaming and
 * archiving go through useSessionActions.
 */
import type { SessionRow } from '@marnu/maker-shared/sessionRecords'
import { useVirtualizer } from '@tanstack/react-virtual'
import { Archive, Folder, MessagesSquare, PencilLine, Pin } from 'lucide-react'
import { type KeyboardEvent, type MouseEvent, useCallback, useMemo, useRef, useState } from 'react'
import { hostBridge } from '../../host'
import { chatSelection } from '../../stores/chatSelection'
import { sessionActivity } from '../../stores/sessions/sessionActivity'
import { sessionList } from '../../stores/sessions/sessionList'
import { useStore } from '../../stores/useStore'
import { describeFailure, useText } from '../../texts'
import { Button } from '../../ui/Button'
import { EmptyState, type EmptyStateProps } from '../../ui/EmptyState'
import { ContextMenu } from '../../ui/Menu'
import { groupSessions, type SessionGroup } from './groupSessions'
import { SessionItem } from './SessionItem'
import styles from './SessionList.module.css'
import { useSessionActions } from './useSessionActions'
import { useSessionAge } from './useSessionAge'

/** The sessions of this computer. */
export function SessionList() {
  const t = useText()
  const { rows, isLoaded, failure } = useStore(sessionList)
  // Rows that are there win over a failure: the notice with the button to try again appears when
  // there is nothing else to show.
  if (rows.length) return <Sessions rows={rows} />
  if (failure !== undefined) {
    return (
      <Notice
        title={t('sessionList.notLoaded')}
        text={describeFailure(failure)}
        actions={
          <Button size="small" onClick={() => void sessionList.load()}>
            {t('sessionList.tryAgain')}
          </Button>
        }
      />
    )
  }
  // Until the first load is done this is false and draws nothing, so the list is not called empty
  // too early.
  return isLoaded && <Notice title={t('sessionList.empty')} text={t('sessionList.emptyText')} />
}

/** Stands below the entry for a new session, which is what it talks about. */
function Notice(props: EmptyStateProps) {
  return (
    <div className={styles.notice}>
      <EmptyState compact {...props} />
    </div>
  )
}

/**
 * One line of the flat list. For a session the key is its row id, which moveTo relies on to find
 * the index.
 */
type Item =
  | { readonly kind: 'heading'; readonly key: string; readonly group: SessionGroup }
  | { readonly kind: 'session'; readonly key: string; readonly row: SessionRow }

const isMac = hostBridge.platform === 'darwin'
/** Small keyboards of Macs have no other key to delete with. */
const archiveKey = isMac ? 'Backspace' : 'Delete'

/**
 * In pixels. No element is measured, so these estimates are the real sizes, and each line is given
 * its height from them. Two groups with two sessions and one session make 5 items: 5 × 30 plus 8
 * of padding gives a sheet of 158.
 */
const headingHeight = 30
const rowHeight = 30

function Sessions({ rows: newestFirst }: { readonly rows: readonly SessionRow[] }) {
  const t = useText()
  const [isPointed, setPointed] = useState(false)
  const rows = useCalmOrder(newestFirst, isPointed)
  const ageOf = useSessionAge()
  const phases = useStore(sessionActivity)
  // The selector reduces the selection to an id, or to null when something other than a session is
  // selected.
  const openId = useStore(chatSelection, (selection) => (selection?.kind === 'session' ? selection.sessionId : null))
  const { open, rename, archive } = useSessionActions()
  const list = useRef<HTMLDivElement>(null)
  // Null until the user moves the cursor; it then follows the open session.
  const [cursorId, setCursorId] = useState<string | null>(null)
  const [renamingId, setRenamingId] = useState<string | null>(null)

  const items = useMemo(() => toItems(groupSessions(rows)), [rows])
  // The sessions as they stand on the screen, without headings. The arrow keys and the choice of
  // the next row after archiving go by this order, not by that of the store.
  const order = useMemo(() => items.flatMap((item) => (item.kind === 'session' ? [item.row] : [])), [items])
  // Lets onArchive read the current order without depending on it. If it depended on order, each
  // change of the list would give a new callback and every memoized SessionItem would render
  // again.
  const latestOrder = useRef(order)
  latestOrder.current = order
  // If the session with the cursor has gone from the list, the first row takes over. With no rows
  // it is undefined, and keys and menu do nothing.
  const cursor = order.find(({ id }) => id === (cursorId ?? openId)) ?? order[0]

  const virtualizer = useVirtualizer({
    count: items.length,
    getScrollElement: () => list.current,
    estimateSize: (index) => (items[index]?.kind === 'heading' ? headingHeight : rowHeight),
    // Stable keys let React keep the element of a session when its index changes, for instance a
    // title field in use.
    getItemKey: (index) => items[index]?.key ?? index,
    overscan: 12,
    paddingEnd: 8,
  })
  const shown = virtualizer.getVirtualItems()

  const moveTo = (row: SessionRow | undefined) => {
    // Past either end there is no row, so the cursor stays where it is instead of wrapping around.
    if (!row) return
    setCursorId(row.id)
    // Needed because the target may not be drawn yet. The index counts headings too, so it is
    // looked up in items and not in order.
    virtualizer.scrollToIndex(items.findIndex(({ key }) => key === row.id))
  }

  const onArchive = useCallback(
    (row: SessionRow) => {
      const ids = latestOrder.current.map(({ id }) => id)
      // The neighbour below takes the cursor, or the one above for the last row. With a, b, c:
      // archiving b gives c, archiving c finds nothing at index 3 and gives b. A sole session
      // leaves null.
      const next = ids[ids.indexOf(row.id) + 1] ?? ids.at(-2) ?? null
      // Archiving another row by its button leaves the cursor alone.
      setCursorId((current) => (current === row.id ? next : current))
      void archive(row, ids)
    },
    [archive],
  )

  const onRenamed = useCallback(
    (row: SessionRow, title: string | null) => {
      setRenamingId(null)
      // The title field is about to vanish; without this the keyboard would lose its place in the
      // list.
      list.current?.focus()
      if (title !== null) void rename(row, title)
    },
    [rename],
  )

  const onKeyDown = (event: KeyboardEvent) => {
    // Combinations with these modifiers are left to the shortcuts of the app and the system.
    if (!cursor || event.ctrlKey || event.metaKey || event.altKey) return
    const place = order.indexOf(cursor)
    const act = {
      ArrowDown: () => moveTo(order[place + 1]),
      ArrowUp: () => moveTo(order[place - 1]),
      Home: () => moveTo(order[0]),
      End: () => moveTo(order.at(-1)),
      Enter: () => open(cursor.id),
      F2: () => setRenamingId(cursor.id),
      [archiveKey]: () => onArchive(cursor),
    }[event.key]
    // Keys without an entry keep their default behaviour. For the others it is stopped, or the
    // arrows, Home and End would scroll the list as well.
    if (!act) return
    event.preventDefault()
    act()
  }

  /** The menu is about the row below the pointer; from the keyboard, about the one with the cursor. */
  const onContextMenu = (event: MouseEvent<HTMLElement>) => {
    // Rows carry their id in data-session. On a heading or on the list itself nothing is found,
    // and the cursor stays.
    const id = (event.target as HTMLElement).closest<HTMLElement>('[data-session]')?.dataset.session
    if (id) setCursorId(id)
  }

  // Built for the row with the cursor. A right click sets the cursor first, so the entries then
  // refer to the clicked row.
  const menu = cursor
    ? [
        {
          label: t('sessionList.rename'),
          icon: <PencilLine size={14} />,
          shortcut: 'F2',
          // The menu gives the focus back when it has closed.
          onSelect: () => setTimeout(() => setRenamingId(cursor.id)),
        },
        {
          label: t('sessionList.archive'),
          icon: <Archive size={14} />,
          shortcut: isMac ? '⌫' : 'Del',
          onSelect: () => onArchive(cursor),
        },
      ]
    : []

  return (
    <ContextMenu entries={menu}>
      <div
        ref={list}
        role="listbox"
        tabIndex={0}
        aria-labelledby="sidebar-sessions"
        aria-activedescendant={cursor && `session-${cursor.id}`}
        className={styles.list}
        onPointerEnter={() => setPointed(true)}
        onPointerLeave={() => setPointed(false)}
        onKeyDown={onKeyDown}
        onContextMenu={onContextMenu}
      >
        <div role="presentation" className={styles.sheet} style={{ height: virtualizer.getTotalSize() }}>
          {shown.map(({ index, key, start, size }) => {
            const item = items[index]
            if (!item) return null
            // Each line is placed by its offset within the sheet, whose height is that of the
            // whole list, so the scrollbar fits although few lines exist.
            const place = { transform: `translateY(${start}px)`, height: size }
            if (item.kind === 'heading') {
              return (
                <div key={key} role="presentation" className={styles.heading} style={place}>
                  <GroupHeading group={item.group} />
                </div>
              )
            }
            const { row } = item
            return (
              // biome-ignore lint/a11y/useKeyWithClickEvents: the list has the focus and handles the keys.
              // biome-ignore lint/a11y/useFocusableInteractive: the list has the focus.
              <div
                key={key}
                id={`session-${row.id}`}
                role="option"
                aria-selected={row.id === openId}
                data-session={row.id}
                data-cursor={row === cursor || undefined}
                data-renaming={row.id === renamingId || undefined}
                className={styles.row}
                style={place}
                onClick={() => {
                  setCursorId(row.id)
                  open(row.id)
                }}
                onDoubleClick={() => setRenamingId(row.id)}
              >
                <SessionItem
                  row={row}
                  phase={phases[row.id]}
                  age={ageOf(row.updatedAt)}
                  isRenaming={row.id === renamingId}
                  onArchive={onArchive}
                  onRenamed={onRenamed}
                />
              </div>
            )
          })}
        </div>
      </div>
    </ContextMenu>
  )
}

/** While the pointer is in the list, nothing moves away from under it. */
function useCalmOrder(rows: readonly SessionRow[], isPointed: boolean): readonly SessionRow[] {
  // The order last returned, which the next change is compared with.
  const shown = useRef(rows)
  return useMemo(() => {
    const places = new Map(shown.current.map(({ id }, index) => [id, index]))
    const placeOf = ({ id }: SessionRow) => places.get(id) ?? -1
    // Sorts the new rows by their former places. Shown a, b, c and now given c, a, b, it keeps a,
    // b, c; a new d has place -1 and comes first. Sessions that have gone are not in rows and drop
    // out. The sort is stable, so several new ones keep their order among themselves. Once the
    // pointer leaves, the order of the store applies again.
    shown.current = isPointed ? rows.toSorted((a, b) => placeOf(a) - placeOf(b)) : rows
    return shown.current
  }, [rows, isPointed])
}

/**
 * A project shows its folder name, with the full path as a tooltip. Any kind other than project
 * and pinned is drawn as dialogues.
 */
function GroupHeading({ group }: { readonly group: SessionGroup }) {
  const t = useText()
  if (group.kind === 'project') {
    return (
      <span className={styles.group} title={group.directory}>
        <Folder size={13} />
        <span>{group.name}</span>
      </span>
    )
  }
  const isPinned = group.kind === 'pinned'
  return (
    <span className={styles.group}>
      {isPinned ? <Pin size={13} /> : <MessagesSquare size={13} />}
      <span>{t(isPinned ? 'sessionList.pinned' : 'sessionList.dialogues')}</span>
    </span>
  )
}

/**
 * Puts each heading directly before its sessions and keeps the order of the groups, so an index in
 * the result is a position on the screen.
 */
function toItems(groups: readonly SessionGroup[]): readonly Item[] {
  return groups.flatMap((group): Item[] => [
    { kind: 'heading', key: group.key, group },
    ...group.sessions.map((row): Item => ({ kind: 'session', key: row.id, row })),
  ])
}
