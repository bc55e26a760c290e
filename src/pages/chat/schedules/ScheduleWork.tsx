/*
 * Shows what a schedule would do, as the body of the question that ScheduleRow asks before it
 * begins. First comes the description of its runs, then in one box the command of the check, if
 * there is one, and the prompt. ReadingEnd has to stay last in the box, so that its place is
 * behind both texts.
 */
import type { ScheduleRecord } from '@marnu/maker-shared/schedules'
import { useText } from '../../texts'
import { ReadingEnd } from '../../ui/ReadingEnd'
import { useReading } from '../../ui/useReading'
import { ExactText, SubjectBox } from '../interactions/SubjectBox'
import styles from './schedules.module.css'
import { describeRuns } from './scheduleWords'

/** All that a run would do, for whoever has not written it: nothing in it can hide. */
export function ScheduleWork({ schedule }: { readonly schedule: ScheduleRecord }) {
  const t = useText()
  const { preRunHook, prompt } = schedule
  const reading = useReading()
  return (
    <>
      {describeRuns(t, schedule)}
      <SubjectBox reading={reading}>
        {preRunHook && (
          <>
            <p className={styles.part}>{t('schedules.form.check')}</p>
            <ExactText text={preRunHook.command} language="sh" />
          </>
        )}
        <p className={styles.part}>{t('schedules.form.prompt')}</p>
        <ExactText text={prompt} language="" />
        <ReadingEnd />
      </SubjectBox>
    </>
  )
}
