/*
 * Shows one folder of a host at a time and lets the user go up, type a path, open a folder or save
 * a file. useFolderView holds the current folder and its failure, and calls listRemoteDir for each
 * path; the component draws what it gives back. A click on a folder goes back into that hook
 * through open, while a click on a file starts saveHostFile and leaves the view alone.
 */
import { CornerLeftUp, File, Folder } from 'lucide-react'
import { useRef } from 'react'
import { useFolderView } from '../../common/folderPicker/useFolderView'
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
  /**
   * Both listing and saving go to this host; the name serves the title only.
   */
  readonly hostId: string
  readonly name: string
  readonly onClosed: () => void
}

/** Looks through the files of a host, which can be saved here. */
export function HostFiles({ hostId, name, onClosed }: HostFilesProps) {
  const t = useText()
  const exit = useDialogExit()
  // The list has tabIndex -1, so code can give it the focus although the Tab key passes it by.
  // Without that, the focus would be lost when the clicked folder's button disappears.
  const list = useRef<HTMLUListElement>(null)
  const { shown, problem, open, field, up } = useFolderView(
    (path) => hostBridge.remoteSsh.listRemoteDir(hostId, path),
    {
      onArrive() {
        // What had the focus goes with the folder that it led to.
        if (list.current?.contains(document.activeElement)) list.current.focus()
      },
    },
  )
  // Undefined without a problem, and for one that carries no code.
  const code = extractIpcError(problem)?.code
  // Doubles as the end of the text's name: NOT_FOUND leads to settings.remote.files.notFound.
  // Other failures leave it undefined and are told by describeFailure.
  const reason = code === 'NOT_FOUND' ? 'notFound' : code === 'PERMISSION_DENIED' ? 'forbidden' : undefined
  // Also empty while nothing is shown yet, which is why the note about an empty folder asks for
  // shown as well. With 1200 entries the first 1000 are drawn and the note about more follows;
  // exactly 1000 get that note only if the listing says it was cut.
  const entries = shown?.entries ?? []

  return (
    <Dialog exit={exit} width={520} title={t('settings.remote.files.title', { name })} onDismissed={onClosed}>
      <div className={styles.choice}>
        <TextInput aria-label={t('settings.remote.files.path')} {...field} />
        <IconButton label={t('settings.remote.files.up')} icon={<CornerLeftUp size={14} />} {...up} />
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
              onClick={() => (kind === 'dir' ? open(path) : void saveHostFile(path, hostId))}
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
