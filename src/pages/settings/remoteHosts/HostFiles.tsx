import type { RemoteFolder } from '@marnu/maker-shared/remoteHosts/hosts'
import { CornerLeftUp, File, Folder } from 'lucide-react'
import { type KeyboardEvent, useCallback, useEffect, useRef, useState } from 'react'
import { saveHostFile } from '../../common/transfers'
import { visibleText } from '../../common/visibleText'
import { hostBridge } from '../../host'
import { extractIpcError } from '../../ipcError'
import { sizeLabel } from '../../sizeLabels'
import { describeFailure, useText } from '../../texts'
import { Dialog } from '../../ui/Dialog'
import { TextInput } from '../../ui/Field'
import { IconButton } from '../../ui/IconButton'
import { useDialogExit } from '../../ui/useDialogExit'
import styles from './remoteHosts.module.css'

/** More are no list to read. */
const MOST_SHOWN = 1000

interface HostFilesProps {
  readonly hostId: string
  readonly name: string
  readonly onClosed: () => void
}

/** Looks through the files of a host, which can be saved here. */
export function HostFiles({ hostId, name, onClosed }: HostFilesProps) {
  const t = useText()
  const exit = useDialogExit()
  const [shown, setShown] = useState<RemoteFolder>()
  const [typed, setTyped] = useState('~')
  const [problem, setProblem] = useState<unknown>()
  const latest = useRef(0)
  const list = useRef<HTMLUListElement>(null)

  /** The one that was asked for last is shown, whichever answer comes last. */
  const open = useCallback(
    async (path: string) => {
      const number = ++latest.current
      try {
        const found = await hostBridge.remoteSsh.listRemoteDir(hostId, path)
        if (number !== latest.current) return
        // What had the focus goes with the folder that it led to.
        if (list.current?.contains(document.activeElement)) list.current.focus()
        setShown(found)
        setTyped(found.resolvedPath)
        setProblem(undefined)
      } catch (failure) {
        if (number === latest.current) setProblem(failure)
      }
    },
    [hostId],
  )
  useEffect(() => {
    void open('~')
    return () => {
      latest.current++
    }
  }, [open])
  const onKeyDown = (event: KeyboardEvent) => {
    if (event.key !== 'Enter' || event.nativeEvent.isComposing) return
    event.preventDefault()
    void open(typed.trim())
  }
  const code = extractIpcError(problem)?.code
  const reason = code === 'NOT_FOUND' ? 'notFound' : code === 'PERMISSION_DENIED' ? 'forbidden' : undefined
  const entries = shown?.entries ?? []

  return (
    <Dialog exit={exit} width={520} title={t('settings.remote.files.title', { name })} onDismissed={onClosed}>
      <div className={styles.choice}>
        <TextInput
          aria-label={t('settings.remote.files.path')}
          value={typed}
          onValueChange={setTyped}
          onKeyDown={onKeyDown}
        />
        <IconButton
          label={t('settings.remote.files.up')}
          icon={<CornerLeftUp size={14} />}
          disabled={!shown?.parent}
          onClick={() => shown?.parent && void open(shown.parent)}
        />
      </div>
      {problem !== undefined && (
        <p role="alert" className={styles.problem}>
          {reason ? t(`settings.remote.files.${reason}`) : describeFailure(problem)}
        </p>
      )}
      <ul
        ref={list}
        tabIndex={-1}
        aria-label={t('settings.remote.files.list')}
        aria-busy={!shown && !problem}
        className={styles.files}
      >
        {entries.slice(0, MOST_SHOWN).map(({ name: entry, path, kind, size }) => (
          <li key={path}>
            <button
              type="button"
              className={styles.file}
              aria-label={
                kind === 'file'
                  ? t('settings.remote.files.save', { name: visibleText(entry), size: sizeLabel(size) })
                  : undefined
              }
              onClick={() => void (kind === 'dir' ? open(path) : saveHostFile(path, hostId))}
            >
              {kind === 'dir' ? <Folder size={14} /> : <File size={14} />}
              <span>{visibleText(entry)}</span>
              {kind === 'file' && <small>{sizeLabel(size)}</small>}
            </button>
          </li>
        ))}
        {shown && !entries.length && <li className={styles.note}>{t('settings.remote.files.empty')}</li>}
        {shown && (shown.isCut || entries.length > MOST_SHOWN) && (
          <li className={styles.note}>{t('settings.remote.files.more')}</li>
        )}
      </ul>
    </Dialog>
  )
}
