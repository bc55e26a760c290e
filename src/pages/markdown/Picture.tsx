import { Image, ImageOff } from 'lucide-react'
import { createContext, type MouseEvent, useContext } from 'react'
import { openLink } from '../common/linkOpening'
import { useText } from '../texts'
import { Spinner } from '../ui/Spinner'
import { useMarkdownPlace } from './MarkdownContext'
import styles from './markdown.module.css'
import type { ShownPicture } from './markdownPictures'
import { openInBrowser, openPicture } from './shownFile'
import { forgive } from './unfinishedPictures'
import { type PictureSize, sizeOf, useLoading } from './useLoading'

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
  // For "remote" and "heavy" the returns below come before any img, so this component does not
  // load the source until draw has been called.
  const [status, fail, show, draw] = useLoading(src)
  const size = sizeOf(src)
  if (status === 'remote') return <RemotePicture picture={picture} onDraw={draw} />
  if (status === 'heavy') return <UndrawnPicture picture={picture} onDraw={draw} />
  // While the text is pending, a failure falls through to the content below, which then holds only
  // the spinner.
  if ((status === 'failed' || status === 'gone') && !isPending) {
    return (
      <span className={styles.imageMissing}>
        <ImageOff size={14} />
        {status === 'gone' && t('chat.imageMissing.gone')}
        {status === 'gone' && name && ': '}
        {name || (status === 'failed' && t('chat.imageMissing.unavailable'))}
      </span>
    )
  }
  // The img is already mounted, though hidden, while loading: its load event is what calls show.
  // Until then the spinner stands beside it.
  const isDrawn = status === 'loading' || status === 'shown'
  const content = (
    <>
      {status !== 'shown' && (
        <span role="img" aria-label={t('chat.imageMissing.loading')} className={styles.imageLoading}>
          <Spinner size={16} />
        </span>
      )}
      {isDrawn && (
        <img
          src={src}
          alt={name}
          referrerPolicy="no-referrer"
          hidden={status === 'loading'}
          style={size && sizeWithin(size, maxWidth, maxHeight)}
          onLoad={({ currentTarget }) => show(currentTarget)}
          onError={fail}
        />
      )}
    </>
  )
  // A button may not stand inside an anchor, and here the click has to reach the link.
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

/** In place of a picture that another computer has. */
export function RemotePicture({ picture, onDraw }: { readonly picture: ShownPicture; readonly onDraw: () => void }) {
  const t = useText()
  const { src, name } = picture
  const show = (event: MouseEvent) => {
    // It may stand in a link.
    event.preventDefault()
    // Otherwise the click handler of a surrounding link would still run and open its target.
    event.stopPropagation()
    onDraw()
  }
  return (
    <button type="button" className={styles.imageMissing} title={src} onClick={show}>
      <Image size={14} />
      {t('chat.picture.showFrom', { host: URL.canParse(src) ? new URL(src).host : src })}
      {name && `: ${name}`}
    </button>
  )
}

/** In place of a picture that could take the window down. */
function UndrawnPicture({ picture, onDraw }: { readonly picture: ShownPicture; readonly onDraw: () => void }) {
  const t = useText()
  const { src, name, path } = picture
  const open = () => {
    // If forgive returns false, the picture is not drawn here but opened elsewhere: by its path
    // where it has one, else by its address.
    if (forgive(src)) onDraw()
    else if (path) void openInBrowser(path)
    else void openLink(src)
  }
  return (
    <button type="button" className={styles.imageMissing} onClick={open}>
      <ImageOff size={14} />
      {t('chat.imageMissing.tooComplex')}
      {name && `: ${name}`}
    </button>
  )
}

/**
 * The width is the smallest of three limits, and the height follows from the ratio. 2400 by 1200
 * within 1200 by 480 gives min(2400, 1200, 960) = 960, so 480 high. A small picture is never
 * enlarged.
 */
const sizeWithin = ({ width, height }: PictureSize, maxWidth: number, maxHeight: number) => ({
  width: Math.min(width, maxWidth, (maxHeight * width) / height),
  aspectRatio: `${width} / ${height}`,
})
