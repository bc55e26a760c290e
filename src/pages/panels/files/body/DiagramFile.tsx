/*
 * Draws a diagram file in a sandboxed frame, or shows an empty state with a way to the text when
 * that fails. Once the frame has loaded, an effect posts the file's current text to it and listens
 * for the answer. A reported problem, or silence until the timer ends, marks that very text as
 * refused, so a changed text gets a new try.
 */
import { DIAGRAM_VIEWER_PREFIX } from '@marnu/maker-shared/channels'
import { isRecord, textOf } from '@marnu/maker-shared/records'
import { Workflow } from 'lucide-react'
import { useEffect, useRef, useState } from 'react'
import { createPageLogger } from '../../../log'
import { useText } from '../../../texts'
import { Button } from '../../../ui/Button'
import { EmptyState } from '../../../ui/EmptyState'
import { useStore } from '../../../ui/useStore'
import { shownName } from '../filePaths'
import styles from './FileBody.module.css'
import type { OpenFile } from './OpenFile'

/**
 * Takes `a.drawio`, `a.DIO` and `a.drawio.xml`, but not a plain `a.xml`.
 */
export const isDiagram = (path: string): boolean => /\.(?:drawio|dio)(?:\.xml)?$/i.test(path)

const ANSWER_MS = 15_000

interface DiagramFileProps {
  readonly file: OpenFile
  readonly onShowText: () => void
}

/** A diagram of draw.io. Its viewer lives in a frame that reaches nothing, and says whether it could draw it. */
export function DiagramFile({ file, onShowText }: DiagramFileProps) {
  const t = useText()
  useStore(file)
  const { relPath } = file.place
  const frame = useRef<HTMLIFrameElement>(null)
  const [isLoaded, setLoaded] = useState(false)
  const [refused, setRefused] = useState<string>()
  const source = file.currentText()

  useEffect(() => {
    const viewer = frame.current?.contentWindow
    if (!isLoaded || !viewer) return
    const fail = (problem: string) => {
      createPageLogger('files').warn('a diagram could not be drawn', { relPath, problem })
      setRefused(source)
      // The empty state unmounts the frame, so a later text has to wait until the new frame has
      // loaded.
      setLoaded(false)
    }
    const timer = setTimeout(() => fail('failed to load drawio viewer-static.min.js'), ANSWER_MS)
    const hear = ({ source: sender, data }: MessageEvent<unknown>) => {
      // Other windows can post messages here too, so only records sent by this frame count.
      if (sender !== viewer || !isRecord(data)) return
      // An answer of this frame without a problem is enough to stop the timer.
      clearTimeout(timer)
      const problem = textOf(data.problem)
      if (problem) fail(problem)
    }
    addEventListener('message', hear)
    // The frame has no origin that could be named.
    viewer.postMessage({ source }, '*')
    return () => {
      clearTimeout(timer)
      removeEventListener('message', hear)
    }
  }, [isLoaded, relPath, source])

  if (refused === source) {
    return (
      <EmptyState
        icon={<Workflow size={24} />}
        title={t('ccAgent.workdirBrowse.diagram.failed')}
        actions={<Button onClick={onShowText}>{t('ccAgent.workdirBrowse.diagram.showText')}</Button>}
      />
    )
  }
  return (
    <iframe
      ref={frame}
      className={styles.diagram}
      title={shownName(relPath)}
      src={DIAGRAM_VIEWER_PREFIX}
      sandbox="allow-scripts"
      onLoad={() => setLoaded(true)}
    />
  )
}
