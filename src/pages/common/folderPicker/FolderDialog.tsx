/*
 * Shows the folders of another computer in a dialog, where the user can go up or down, type a path
 * or make a folder. `useFolderView` holds the path and the folder shown and lets only the latest
 * request count; `browseFolder` and `makeFolder` do the asking through `files`. Opening a folder,
 * making one and typing a path all end in the same `shown`, and that is what gets chosen.
 */
import { CornerLeftUp, Folder, FolderPlus } from 'lucide-react'
import { useState } from 'react'
import { describeFailure, useText } from '../../texts'
import { Button } from '../../ui/Button'
import { Dialog } from '../../ui/Dialog'
import { TextInput } from '../../ui/Field'
import { IconButton } from '../../ui/IconButton'
import { useDialogExit } from '../../ui/useDialogExit'
import { visibleText } from '../visibleText'
import { type BrowsedFiles, browseFolder, makeFolder } from './browseFolder'
import styles from './FolderDialog.module.css'
import { onEnter, useFolderView } from './useFolderView'

interface FolderDialogProps {
  /** What the other computer is called. */
  readonly name: string
  readonly files: BrowsedFiles
  /** Where the search begins; without it in the home of its user. */
  readonly start?: string | undefined
  /**
   * Gets the resolved path that the other computer answered with, not the text in the field.
   */
  readonly onChoose: (folder: string) => void
  /**
   * Called after a choice too, and then before `onChoose`.
   */
  readonly onClosed: () => void
}

/** Finds a folder on another computer, whose own dialogs open there. */
export function FolderDialog({ name, files, start, onChoose, onClosed }: FolderDialogProps) {
  const t = useText()
  const exit = useDialogExit()
  /** Undefined while no folder is being named. */
  const [newName, setNewName] = useState<string>()
  const { shown, problem, show, open, isTyping, field, up } = useFolderView((path) => browseFolder(files, path), {
    start,
    // Runs only when a folder has arrived. If making one fails, the field keeps its name for
    // another try.
    onArrive: () => setNewName(undefined),
  })
  const make = () => {
    // Goes through `show` like any other move, so the new folder opens by itself and a later
    // request still wins. A blank name does nothing. The parent is the folder listed, even while
    // another path is being typed.
    if (shown && newName?.trim()) void show(() => makeFolder(files, shown, newName.trim()))
  }

  // The old list stays while the next folder loads or after it failed, but the field then has
  // another path. With "/a" listed and "/a/b" in the field, `isTyping` is true and choosing is
  // blocked, so nobody gets "/a" by mistake.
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
                if (shown) onChoose(shown.resolvedPath)
              })
            }
          >
            {t('devices.folders.choose')}
          </Button>
        </>
      }
    >
      <div className={styles.path}>
        <TextInput aria-label={t('devices.folders.path')} {...field} />
        <IconButton label={t('devices.folders.up')} icon={<CornerLeftUp size={14} />} {...up} />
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
      {problem !== undefined && (
        <p role="alert" className={styles.problem}>
          {describeFailure(problem)}
        </p>
      )}
      <ul aria-label={t('devices.folders.list')} aria-busy={!shown} className={styles.folders}>
        {shown?.folders.map(({ name, path }) => (
          <li key={path}>
            <button type="button" className={styles.folder} onClick={() => open(path)}>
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
