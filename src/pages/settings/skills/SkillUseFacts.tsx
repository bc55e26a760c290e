/*
 * Asks the host for the use of one skill and puts it into one or two sentences. The answer decides
 * how much appears: nothing before it has arrived, a single line when there was no use, otherwise
 * the counts and, where both sides exist, a comparison of the present text with the former.
 */
import { useCallback } from 'react'
import { useHostAnswer } from '../../common/useHostAnswer'
import { hostBridge } from '../../host'
import { currentLocale, useText } from '../../texts'
import styles from './skills.module.css'

/** How agents have used a skill of late, and whether its present text serves them better. */
export function SkillUseFacts({ name }: { readonly name: string }) {
  const t = useText()
  // Stays the same function until the name changes, so that the hook isn't handed a new question
  // in every render.
  const ask = useCallback(() => hostBridge.skills.readUse(name), [name])
  const { answer: use } = useHostAnswer(ask)
  if (!use) return null
  const { uses, days, latest, usesOfText, comparison } = use
  // Without a latest use there is no date to show, so this must come before the date is formatted.
  if (latest === undefined) return <p className={styles.intro}>{t('skills.use.none', { days })}</p>
  const locale = currentLocale()
  // At most one decimal, so 3.14 calls read as 3.1 in English. The percent format takes fractions:
  // 0.25 becomes 25%.
  const number = new Intl.NumberFormat(locale, { maximumFractionDigits: 1 })
  const percent = new Intl.NumberFormat(locale, { style: 'percent' })
  // Without a comparison both are undefined, and its paragraph is left out.
  const { current, former } = comparison ?? {}
  return (
    <div className={styles.intro}>
      <p>
        {t('skills.use.uses', { count: uses, days, date: new Date(latest).toLocaleDateString(locale) })}{' '}
        {usesOfText < uses && t('skills.use.usesOfText', { count: usesOfText })}
      </p>
      {current && former && (
        <p>
          {t('skills.use.comparison', {
            calls: number.format(current.toolCalls),
            formerCalls: number.format(former.toolCalls),
            failed: percent.format(current.failedCommands),
            formerFailed: percent.format(former.failedCommands),
          })}
        </p>
      )}
    </div>
  )
}
