/*
 * Shows a Markdown file rendered, either as one text or as the old one beside the new one. Each
 * text is read by itself through usePreview, which gives a waiting state, a failure or an answer.
 * Everything but a loaded answer ends in a spinner or a short note.
 */
import { LruMap } from '@marnu/maker-shared/boundedMap'
import type { MarkdownPreview } from '@marnu/maker-shared/channels'
import type { ReviewFileDiff } from '@marnu/maker-shared/diffs/fileDiff'
import { bridgeOf } from '../../../host'
import { Markdown, MarkdownPlaceProvider } from '../../../markdown'
import { useText } from '../../../texts'
import styles from './previews.module.css'
import { Reading } from './Reading'
import { type PreviewPlace, usePreview } from './usePreview'

/**
 * Shared by all document previews, so a file that is opened again need not be read again while its
 * answer is still among the 16 kept. The status is part of the key in usePreview, which keeps the
 * old side, asked for as deleted, apart from the new one.
 */
const known = new LruMap<string, MarkdownPreview>(16)

interface DocumentPreviewProps {
  readonly diff: ReviewFileDiff
  readonly place: PreviewPlace
  /** Room for the text as it was beside the text as it is. */
  readonly showsBoth: boolean
}

/** A Markdown file as its readers see it. */
export function DocumentPreview({ diff, place, showsBoth }: DocumentPreviewProps) {
  const t = useText()
  // An added or untracked file has no earlier text, so it gets a single view even where there is
  // room for two.
  const hadText = diff.status !== 'added' && diff.status !== 'untracked'
  if (!showsBoth || !hadText) return <Version diff={diff} place={place} />
  return (
    <div className={styles.sides}>
      {/* The host shows a deleted file as it was. */}
      <section className={styles.side} data-kind="old">
        <p className={styles.caption}>
          <strong>{t('rightSidebar.review.preview.before')}</strong>
        </p>
        <Version diff={{ ...diff, status: 'deleted' }} place={place} />
      </section>
      <section className={styles.side} data-kind="new">
        <p className={styles.caption}>
          <strong>{t('rightSidebar.review.preview.after')}</strong>
        </p>
        <Version diff={diff} place={place} />
      </section>
    </div>
  )
}

function Version({ diff, place }: Omit<DocumentPreviewProps, 'showsBoth'>) {
  const t = useText()
  const preview = usePreview(known, place, diff, bridgeOf(place.sessionId).review.markdownPreview)
  if (preview === 'reading') return <Reading />
  // A rejected request and an answer that is not loaded share this note; only too-large has its
  // own words.
  if (preview === 'failed' || preview.answer.state !== 'loaded') {
    const isTooLarge = preview !== 'failed' && preview.answer.state === 'too-large'
    return (
      <div className={styles.note}>
        <strong>{t('rightSidebar.review.richPreview.fallbackTitle')}</strong>
        <p>{t(isTooLarge ? 'rightSidebar.review.richPreview.tooLarge' : 'rightSidebar.review.preview.failed')}</p>
      </div>
    )
  }
  // The directory comes with the answer and becomes the working directory for the Markdown below.
  const { text, baseDir } = preview.answer
  return (
    <div className={styles.document}>
      <MarkdownPlaceProvider value={{ sessionId: place.sessionId, workingDir: baseDir }}>
        <Markdown text={text} />
      </MarkdownPlaceProvider>
    </div>
  )
}
