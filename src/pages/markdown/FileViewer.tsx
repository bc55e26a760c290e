/*
 * Shows what the fileViewer store holds, as text or pictures, in one place however many viewers
 * are mounted. Each FileViewer enters its id in hosts, and only the first in that list renders;
 * when it unmounts, the next one takes over. A long text is cut to a window of lines around the
 * wanted one, which is then scrolled into view.
 */
import { baseName } from '@marnu/maker-shared/paths'
import { FolderOpen } from 'lucide-react'
import { useEffect, useId, useRef } from 'react'
import { showInFolder } from '../common/showInFolder'
import { visibleText } from '../common/visibleText'
import { useText } from '../texts'
import { Button } from '../ui/Button'
import { classNames } from '../ui/classNames'
import { Dialog } from '../ui/Dialog'
import { Store } from '../ui/Store'
import { useDialogExit } from '../ui/useDialogExit'
import { useStore } from '../ui/useStore'
import { Line, useHighlight } from './CodeLines'
import styles from './code.module.css'
import { PictureDialog } from './PictureDialog'
import { fileViewer, type ShownText } from './shownFile'

/** Shows the file or the pictures that something in the conversation led to. */
export function FileViewer() {
  const id = useId()
  const shown = useStore(fileViewer)
  const isFirst = useStore(hosts, ([first]) => first === id)
  useEffect(() => hosts.add(id), [id])
  if (!isFirst || !shown) return null
  return shown.kind === 'text' ? <TextDialog {...shown} /> : <PictureDialog {...shown} />
}

/** Several conversations can stand side by side; the first of them shows the file for all. */
class ViewerHosts extends Store<readonly string[]> {
  /**
   * Returns the function that takes the id out again, so an effect can hand it back as its
   * cleanup.
   */
  add(id: string): () => void {
    this.replace([...this.getSnapshot(), id])
    return () => this.replace(this.getSnapshot().filter((other) => other !== id))
  }
}

const hosts = new ViewerHosts([])

function TextDialog(file: ShownText) {
  const t = useText()
  const exit = useDialogExit()
  return (
    <Dialog
      exit={exit}
      title={visibleText(baseName(file.path))}
      description={visibleText(file.path)}
      width={860}
      onDismissed={() => fileViewer.show(null)}
      actions={
        <Button icon={<FolderOpen size={14} />} onClick={() => void showInFolder(file.path)}>
          {t('chat.file.showInFolder')}
        </Button>
      }
    >
      <FileText {...file} />
    </Dialog>
  )
}

const MAX_LINES = 5000

function FileText({ path, text, line: wanted }: ShownText) {
  const t = useText()
  const target = useRef<HTMLSpanElement>(null)
  const all = text.split('\n')
  const first = Math.max(0, Math.min((wanted ?? 0) - MAX_LINES / 2, all.length - MAX_LINES))
  const lines = all.slice(first, first + MAX_LINES)
  // The whole text is coloured, not just the window, so the result is indexed by a line's place in
  // the file.
  const highlighted = useHighlight(text, path.split('.').at(-1) ?? '')
  // Runs once after mounting. Without a wanted line the ref stays empty and nothing scrolls.
  useEffect(() => {
    // Its promise is not for React.
    void target.current?.scrollIntoView({ block: 'center' })
  }, [])
  return (
    <>
      {lines.length < all.length && (
        <p className={styles.filePart}>
          {t('chat.file.part', { first: first + 1, last: first + lines.length, count: all.length })}
        </p>
      )}
      <pre className={classNames(styles.code, styles.file)} data-selectable>
        {lines.map((line, index) => {
          const number = first + index + 1
          const coloured = highlighted?.[number - 1]
          return (
            <span
              key={number}
              ref={number === wanted ? target : undefined}
              className={classNames(styles.fileLine, number === wanted && styles.targetLine)}
              data-line={number}
            >
              {coloured ? <Line line={coloured} /> : line}
              {'\n'}
            </span>
          )
        })}
      </pre>
    </>
  )
}
