/*
 * Draws the media of one message. Content that reads as an order for generated media goes to
 * Ordered, which shows the player, the picture, the progress or the failure by the order's state.
 * Other content is tried as a picture from the agent, and draws nothing if it is none. Names,
 * reasons and provider names pass through visibleText before they are shown.
 */
import { type OrderedMedia, readOrderedMedia } from '@marnu/maker-shared/mediaResults'
import type { SessionMessage } from '@marnu/maker-shared/sessionRecords'
import { CircleAlert } from 'lucide-react'
import { useNavigate } from 'react-router'
import { MediaPlayer } from '../../../common/pictures/MediaPlayer'
import { mediaKindOf } from '../../../common/pictures/mediaKinds'
import { settingsPath } from '../../../common/settingsPath'
import { visibleText } from '../../../common/visibleText'
import { Picture, pictureAt, useMarkdownPlace } from '../../../markdown'
import { useText } from '../../../texts'
import { Button } from '../../../ui/Button'
import { Spinner } from '../../../ui/Spinner'
import { agentPicture } from '../model/toolPictures'
import styles from './generatedMedia.module.css'

/** A picture of an agent, or what a model has made or still makes. */
export function ShownMedia({ message }: { readonly message: SessionMessage }) {
  const { sessionId } = useMarkdownPlace()
  // The order is tried first, and agentPicture is asked only when the content is none.
  const ordered = readOrderedMedia(message.content)
  if (ordered) return <Ordered media={ordered} />
  const picture = agentPicture(message, sessionId)
  return picture ? <Picture picture={picture} /> : null
}

function Ordered({ media }: { readonly media: OrderedMedia }) {
  const t = useText()
  const { sessionId } = useMarkdownPlace()
  const name = visibleText(media.name)
  if (media.state === 'done') {
    const shown = pictureAt(media.url, name, sessionId)
    // The kind is read from the address, not from the order's own kind. Without a playable kind
    // the result is drawn as a picture.
    const played = mediaKindOf(media.url)
    if (shown && played) {
      return (
        <div className={styles.played}>
          <MediaPlayer kind={played} {...shown} />
        </div>
      )
    }
    // A finished order whose address gives no picture draws nothing, not even its name.
    return shown ? <Picture picture={shown} /> : null
  }
  const { state, kind } = media
  // There are texts for two kinds only, so whatever isn't an image is worded as a video.
  const what = kind === 'image' ? kind : 'video'
  // Still counted as running, but it waits for a provider, so it gets a way to the provider
  // settings instead of a spinner.
  if (state === 'running' && media.waitsFor !== undefined) return <Waiting name={name} provider={media.waitsFor} />
  return (
    <div className={styles.order}>
      {state === 'running' ? <Spinner size={14} /> : <CircleAlert size={14} className={styles.failed} />}
      <div>
        <p>{t(state === 'running' ? `media.generated.making.${what}` : `media.generated.failed.${what}`)}</p>
        {state === 'failed' && <p data-selectable>{visibleText(media.reason ?? t('media.generated.cutOff'))}</p>}
        <p className={styles.name}>{name}</p>
      </div>
    </div>
  )
}

/** The provider makes it, or has made it, and takes the key or login no more. */
function Waiting({ name, provider }: { readonly name: string; readonly provider: string }) {
  const t = useText()
  const navigate = useNavigate()
  return (
    <div className={styles.order}>
      <CircleAlert size={14} className={styles.waiting} />
      <div>
        <p>{t('media.generated.waits', { provider: visibleText(provider) })}</p>
        <p className={styles.name}>{name}</p>
        <Button size="small" className={styles.action} onClick={() => void navigate(settingsPath('providers'))}>
          {t('media.generated.openProviders')}
        </Button>
      </div>
    </div>
  )
}
