import { ImageOff } from 'lucide-react'
import { useState } from 'react'
import { useText } from '../../texts'
import { Spinner } from '../../ui/Spinner'
import styles from './markdown.module.css'

type Status = 'loading' | 'shown' | 'failed'

/** A picture with a place of its own until it is there. The server that has it learns nothing about this app. */
export function MarkdownImage({ src, alt }: { readonly src: string; readonly alt: string }) {
  const t = useText()
  const [status, setStatus] = useState<Status>('loading')
  if (status === 'failed') {
    return (
      <span className={styles.imageMissing}>
        <ImageOff size={14} />
        {alt || t('chat.imageMissing.unavailable')}
      </span>
    )
  }
  return (
    <span className={styles.imageFrame} data-loading={status === 'loading' || undefined}>
      {status === 'loading' && (
        <span role="status" aria-label={t('chat.imageMissing.loading')} className={styles.imageLoading}>
          <Spinner size={16} />
        </span>
      )}
      <img
        src={src}
        alt={alt}
        referrerPolicy="no-referrer"
        onLoad={() => setStatus('shown')}
        onError={() => setStatus('failed')}
      />
    </span>
  )
}
