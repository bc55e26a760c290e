import type { HubReviewReport, HubSkill, SkillRefusal } from '@marnu/maker-shared/channels'
import { useEffect, useState } from 'react'
import { visibleText } from '../../../common/visibleText'
import { hostBridge } from '../../../host'
import { useText } from '../../../texts'
import styles from '../skills.module.css'

/** Why a version of the user isn't there for others yet. */
export function ReviewReport({ skill }: { readonly skill: HubSkill }) {
  const t = useText()
  const [report, setReport] = useState<HubReviewReport | SkillRefusal>()
  const { name, scope } = skill

  useEffect(() => {
    let isGone = false
    hostBridge.skillhub.getScanStatus(name, scope).then(
      (answer) => !isGone && setReport(answer),
      () => !isGone && setReport({ ok: false, failure: 'unreachable' }),
    )
    return () => {
      isGone = true
    }
  }, [name, scope])

  const review = (report?.ok && report.review) || skill.review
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
      {report && !report.ok && <p>{t('skills.hub.reviewUnknown')}</p>}
    </div>
  )
}
