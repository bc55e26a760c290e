import { ArchiveRestore, ArrowLeft, Trash2 } from 'lucide-react'
import { useEffect, useMemo, useRef } from 'react'
import { useNavigate } from 'react-router'
import { CursorList } from '../../common/list/CursorList'
import { usesMouse } from '../../common/mouseUse'
import { chatSelection } from '../../stores/chatSelection'
import { archivedSessions } from '../../stores/sessions/sessionList'
import { useText } from '../../texts'
import { useStore } from '../../ui/useStore'
import { deleteKey, deleteKeyLabel } from './keys'
import { ListNotice, NotLoaded } from './ListNotice'
import { type RowAction, SessionItem } from './SessionItem'
import styles from './SessionList.module.css'
import { useOpenSessionId } from './useOpenSessionId'
import { deleteSession, restoreSession, sessionPath } from './useSessionActions'
import { useSessionAge } from './useSessionAge'
import { usualAgent } from './usualAgent'

/** What was put away: to be read, brought back, or deleted for good. */
export function ArchivedSessions({ onClose }: { readonly onClose: () => void }) {
  const t = useText()
  const { rows, isLoaded, failure } = useStore(archivedSessions)
  useEffect(() => archivedSessions.start(), [])
  // It takes the place of the button that has led here.
  const back = useRef<HTMLButtonElement>(null)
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
    const remove = async (row: (typeof rows)[number]) => {
      if (!(await deleteSession(row))) return
      const selection = chatSelection.getSnapshot()
      if (selection?.kind === 'session' && selection.sessionId === row.id) void navigate('/cc-agent/new')
    }
    return [
      { label: t('sessionList.restore'), icon: <ArchiveRestore size={14} />, shortcut: 'R', run: restoreSession },
      {
        label: t('sessionList.delete'),
        icon: <Trash2 size={14} />,
        shortcut: deleteKeyLabel,
        danger: true,
        run: (row) => void remove(row),
      },
    ]
  }, [t, navigate])
  const [restore, remove] = actions
  return (
    <CursorList
      role="listbox"
      label={t('sessionList.archivedSessions')}
      items={items}
      startKey={openId}
      onOpen={({ key }) => void navigate(sessionPath(key))}
      menu={({ row }) => actions.map(({ run, ...action }) => ({ ...action, onSelect: () => run(row) }))}
      keys={({ row }) =>
        !usesMouse() && { Escape: onClose, r: () => restore?.run(row), [deleteKey]: () => remove?.run(row) }
      }
      rowProps={({ key }) => ({ role: 'option', 'aria-selected': key === openId })}
    >
      {({ row }) => (
        <SessionItem
          row={row}
          age={ageOf(row.updatedAt)}
          isAgentShown={row.agentKind !== commonAgent}
          actions={actions}
        />
      )}
    </CursorList>
  )
}
