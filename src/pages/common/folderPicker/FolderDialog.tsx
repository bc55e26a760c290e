import { CornerLeftUp, Folder, FolderPlus } from 'lucide-react'
import { type KeyboardEvent, useEffect, useRef, useState } from 'react'
import { describeFailure, useText } from '../../texts'
import { Button } from '../../ui/Button'
import { Dialog } from '../../ui/Dialog'
import { TextInput } from '../../ui/Field'
import { IconButton } from '../../ui/IconButton'
import { useDialogExit } from '../../ui/useDialogExit'
import { visibleText } from '../visibleText'
import { type BrowsedFiles, type BrowsedFolder, browseFolder, makeFolder } from './browseFolder'
import styles from './FolderDialog.module.css'

interface FolderDialogProps {
  /** What the other computer is called. */
  readonly name: string
  readonly files: BrowsedFiles
  /** Where the search begins; without it in the home of its user. */
  readonly start?: string | undefined
  readonly onChoose: (folder: string) => void
  readonly onClosed: () => void
}

/** Finds a folder on another computer, whose own dialogs open there. */
export function FolderDialog({ name, files, start, onChoose, onClosed }: FolderDialogProps) {
  const t = useText()
  const exit = useDialogExit()
  const [shown, setShown] = useState<BrowsedFolder>()
  const [typed, setTyped] = useState(start ?? '~')
  const [problem, setProblem] = useState<string>()
  /** Undefined while no folder is being named. */
  const [newName, setNewName] = useState<string>()
  const latest = useRef(0)

  /** The one that was asked for last is shown, whichever answer comes last. */
  const show = async (find: () => Promise<BrowsedFolder>) => {
    const number = ++latest.current
    try {
      const found = await find()
      if (number !== latest.current) return
      setShown(found)
      setTyped(found.path)
      setProblem(undefined)
      setNewName(undefined)
    } catch (failure) {
      if (number === latest.current) setProblem(describeFailure(failure))
    }
  }
  const open = (path: string) => {
    // Until that folder is here, the one before can't be chosen in its place.
    setTyped(path)
    return show(() => browseFolder(files, path))
  }
  // biome-ignore lint/correctness/useExhaustiveDependencies: only where the search begins.
  useEffect(() => {
    // A folder that is gone leads home.
    void show(() => browseFolder(files, typed).catch(() => browseFolder(files, '~')))
    return () => {
      latest.current++
    }
  }, [])
  const onEnter = (act: () => void) => (event: KeyboardEvent) => {
    if (event.key !== 'Enter' || event.nativeEvent.isComposing) return
    event.preventDefault()
    act()
  }
  const isTyping = typed.trim() !== shown?.path
  const make = () => {
    if (shown && newName?.trim()) void show(() => makeFolder(files, shown, newName.trim()))
  }

  return (
    <Dialog
      exit={exit}
      width={520}
      title={t('devices.folders.title', { name })}
      onDismissed={onClosed}
      actions={
        <>
          <Button onClick={() => exit.close(onClosed)}>{t('devices.folders.cancel')}</Button>
          <Button
            variant="primary"
            disabled={!shown || isTyping}
            onClick={() =>
              exit.close(() => {
                onClosed()
                if (shown) onChoose(shown.path)
              })
            }
          >
            {t('devices.folders.choose')}
          </Button>
        </>
      }
    >
      <div className={styles.path}>
        <TextInput
          aria-label={t('devices.folders.path')}
          value={typed}
          onValueChange={setTyped}
          onKeyDown={onEnter(() => void open(typed.trim()))}
        />
        <IconButton
          label={t('devices.folders.up')}
          icon={<CornerLeftUp size={14} />}
          disabled={!shown?.parent}
          onClick={() => shown?.parent && void open(shown.parent)}
        />
        <IconButton
          label={t('devices.folders.new')}
          icon={<FolderPlus size={14} />}
          disabled={!shown || newName !== undefined}
          onClick={() => setNewName('')}
        />
      </div>
      {newName !== undefined && (
        <TextInput
          autoFocus
          aria-label={t('devices.folders.newName')}
          placeholder={t('devices.folders.newName')}
          maxLength={200}
          value={newName}
          onValueChange={setNewName}
          onKeyDown={onEnter(make)}
        />
      )}
      {problem && (
        <p role="alert" className={styles.problem}>
          {problem}
        </p>
      )}
      <ul aria-label={t('devices.folders.list')} aria-busy={!shown} className={styles.folders}>
        {shown?.folders.map(({ name, path }) => (
          <li key={path}>
            <button type="button" className={styles.folder} onClick={() => void open(path)}>
              <Folder size={14} />
              <span>{visibleText(name)}</span>
            </button>
          </li>
        ))}
        {shown && !shown.folders.length && <li className={styles.note}>{t('devices.folders.empty')}</li>}
        {shown?.isCut && <li className={styles.note}>{t('devices.folders.more')}</li>}
      </ul>
    </Dialog>
  )
}
