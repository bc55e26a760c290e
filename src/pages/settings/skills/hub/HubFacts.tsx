/*
 * Joins the author, version, age, installs and review state of a skill into one line, leaving out
 * what is empty.
 */
import type { HubSkill } from '@marnu/maker-shared/channels'
import { timeAgo } from '../../../common/timeAgo'
import { visibleText } from '../../../common/visibleText'
import { currentLocale, useText } from '../../../texts'
import styles from '../skills.module.css'

/** Whose a skill is, and how it fares. */
export function HubFacts({ skill }: { readonly skill: HubSkill }) {
  const t = useText()
  const { authorName, latestVersion, publishedAt, downloads, review } = skill
  // A missing or zero count of downloads gives an empty string, which the filter below removes
  // together with its separator. With no author, no review and 0 downloads, at most the version
  // and the age remain.
  const facts = [
    visibleText(authorName ?? ''),
    t('skills.hub.version', { version: visibleText(latestVersion) }),
    timeAgo(Date.parse(publishedAt ?? ''), Date.now(), currentLocale()),
    downloads ? t('skills.hub.installs', { count: downloads }) : '',
    review ? t(`skills.hub.reviews.${review}`) : '',
  ]
  return <span className={styles.place}>{facts.filter(Boolean).join(' · ')}</span>
}
