import { ImageOff } from 'lucide-react'
import { createContext, useContext, useEffect, useState } from 'react'
import { useText } from '../../texts'
import { Spinner } from '../../ui/Spinner'
import { openPicture } from './fileViewer'
import { useMarkdownPlace } from './MarkdownContext'
import styles from './markdown.module.css'
import type { ShownPicture } from './pictures'

interface PictureProps {
  readonly picture: ShownPicture
  readonly maxWidth?: number
  readonly maxHeight?: number
  /** The text around it still grows, and the file may still be written. */
  readonly isPending?: boolean
}

/** A click on a picture inside a link follows the link. */
export const InsideLink = createContext(false)

/** A picture of the conversation; it opens large. The server that has it learns nothing about this app. */
export function Picture({ picture, maxWidth = 1200, maxHeight = 480, isPending = false }: PictureProps) {
  const t = useText()
  const { src, name } = picture
  const { listPictures } = useMarkdownPlace()
  const isInsideLink = useContext(InsideLink)
  const [status, fail, show] = useLoading(src)
  const size = sizes.get(src)
  if (status === 'failed' && !isPending) {
    return (
      <span className={styles.imageMissing}>
        <ImageOff size={14} />
        {name || t('chat.imageMissing.unavailable')}
      </span>
    )
  }
  const content = (
    <>
      {status !== 'shown' && (
        <span role="status" aria-label={t('chat.imageMissing.loading')} className={styles.imageLoading}>
          <Spinner size={16} />
        </span>
      )}
      {status !== 'failed' && (
        <img
          src={src}
          alt={name}
          referrerPolicy="no-referrer"
          hidden={status === 'loading'}
          style={size && fit(size, maxWidth, maxHeight)}
          onLoad={({ currentTarget }) => show(currentTarget)}
          onError={fail}
        />
      )}
    </>
  )
  if (isInsideLink) return <span className={styles.imageFrame}>{content}</span>
  return (
    <button
      type="button"
      className={styles.imageFrame}
      aria-label={t('chat.picture.open', { name: name || t('chat.picture.title') })}
      onClick={() => openPicture(picture, listPictures?.())}
    >
      {content}
    </button>
  )
}

interface Size {
  readonly width: number
  readonly height: number
}

const MAX_SIZES = 500
/** So that a picture that comes into view again takes its place at once. */
const sizes = new Map<string, Size>()

/** A failed picture is tried again when the user comes back to the window or the network comes back. */
export function useLoading(src: string) {
  const [status, setStatus] = useState<'loading' | 'shown' | 'failed'>(sizes.has(src) ? 'shown' : 'loading')
  useEffect(() => {
    if (status !== 'failed') return
    const tryAgain = () => setStatus('loading')
    window.addEventListener('focus', tryAgain)
    window.addEventListener('online', tryAgain)
    return () => {
      window.removeEventListener('focus', tryAgain)
      window.removeEventListener('online', tryAgain)
    }
  }, [status])
  const show = ({ naturalWidth: width, naturalHeight: height }: HTMLImageElement) => {
    const [oldest] = sizes.keys()
    if (sizes.size >= MAX_SIZES && oldest !== undefined) sizes.delete(oldest)
    if (width && height) sizes.set(src, { width, height })
    setStatus('shown')
  }
  return [status, () => setStatus('failed'), show] as const
}

const fit = ({ width, height }: Size, maxWidth: number, maxHeight: number) => ({
  width: Math.min(width, maxWidth, (maxHeight * width) / height),
  aspectRatio: `${width} / ${height}`,
})
