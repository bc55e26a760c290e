/*
 * Shows the old and the new picture of a changed file side by side, each with its dimensions and
 * file size. One request through usePreview brings both sides, and either may be absent. While it
 * runs or when it fails, a spinner or a note takes their place.
 */
import { LruMap } from '@marnu/maker-shared/boundedMap'
import type { ImagePreview, ImageSide } from '@marnu/maker-shared/channels'
import type { ReviewFileDiff } from '@marnu/maker-shared/diffs/fileDiff'
import { useState } from 'react'
import { bridgeOf } from '../../../host'
import { sizeLabel } from '../../../sizeLabels'
import { currentLocale, useText } from '../../../texts'
import styles from './previews.module.css'
import { Reading } from './Reading'
import { type PreviewPlace, usePreview } from './usePreview'

/**
 * Pictures need a map of their own: the key in usePreview does not say what kind of preview it
 * stands for, so a shared map could hand back a document's answer.
 */
const known = new LruMap<string, ImagePreview>(16)

/** A picture as it was beside the one that took its place. */
export function PicturePreview({ diff, place }: { readonly diff: ReviewFileDiff; readonly place: PreviewPlace }) {
  const t = useText()
  const preview = usePreview(known, place, diff, bridgeOf(place.sessionId).review.imagePreview)
  if (preview === 'reading') return <Reading />
  if (preview === 'failed') return <p className={styles.note}>{t('rightSidebar.review.preview.failed')}</p>
  const { old, new: now } = preview.answer
  // With one side only, that side stands alone; the note is for when there is neither.
  if (!old && !now) return <p className={styles.note}>{t('rightSidebar.review.note.binary')}</p>
  return (
    <div className={styles.sides}>
      {old && <Side side={old} name={t('rightSidebar.review.preview.before')} kind="old" />}
      {now && <Side side={now} name={t('rightSidebar.review.preview.after')} kind="new" />}
    </div>
  )
}

function Side({ side, name, kind }: { readonly side: ImageSide; readonly name: string; readonly kind: string }) {
  const t = useText()
  // The dimensions are known only once the browser has loaded the picture, so the caption leaves
  // them out until then.
  const [size, setSize] = useState('')
  return (
    <figure className={styles.side} data-kind={kind}>
      <figcaption className={styles.caption}>
        <strong>{name}</strong>
        {size && <span>{size}</span>}
        {side.size !== null && <span>{shortSize(side.size)}</span>}
      </figcaption>
      {side.dataUrl ? (
        <img
          src={side.dataUrl}
          alt={name}
          className={styles.picture}
          onLoad={({ currentTarget: { naturalWidth, naturalHeight } }) => setSize(`${naturalWidth} × ${naturalHeight}`)}
        />
      ) : (
        <p className={styles.note}>{t('rightSidebar.review.preview.missing')}</p>
      )}
    </figure>
  )
}

/** Most pictures in a repository are small. */
function shortSize(bytes: number): string {
  // Below 1,048,576 bytes the size is rounded to units of 1024 and is at least 1: 300 bytes give
  // 1, 1,536 bytes give 2.
  if (bytes >= 2 ** 20) return sizeLabel(bytes)
  const amount = Math.max(1, Math.round(bytes / 1024))
  return new Intl.NumberFormat(currentLocale(), { style: 'unit', unit: 'kilobyte' }).format(amount)
}
