/*
 * Shows one project file with its header, its notices and the view that fits its state. The
 * `OpenFile` from `useOpenFile` is the shared store: the header, `Notice`, the editor and the
 * diagram all work on that object, and changes of its state render them again. A diagram can be
 * switched between drawing and text, while binary files go to the picture or the general view.
 * Saving runs through `file.save()`, and giving up changes runs through a question first.
 */
import { ArrowLeft, AtSign, Code, Copy, Ellipsis, FolderOpen, Globe, Save, Workflow, X } from 'lucide-react'
import { type KeyboardEvent, lazy, type ReactNode, Suspense, useEffect, useRef, useState } from 'react'
import { showInFolder } from '../../../common/showInFolder'
import { FILE_KEYS, isPressed, keyLabel } from '../../../common/viewKeys'
import { visibleText } from '../../../common/visibleText'
import { hostBridge, sessionPlaces } from '../../../host'
import { translate, useText } from '../../../texts'
import { Button } from '../../../ui/Button'
import { confirm } from '../../../ui/confirm'
import { copyText } from '../../../ui/copyText'
import { EmptyState } from '../../../ui/EmptyState'
import { IconButton } from '../../../ui/IconButton'
import { Menu } from '../../../ui/Menu'
import { Spinner } from '../../../ui/Spinner'
import { useStore } from '../../../ui/useStore'
import { reportFailure } from '../fileFailures'
import { absolutePathOf, folderOf, nameOf, shownName } from '../filePaths'
import { FileIcon } from '../tree/fileIcons'
import { DiagramFile, isDiagram } from './DiagramFile'
import styles from './FileBody.module.css'
import type { OpenFile } from './OpenFile'
import { BinaryFile, isForBrowser, isPicture, PictureFile } from './OtherFile'
import type { FileVisit } from './TextFile'
import { useOpenFile } from './useOpenFile'

// The editor comes with the first text.
const TextFile = lazy(() => import('./TextFile'))

interface FileBodyProps {
  readonly sessionId: string
  readonly workdir: string
  readonly relPath: string
  /** Null for a file that is there again from an earlier visit. */
  readonly visit: FileVisit | null
  /**
   * Called by both the back button and the close button. It asks nothing about unsaved changes
   * itself.
   */
  readonly onClose: () => void
  /**
   * Offered only for sessions of this computer.
   */
  readonly onAttach: (relPath: string) => void
  /** Who is about to lead elsewhere asks this file first. */
  readonly onOpened: (file: OpenFile) => void
}

