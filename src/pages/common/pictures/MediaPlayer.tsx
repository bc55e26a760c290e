/*
 * Shows the browser's own controls for a sound or film, and a line with its name once the element
 * reports an error.
 */
import { VideoOff } from 'lucide-react'
import { useState } from 'react'
import { useText } from '../../texts'
import styles from './MediaPlayer.module.css'
import type { PlayedMedia } from './mediaKinds'

/** Plays sound or a film. The file is read as far as it is played. */
export function MediaPlayer({ kind, src, name }: PlayedMedia) {
  const t = useText()
  const [isBroken, setBroken] = useState(false)
  if (isBroken) {
    return (
      <span className={styles.broken}>
        <VideoOff size={14} />
        {t('media.player.unavailable', { name })}
      </span>
    )
  }
  // Both elements share these. Neither shows the name by itself, so the label tells it to screen
  // readers.
  const attributes = {
    src,
    controls: true,
    preload: 'metadata',
    'aria-label': name,
    onError: () => setBroken(true),
  } as const
  return kind === 'video' ? (
    <video {...attributes} className={styles.video} />
  ) : (
    <audio {...attributes} className={styles.audio} />
  )
}
