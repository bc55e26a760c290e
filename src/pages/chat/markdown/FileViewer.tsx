/*
 * Shows the file held by the shared fileViewer store in a dialog, scrolled to the line that the
 * reference named. Each mounted viewer enters its id in a shared list, and only the first in it
 * draws the dialog. The dialog reads the text through the host and shows a spinner, an error or
 * the lines; dismissing it empties the store.
 */
import { baseName } from '@marnu/maker-shared/toolCalls/shellWords'
import { FolderOpen } from 'lucide-react'
import { useEffect, useId, useRef, useState } from 'react'
import { hostBridge } from '../../host'
import { Store } from '../../stores/Store'
import { useStore } from '../../stores/useStore'
import { type Translate, useText } from '../../texts'
import { Button } from '../../ui/Button'
import { classNames } from '../../ui/classNames'
import { Dialog } from '../../ui/Dialog'
import { Spinner } from '../../ui/Spinner'
import { useDialogExit } from '../../ui/useDialogExit'
import { Line, useHighlight } from './CodeLines'
import styles from './code.module.css'
import { fileViewer, type ShownFile } from './fileViewer'
import { showInFolder } from './links'

/** Shows the text file that a reference in the conversation led to. */
export function FileViewer() {
  const id = useId()
  const file = useStore(fileViewer)
  const isFirst = useStore(hosts, ([first]) => first === id)
  // add returns its own undo, which React runs when this viewer unmounts.
  useEffect(() => hosts.add(id), [id])
  // The key gives another path a fresh dialog, so the text of the file before is never shown under
  // the new name.
  return isFirst && file && <FileDialog key={file.path} file={file} />
}

/** Several conversations can stand side by side; the first of them shows the file for all. */
class ViewerHosts extends Store<readonly string[]> {
  /**
   * Replaces the list instead of changing it in place, so that the store holds a new value. With a
   * and b entered, a draws; when a leaves, the list is just b, and b takes over.
   */
  add(id: string): () => void {
    this.replace([...this.getSnapshot(), id])
    return () => this.replace(this.getSnapshot().filter((other) => other !== id))
  }
}

const hosts = new ViewerHosts([])

function FileDialog({ file }: { readonly file: ShownFile }) {
  const t = useText()
  const exit = useDialogExit()
  const content = useFileContent(file.path, t)
  return (
    <Dialog
      exit={exit}
      title={baseName(file.path)}
      description={file.path}
      width={860}
      onDismissed={() => fileViewer.show(null)}
      actions={
        <Button icon={<FolderOpen size={14} />} onClick={() => void showInFolder(file.path)}>
          {t('chat.file.showInFolder')}
        </Button>
      }
    >
      {content === null && <Spinner size={16} />}
      {content?.error && <p>{content.error}</p>}
      {content?.text !== undefined && <FileText text={content.text} file={file} />}
    </Dialog>
  )
}

/**
 * Bounds how many elements are drawn. A target line beyond it has no element, so nothing is
 * scrolled.
 */
const MAX_LINES = 5000

function FileText({ text, file }: { readonly text: string; readonly file: ShownFile }) {
  const target = useRef<HTMLSpanElement>(null)
  const lines = text.split('\n').slice(0, MAX_LINES)
  // The highlighter gets the whole text and the part after the last dot: "a.test.ts" gives "ts".
  const highlighted = useHighlight(text, file.path.split('.').at(-1) ?? '')
  // Runs once, on mounting. That is enough because this component is mounted only when the text is
  // there, with the target line already in it.
  useEffect(() => target.current?.scrollIntoView({ block: 'center' }), [])
  return (
    <pre className={classNames(styles.code, styles.file)} data-selectable>
      {lines.map((line, index) => {
        // Lines count from 1 in a reference and from 0 in the array.
        const isTarget = index + 1 === file.line
        return (
          <span
            // biome-ignore lint/suspicious/noArrayIndexKey: lines have no identity but their place
            key={index}
            ref={isTarget ? target : undefined}
            className={classNames(styles.fileLine, isTarget && styles.targetLine)}
            data-line={index + 1}
          >
            {highlighted?.[index] ? <Line line={highlighted[index]} /> : line}
            {'\n'}
          </span>
        )
      })}
    </pre>
  )
}

interface FileContent {
  readonly text?: string
  readonly error?: string
}

/**
 * Null means that the file is still being read. An answer that arrives after unmounting or a
 * change of path is dropped.
 */
function useFileContent(path: string, t: Translate): FileContent | null {
  const [content, setContent] = useState<FileContent | null>(null)
  useEffect(() => {
    let isCurrent = true
    void readFile(path, t).then((read) => isCurrent && setContent(read))
    return () => {
      isCurrent = false
    }
  }, [path, t])
  return content
}

/**
 * Failures come back as a text to show: a rejected call becomes null and ends at the last line. An
 * empty file is no failure, as its empty text is still drawn.
 */
async function readFile(filePath: string, t: Translate): Promise<FileContent> {
  const preview = await hostBridge.readTextPreview({ filePath }).catch(() => null)
  if (preview?.success) return { text: preview.data ?? '' }
  if (preview?.reason === 'not_found') return { error: t('chat.file.notFound') }
  if (preview?.reason === 'oversize') return { error: t('chat.file.tooLarge', { limit: preview.limitMb }) }
  return { error: t('chat.file.readFailed') }
}
