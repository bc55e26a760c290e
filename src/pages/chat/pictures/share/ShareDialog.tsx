import { Copy, Download } from 'lucide-react'
import { useEffect, useState } from 'react'
import { copyPicture, savePicture } from '../../../common/pictures/givePicture'
import { createPageLogger } from '../../../log'
import { useText } from '../../../texts'
import { Button } from '../../../ui/Button'
import { Dialog } from '../../../ui/Dialog'
import { Spinner } from '../../../ui/Spinner'
import { useDialogExit } from '../../../ui/useDialogExit'
import { drawAnswer } from './drawAnswer'
import styles from './share.module.css'

const log = createPageLogger('renderer/share-image')

interface ShareDialogProps {
  readonly answer: HTMLElement
  readonly onClosed: () => void
}

/** Shows the picture before it leaves the app. */
export function ShareDialog({ answer, onClosed }: ShareDialogProps) {
  const t = useText()
  const exit = useDialogExit()
  const [drawing, setDrawing] = useState<{ readonly picture: Blob; readonly src: string } | 'failed'>()
  useEffect(() => {
    let src = ''
    let isCurrent = true
    drawAnswer(answer).then(
      (picture) => {
        if (!isCurrent) return
        src = URL.createObjectURL(picture)
        setDrawing({ picture, src })
      },
      (failure) => {
        log.warn('an answer could not be drawn', failure)
        if (isCurrent) setDrawing('failed')
      },
    )
    return () => {
      isCurrent = false
      URL.revokeObjectURL(src)
    }
  }, [answer])
  const picture = typeof drawing === 'object' ? drawing.picture : undefined
  const read = async () => picture ?? Promise.reject(new Error('there is no picture yet'))
  return (
    <Dialog
      exit={exit}
      title={t('media.share.title')}
      description={t('media.share.hint')}
      width={760}
      onDismissed={onClosed}
      actions={
        picture && (
          <>
            <Button icon={<Download size={14} />} onClick={() => void savePicture(read, t('media.share.fileName'))}>
              {t('media.picture.save')}
            </Button>
            <Button variant="primary" icon={<Copy size={14} />} onClick={() => void copyPicture(read)}>
              {t('media.picture.copy')}
            </Button>
          </>
        )
      }
    >
      <div className={styles.preview} aria-live="polite">
        {drawing === undefined && <Spinner size={18} />}
        {drawing === 'failed' && <p>{t('media.share.failed')}</p>}
        {typeof drawing === 'object' && <img src={drawing.src} alt={t('media.share.title')} />}
      </div>
    </Dialog>
  )
}