/** One file of the project: to be read, changed and saved. */
export function FileBody({ sessionId, workdir, relPath, visit, onClose, onAttach, onOpened }: FileBodyProps) {
  const t = useText()
  const file = useOpenFile(sessionId, workdir, relPath)
  const { status, info, isModified, isSaving, truncated } = useStore(file)
  const body = useRef<HTMLElement>(null)
  // Runs again when another path brings another file object, so the parent holds the one that is
  // on show.
  useEffect(() => onOpened(file), [file, onOpened])
  // A truncated text is no whole diagram, so it is shown as text only and gets no switch.
  const canDraw = status === 'text' && !truncated && isDiagram(relPath)
  // The user's last choice of view, together with the visit in which it was made.
  const [drawn, setDrawn] = useState<{ readonly visit: FileVisit | null; readonly isDrawn: boolean }>()
  // Who comes for a line wants to read it.
  const isForLine = Boolean(visit?.line) && drawn?.visit !== visit
  const isDrawn = canDraw && !isForLine && (drawn?.isDrawn ?? true)
  const switchView = () => setDrawn({ visit, isDrawn: !isDrawn })
  // True where no text editor will be there to take the focus. Loading doesn't count, because it
  // isn't known yet what follows.
  const hasNoText = isDrawn || (status !== 'loading' && status !== 'text')
  useEffect(() => {
    // The section takes the focus instead, which its `tabIndex` of -1 allows, and so its key
    // handler hears the save keys. The effect depends on `hasNoText`, since that is often settled
    // only after loading.
    if (visit?.takesFocus && hasNoText) body.current?.focus()
  }, [visit, hasNoText])
  const name = shownName(relPath)
  // The same path can lead to another file on this computer.
  const isHere = sessionPlaces.deviceOf(sessionId) === undefined
  const path = absolutePathOf(workdir, relPath)
  // For work started by a click: nobody awaits it, so a failure has to be caught and reported
  // here, or it would be an unhandled rejection.
  const attempt = (work: Promise<unknown>) => void work.catch((failure: unknown) => reportFailure(failure, name))

  const saveByKey = (event: KeyboardEvent) => {
    if (!isPressed(FILE_KEYS.save, event)) return
    // Keeps the browser from doing its own action for the same keys.
    event.preventDefault()
    // A press during a running save joins that save, and without changes nothing is written.
    void file.save()
  }

  return (
    <section ref={body} tabIndex={-1} aria-label={name} className={styles.body} onKeyDown={saveByKey}>
      <header className={styles.header}>
        <IconButton
          className={styles.back}
          label={t('ccAgent.workdirBrowse.fileBody.back')}
          icon={<ArrowLeft size={15} />}
          onClick={onClose}
        />
        <FileIcon name={nameOf(relPath)} />
        <h2 className={styles.title} title={visibleText(relPath)}>
          {name}
          {folderOf(relPath) && <span className={styles.folder}>{visibleText(folderOf(relPath))}</span>}
        </h2>
        <span role="status" className={styles.state}>
          {isModified && t('ccAgent.workdirBrowse.fileBody.unsaved')}
        </span>
        {canDraw && (
          <IconButton
            label={t(`ccAgent.workdirBrowse.diagram.${isDrawn ? 'showText' : 'showDiagram'}`)}
            icon={isDrawn ? <Code size={15} /> : <Workflow size={15} />}
            onClick={switchView}
          />
        )}
        {isModified && (
          <IconButton
            label={t('ccAgent.workdirBrowse.fileBody.save')}
            shortcut={keyLabel(FILE_KEYS.save)}
            icon={isSaving ? <Spinner size={14} /> : <Save size={15} />}
            onClick={() => void file.save()}
          />
        )}
        <Menu
          align="end"
          entries={[
            ...(isHere
              ? [
                  {
                    label: t('ccAgent.workdirBrowse.treeAction.attach'),
                    icon: <AtSign size={14} />,
                    onSelect: () => onAttach(relPath),
                  },
                ]
              : []),
            ...(isHere && isForBrowser(relPath)
              ? [
                  {
                    label: t('ccAgent.workdirBrowse.fileBody.openInBrowser'),
                    icon: <Globe size={14} />,
                    onSelect: () => attempt(hostBridge.openFileInBrowser(path)),
                  },
                ]
              : []),
            {
              label: t('ccAgent.workdirBrowse.treeAction.copyPath'),
              icon: <Copy size={14} />,
              // Copying the path needs no access to the file, so this entry is there for sessions
              // on other devices too.
              onSelect: () => attempt(copyText(path)),
            },
            ...(isHere
              ? [
                  {
                    label: t('chat.file.showInFolder'),
                    icon: <FolderOpen size={14} />,
                    onSelect: () => void showInFolder(path),
                  },
                ]
              : []),
          ]}
        >
          <IconButton label={t('ccAgent.workdirBrowse.treeAction.more')} icon={<Ellipsis size={15} />} />
        </Menu>
        <IconButton
          className={styles.close}
          label={t('ccAgent.workdirBrowse.fileBody.close')}
          icon={<X size={15} />}
          onClick={onClose}
        />
      </header>
      {status === 'text' && <Notice file={file} />}
      {status === 'loading' && <Spinner label={t('ccAgent.workdirBrowse.searchPanel.searching')} />}
      {isDrawn && <DiagramFile key={`${workdir} ${relPath}`} file={file} onShowText={switchView} />}
      {status === 'text' && !isDrawn && (
        <Suspense>
          <TextFile key={`${workdir} ${relPath}`} sessionId={sessionId} file={file} visit={visit} />
        </Suspense>
      )}
      {status === 'binary' &&
        info &&
        (isPicture(relPath) ? (
          <PictureFile sessionId={sessionId} workdir={workdir} info={info} />
        ) : (
          <BinaryFile sessionId={sessionId} workdir={workdir} info={info} />
        ))}
      {status === 'gone' && (
        <EmptyState compact title={t('ccAgent.workdirBrowse.fileBody.gone')} text={visibleText(relPath)} />
      )}
      {status === 'unreadable' && (
        <EmptyState compact title={t('ccAgent.workdirBrowse.fileBody.unreadable')} text={visibleText(relPath)} />
      )}
    </section>
  )
}

/** What the user should know before going on to write. */
function Notice({ file }: { readonly file: OpenFile }) {
  const t = useText()
  const { conflict, isRestored, isEditable, truncated } = useStore(file)
  // One button for the three bars below that are about the user's own changes.
  const discard = (
    <Button size="small" onClick={() => void askToDiscard(file)}>
      {t('ccAgent.workdirBrowse.fileBody.discard')}
    </Button>
  )
  // Only one bar is shown, and the order decides which. A restored text whose file has since been
  // deleted has both `isRestored` and the conflict `gone`; the conflict comes first, because it
  // matters more for the next save.
  if (conflict === 'changed') return <Bar action={discard}>{t('ccAgent.workdirBrowse.fileBody.changedOnDisk')}</Bar>
  if (conflict === 'gone') return <Bar action={discard}>{t('ccAgent.workdirBrowse.fileBody.goneFromDisk')}</Bar>
  if (isRestored) return <Bar action={discard}>{t('ccAgent.workdirBrowse.fileBody.restored')}</Bar>
  // This bar and the next describe the file itself, so they offer nothing to discard.
  if (truncated) return <Bar>{t('ccAgent.workdirBrowse.fileBody.truncated')}</Bar>
  if (!isEditable) return <Bar>{t('ccAgent.workdirBrowse.fileBody.otherEncoding')}</Bar>
  return null
}

/**
 * Runs from a click and not while rendering, so it takes its words from `translate`; the hook
 * `useText` can't be called here.
 */
async function askToDiscard(file: OpenFile): Promise<void> {
  const isSure = await confirm({
    title: translate('ccAgent.workdirBrowse.fileBody.discardTitle', { name: shownName(file.place.relPath) }),
    confirmText: translate('ccAgent.workdirBrowse.fileBody.discard'),
    destructive: true,
  })
  // Drops the copy that the host keeps as well, then reads the disk again. Without a yes the text
  // stays as it is.
  if (isSure) await file.discard()
}

/**
 * The role `status` lets screen readers announce the notice without moving the focus.
 */
function Bar({ children, action }: { readonly children: ReactNode; readonly action?: ReactNode }) {
  return (
    <div role="status" className={styles.notice}>
      <span>{children}</span>
      {action}
    </div>
  )
}
