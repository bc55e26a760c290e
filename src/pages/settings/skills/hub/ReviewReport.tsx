/*
 * Asks the hub for the state of a review and lists its reason and findings. Until the answer is
 * there, or when it can't be had, the review state that came with the skill is shown.
 */
import type { HubSkill } from '@marnu/maker-shared/channels'
import { useCallback } from 'react'
import { useHostAnswer } from '../../../common/useHostAnswer'
import { visibleText } from '../../../common/visibleText'
import { hostBridge } from '../../../host'
import { useText } from '../../../texts'
import styles from '../skills.module.css'

/** Why a version of the user isn't there for others yet. */
export function ReviewReport({ skill }: { readonly skill: HubSkill }) {
  const t = useText()
  const { name, scope } = skill
  // The same function as long as name and scope stay the same, though the skill may be a new
  // object at each render.
  const ask = useCallback(() => hostBridge.skillhub.getScanStatus(name, scope), [name, scope])
  const { answer: report, failure } = useHostAnswer(ask)
  const review = (report?.ok && report.review) || skill.review
  // The reason comes first, if there is one, then the findings in the order of the report.
  const said = report?.ok ? [...(report.reason ? [report.reason] : []), ...report.findings] : []
  return (
    <div role="status">
      {review && <p>{t(`skills.hub.reviewTexts.${review}`)}</p>}
      {said.length > 0 && (
        <ul className={styles.wishes}>
          {said.map((line) => (
            <li key={line}>{visibleText(line)}</li>
          ))}
        </ul>
      )}
      {(failure || report?.ok === false) && <p>{t('skills.hub.reviewUnknown')}</p>}
    </div>
  )
}
