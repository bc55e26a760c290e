/*
 * Lists the archived sessions below a button that leads back, or a notice when loading failed or
 * nothing is there. The outer component starts the store and picks what to show; Rows holds the
 * choice of several sessions and the actions. A row's menu and keys act on that row alone, unless
 * it belongs to a choice of two or more, which they then treat as a whole.
 */
import { ArchiveRestore, ArrowLeft, Trash2 } from 'lucide-react'
import { useEffect, useMemo, useRef } from 'react'
import { useNavigate } from 'react-router'
import { CursorList } from '../../common/list/CursorList'
import { usesMouse } from '../../common/mouseUse'
import { NEW_SESSION_PATH, sessionPath } from '../../common/places'
import { keyLabel, SESSION_KEYS } from '../../common/viewKeys'
import { chatSelection } from '../../stores/chatSelection'
import { archivedSessions } from '../../stores/sessions/sessionList'
import { useText } from '../../texts'
import type { MenuEntry } from '../../ui/Menu'
import { useStore } from '../../ui/useStore'
import { ChosenSessions } from './ChosenSessions'
import { ListNotice, NotLoaded } from './ListNotice'
import { deleteMany, restoreMany } from './manySessions'
import { projectNameOf } from './projectNameOf'
import { type RowAction, SessionItem } from './SessionItem'
import styles from './SessionList.module.css'
import { useChosenSessions } from './useChosenSessions'
import { useOpenSessionId } from './useOpenSessionId'
import { deleteSession, restoreSession } from './useSessionActions'
import { useSessionAge } from './useSessionAge'
import { usualAgent } from './usualAgent'

/** What was put away: to be read, brought back, or deleted for good. */
export function ArchivedSessions({ onClose }: { readonly onClose: () => void }) {
  const t = useText()
  // Rows that are present win over a failure: the notice with the retry appears only while the
  // list is empty.
  const { rows, isLoaded, failure } = useStore(archivedSessions)
  // What start returns becomes the cleanup of the effect.
  useEffect(() => archivedSessions.start(), [])
  // It takes the place of the button that has led here.
  const back = useRef<HTMLButtonElement>(null)
  // Only a focus that has fallen to the body is caught, as happens when the focused button is
  // removed. A focus that is elsewhere by now is not taken away.
  useEffect(() => {
    if (document.activeElement === document.body) back.current?.focus({ preventScroll: true })
  }, [])
  return (
    <>
      <button ref={back} type="button" className={styles.back} onClick={onClose}>
        <ArrowLeft size={14} />
        {t('sessionList.archivedSessions')}
      </button>
      {rows.length > 0 && <Rows onClose={onClose} />}
      {!rows.length && failure !== undefined && (
        <NotLoaded failure={failure} onRetry={() => void archivedSessions.load()} />
      )}
      {!rows.length && isLoaded && (
        <ListNotice title={t('sessionList.noneArchived')} text={t('sessionList.noneArchivedText')} />
      )}
    </>
  )
}

function Rows({ onClose }: { readonly onClose: () => void }) {
  const t = useText()
  const navigate = useNavigate()
  const { rows } = useStore(archivedSessions)
  const openId = useOpenSessionId()
  const ageOf = useSessionAge()
  const commonAgent = useMemo(() => usualAgent(rows), [rows])
  const items = useMemo(() => rows.map((row) => ({ key: row.id, row })), [rows])
  const actions = useMemo((): readonly (RowAction & { readonly shortcut: string; readonly danger?: boolean })[] => {
    // The selection is read after the wait, so it counts what is open once the deletion is done,
    // not what was open when it began. Only the deleted session's own view is left for a new one.
    const remove = async (row: (typeof rows)[number]) => {
      if (!(await deleteSession(row))) return
      const selection = chatSelection.getSnapshot()
      if (selection?.kind === 'session' && selection.sessionId === row.id) void navigate(NEW_SESSION_PATH)
    }
    return [
      {
        label: t('sessionList.restore'),
        icon: <ArchiveRestore size={14} />,
        shortcut: keyLabel(SESSION_KEYS.restore),
        run: restoreSession,
      },
      {
        label: t('sessionList.delete'),
        icon: <Trash2 size={14} />,
        shortcut: keyLabel(SESSION_KEYS.remove),
        danger: true,
        run: (row) => void remove(row),
      },
    ]
  }, [t, navigate])
  // Taken by position, for the keys below: restoring has to stay first in the array and deleting
  // second.
  const [restore, remove] = actions
  // While something is chosen, Escape empties the choice and aria-selected follows it. Otherwise
  // aria-selected marks the open session.
  const { keys: chosenKeys, onChange: choose, chosen, clear } = useChosenSessions(rows)
  const many = {
    // The choice is emptied at once, without waiting for the restoring to end.
    restore() {
      void restoreMany(chosen)
      clear()
    },
    async remove() {
      // The order is noted before the wait, while the rows to be deleted are still in it.
      const order = items.map(({ key }) => key)
      // The choice survives when deleteMany answers with something falsy, so the user can go on
      // with it.
      if (await deleteMany(archivedSessions, chosen, { navigate, order })) clear()
    },
  }
  // With three rows chosen, each of them stands for all three, while a fourth row outside the
  // choice is still handled alone. So is a single chosen row.
  const isOneOfMany = (id: string) => chosen.length > 1 && chosenKeys.has(id)
  const menu = ({ row }: (typeof items)[number]): readonly MenuEntry[] => {
    // Taking run out leaves label, icon, shortcut and danger for the entry, and onSelect binds the
    // action to this row.
    if (!isOneOfMany(row.id)) return actions.map(({ run, ...action }) => ({ ...action, onSelect: () => run(row) }))
    const count = chosen.length
    return [
      { label: t('arrangement.many.restore', { count }), icon: <ArchiveRestore size={14} />, onSelect: many.restore },
      {
        label: t('arrangement.many.delete', { count }),
        icon: <Trash2 size={14} />,
        danger: true,
        onSelect: () => void many.remove(),
      },
    ]
  }
  return (
    <>
      <CursorList
        role="listbox"
        label={t('sessionList.archivedSessions')}
        items={items}
        startKey={openId}
        onOpen={({ key }) => {
          // Opening a session ends the choice, so the mark returns to the open row.
          clear()
          void navigate(sessionPath(key))
        }}
        menu={menu}
        choice={{ keys: chosenKeys, isChoosable: () => true, onChange: choose }}
        keys={({ row }) =>
          (!usesMouse() || chosen.length > 0) && {
            Escape: chosen.length ? clear : onClose,
            // The row under the cursor decides: if it is one of many, the key acts on all chosen
            // rows, otherwise on that row only, even while others are chosen.
            [SESSION_KEYS.restore.key]: () => (isOneOfMany(row.id) ? many.restore() : restore?.run(row)),
            [SESSION_KEYS.remove.key]: () => (isOneOfMany(row.id) ? void many.remove() : remove?.run(row)),
          }
        }
        rowProps={({ key }) => ({
          role: 'option',
          'aria-selected': chosen.length ? chosenKeys.has(key) : key === openId,
          'data-chosen': chosenKeys.has(key) || undefined,
          'data-holds-open': key === openId || undefined,
        })}
      >
        {({ row }) => (
          <SessionItem
            row={row}
            age={ageOf(row.updatedAt)}
            isAgentShown={row.agentKind !== commonAgent}
            folder={projectNameOf(row)}
            actions={actions}
          />
        )}
      </CursorList>
      <ChosenSessions
        count={chosen.length}
        onRestore={many.restore}
        onDelete={() => void many.remove()}
        onClear={clear}
      />
    </>
  )
}
