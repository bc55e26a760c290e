/*
 * Draws the notes of one version, and a placeholder for the time before they are there or when
 * they can't be loaded. Notes come in two shapes: topics with running text, or sections with lists
 * of items grouped by author. Neither view loads anything itself; the caller picks between them
 * and passes in the data, the state and what a retry does.
 */
import type { ReleaseNotes, ReleaseSection, ReleaseTopic } from '@marnu/maker-shared/channels'
import { Wrench, Zap } from 'lucide-react'
import { type Translate, useText } from '../../texts'
import { Button } from '../../ui/Button'
import { Spinner } from '../../ui/Spinner'
import styles from './releaseNotes.module.css'

/** What is new in one version. */
export function ReleaseNotesView({ notes, locale }: { readonly notes: ReleaseNotes; readonly locale: string }) {
  const t = useText()
  // Topics go first: with even one of them the sections are left out, and without any the intro is
  // left out too. Sections without items are dropped, so no heading stands alone.
  const { version, date, intro, topics, sections, contributors } = notes
  return (
    <article className={styles.notes} data-selectable>
      <header className={styles.header}>
        <span className={styles.badge}>v{version}</span>
        <time dateTime={date}>{formatDate(date, locale)}</time>
      </header>
      {topics.length ? (
        <>
          {intro && <p>{intro}</p>}
          {topics.map((topic) => (
            <Topic key={topic.title} topic={topic} />
          ))}
        </>
      ) : (
        sections
          .filter(({ items }) => items.length)
          .map((section) => <Section key={section.title} section={section} t={t} />)
      )}
      {contributors.length > 0 && (
        <p className={styles.thanks}>
          {t('update.notice.thanksTo')} {contributors.join(' · ')}
        </p>
      )}
    </article>
  )
}

function Topic({ topic: { emoji, title, contributors, text } }: { readonly topic: ReleaseTopic }) {
  return (
    <section>
      <h3 className={styles.title}>
        {emoji && <span aria-hidden>{emoji}</span>}
        {title}
      </h3>
      {contributors.length > 0 && <p className={styles.author}>{contributors.join(' · ')}</p>}
      <p>{text}</p>
    </section>
  )
}

/**
 * Titles as they come in the notes, with the translated text and the icon for each. The match is
 * exact, so 'bug fixes' in small letters would keep its own wording and get the default icon.
 */
const KNOWN_TITLES = {
  'Bug Fixes': { key: 'update.notice.bugFixes', Icon: Wrench },
  'New Features': { key: 'update.notice.newFeatures', Icon: Zap },
} as const

function Section({ section: { title, items }, t }: { readonly section: ReleaseSection; readonly t: Translate }) {
  // Looks through the own entries instead of indexing by title, since a title such as
  // 'constructor' would otherwise find an inherited member.
  const known = Object.entries(KNOWN_TITLES).find(([name]) => name === title)?.[1]
  const Icon = known?.Icon ?? Zap
  // A set keeps the order of first appearance: items by Ann, Bob and Ann give the groups Ann, Bob,
  // with both of Ann's items in the first. Items without an author form a group with no name above
  // it.
  const authors = [...new Set(items.map(({ author }) => author))]
  return (
    <section>
      <h3 className={styles.title}>
        <Icon size={14} />
        {known ? t(known.key) : title}
      </h3>
      {authors.map((author) => (
        <div key={author}>
          {author && <p className={styles.author}>{author}</p>}
          <ul className={styles.items}>
            {items
              .filter((item) => item.author === author)
              .map(({ text }) => (
                <li key={text}>{text}</li>
              ))}
          </ul>
        </div>
      ))}
    </section>
  )
}

function formatDate(date: string, locale: string): string {
  // A plain day is parsed as midnight UTC. Formatting it in UTC too keeps the day; in a zone
  // behind UTC, local time would show the day before. Text that can't be parsed is shown
  // unchanged.
  const time = Date.parse(date)
  // A day without a time is one everywhere.
  return Number.isNaN(time)
    ? date
    : new Intl.DateTimeFormat(locale, { dateStyle: 'long', timeZone: 'UTC' }).format(time)
}

interface ReleaseNotesPlaceholderProps {
  readonly version: string
  readonly isLoading: boolean
  /**
   * Counts only once loading is over. With both flags false, just the version badge is left.
   */
  readonly isError: boolean
  /**
   * Without it the error text stands alone, with no button.
   */
  readonly onRetry?: () => void
}

/** Stands where the notes will, so that nothing jumps when they come. */
export function ReleaseNotesPlaceholder({ version, isLoading, isError, onRetry }: ReleaseNotesPlaceholderProps) {
  const t = useText()
  return (
    <div className={styles.placeholder}>
      <span className={styles.badge}>v{version}</span>
      {isLoading && (
        <p role="status" className={styles.state}>
          <Spinner size={14} /> {t('update.notice.loading')}
        </p>
      )}
      {!isLoading && isError && (
        <>
          <p role="alert">{t('update.notice.loadFailed')}</p>
          {onRetry && <Button onClick={onRetry}>{t('update.notice.retry')}</Button>}
        </>
      )}
    </div>
  )
}
