import { Image, ImageDown } from 'lucide-react'
import { useEffect, useId, useState } from 'react'
import { copyPicture, savePicture } from '../common/pictures/givePicture'
import { renderSvgToPng } from '../common/pictures/renderNodeToPng'
import { useIsDarkTheme } from '../common/theme/useIsDarkTheme'
import { useText } from '../texts'
import { IconButton } from '../ui/IconButton'
import { CodeFrame } from './CodeBlock'
import styles from './code.module.css'
import { type Drawing, drawDiagram } from './drawDiagram'

/** Smaller than this its words are hard to read: then it scrolls. */
const SMALLEST = 0.7

/** A diagram, drawn once its text is complete; its source where it can't be drawn. */
export function Diagram({ code, isGrowing }: { readonly code: string; readonly isGrowing: boolean }) {
  const t = useText()
  const isDark = useIsDarkTheme()
  const id = `diagram${useId().replace(/\W/g, '')}`
  const [drawing, setDrawing] = useState<Drawing | 'failed' | null>(null)
  useEffect(() => {
    if (isGrowing) return
    let isCurrent = true
    drawDiagram(id, code, isDark).then(
      (drawn) => isCurrent && setDrawing(drawn),
      () => isCurrent && setDrawing('failed'),
    )
    return () => {
      isCurrent = false
    }
  }, [id, code, isDark, isGrowing])
  const isDrawn = drawing !== null && drawing !== 'failed'
  return (
    <CodeFrame
      title={drawing === 'failed' ? t('chat.diagram.failed') : 'mermaid'}
      code={code}
      actions={isDrawn && <DiagramButtons drawing={drawing} />}
    >
      {isDrawn ? (
        // An image runs no scripts and loads nothing, whatever the diagram's text held.
        <div className={styles.diagramFrame}>
          <img
            className={styles.diagram}
            src={drawing.url}
            width={drawing.width}
            style={{ minWidth: drawing.width * SMALLEST }}
            alt={t('chat.diagram.label')}
          />
        </div>
      ) : (
        <pre className={styles.code}>
          <code>{code}</code>
        </pre>
      )}
    </CodeFrame>
  )
}

/** Gives the diagram away as a picture, on the ground that it has here. */
function DiagramButtons({ drawing }: { readonly drawing: Drawing }) {
  const t = useText()
  const read = () => {
    const background = getComputedStyle(document.documentElement).getPropertyValue('--surface-sunken').trim()
    return renderSvgToPng(drawing.url, { ...drawing, background })
  }
  return (
    <>
      <IconButton label={t('media.picture.copy')} icon={<Image size={14} />} onClick={() => void copyPicture(read)} />
      <IconButton
        label={t('media.picture.save')}
        icon={<ImageDown size={14} />}
        onClick={() => void savePicture(read, t('chat.diagram.label'))}
      />
    </>
  )
}
