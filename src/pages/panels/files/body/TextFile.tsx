/*
 * Builds one CodeMirror editor for an open file and keeps it in step with what React knows. The
 * first effect creates it through createEditor and puts it in a ref; the later effects pass on
 * saved text, followed text, access, theme and visits. They must stay below the first, because
 * effects run in their written order and need the ref filled. Edits go the other way, straight to
 * file.edit. The editor owns the elements for drawn blocks, and this component renders a table or
 * preview into each one through a portal.
 */
import { useEffect, useMemo, useRef, useState } from 'react'
import { createPortal } from 'react-dom'
import { useIsDarkTheme } from '../../../common/theme/useIsDarkTheme'
import { useText } from '../../../texts'
import { useStore } from '../../../ui/useStore'
import { createEditor, type FileEditor, lineEndOf } from '../editor/createEditor'
import { fileViewKind } from '../editor/fileViewKind'
import type { PreviewBlock } from '../editor/markdown/markdownBlocks'
import { shownName } from '../filePaths'
import { BlockPreview } from './BlockPreview'
import styles from './FileBody.module.css'
import type { OpenFile } from './OpenFile'
import { TableGrid } from './TableGrid'
import { usePhrases } from './usePhrases'

/** How the user has come to a file. */
export interface FileVisit {
  readonly line: number | undefined
  readonly takesFocus: boolean
}

export interface TextFileProps {
  readonly sessionId: string
  readonly file: OpenFile
  readonly visit: FileVisit | null
}

interface DrawnBlock {
  readonly id: number
  readonly place: HTMLElement
  readonly block: PreviewBlock
}

/** The text of a file in the editor, in step with the disk. */
export default function TextFile({ sessionId, file, visit }: TextFileProps) {
  const t = useText()
  const { relPath, workdir } = file.place
  const { savedText, isModified, isEditable, followed } = useStore(file)
  const isDark = useIsDarkTheme()
  const phrases = usePhrases()
  const place = useRef<HTMLDivElement>(null)
  const editor = useRef<FileEditor>(undefined)
  const [blocks, setBlocks] = useState<readonly DrawnBlock[]>([])
  const label = t('ccAgent.workdirBrowse.fileBody.editor', { name: shownName(relPath) })
  const view = useMemo(() => fileViewKind(relPath), [relPath])
  // The editor takes its line separator only when it is built. A saved text that goes from \n to
  // \r\n changes this value, and so the editor is built anew.
  const lineEnd = useMemo(() => lineEndOf(savedText), [savedText])

  // biome-ignore lint/correctness/useExhaustiveDependencies: built once for a file; what changes later is told below.
  useEffect(() => {
    if (!place.current) return
    let lastId = 0
    const created = createEditor({
      parent: place.current,
      text: file.currentText(),
      savedText,
      isEditable,
      view,
      isDark,
      label,
      phrases,
      // The id ties later updates and the removal to this one block. The setters take functions
      // because these callbacks outlive the render that made them and would otherwise work on an
      // old list.
      drawBlock(element, block) {
        const id = ++lastId
        setBlocks((drawn) => [...drawn, { id, place: element, block }])
        return {
          update: (next) =>
            setBlocks((drawn) => drawn.map((other) => (other.id === id ? { ...other, block: next } : other))),
          remove: () => setBlocks((drawn) => drawn.filter((other) => other.id !== id)),
        }
      },
      onEdit: file.edit,
    })
    editor.current = created
    return created.destroy
  }, [file, view, lineEnd])
  // biome-ignore lint/correctness/useExhaustiveDependencies: a change of these is told, but what counts is how it is now.
  useEffect(() => {
    // The user, or another window, may have written something since this was drawn.
    const now = file.getSnapshot()
    editor.current?.setSaved(now.savedText, now.isModified)
  }, [file, savedText, isModified])
  useEffect(() => {
    if (followed) editor.current?.follow(file.currentText())
  }, [file, followed])
  // This effect and the next need not depend on the file, since a new editor is built with the
  // values of the same render.
  useEffect(() => editor.current?.setAccess(isEditable), [isEditable])
  useEffect(() => editor.current?.setDark(isDark), [isDark])
  useEffect(() => {
    // Lines count from 1, so 0 and undefined both leave the caret alone. A new visit object with
    // the same line jumps there again.
    if (visit?.line) editor.current?.showLine(visit.line)
    if (visit?.takesFocus) editor.current?.focus()
  }, [visit])

  // The key is the block's id, so a table keeps its component while its source changes. The
  // callbacks pass the source as last rendered, and replaceBlock drops the change if the document
  // no longer holds it.
  return (
    <>
      <div ref={place} className={styles.editor} data-selectable data-view={view.kind} />
      {blocks.map(({ id, place: element, block }) =>
        createPortal(
          block.kind === 'table' ? (
            <TableGrid
              source={block.source}
              isEditable={isEditable}
              onChange={(text) => editor.current?.replaceBlock(element, block.source, text)}
              onLeave={(side) => editor.current?.leaveBlock(element, block.source, side)}
            />
          ) : (
            <BlockPreview sessionId={sessionId} workdir={workdir} relPath={relPath} block={block} />
          ),
          element,
          String(id),
        ),
      )}
    </>
  )
}
