import type { ScheduleRecord } from '@marnu/maker-shared/schedules'
import { useText } from '../../texts'
import { ExactText, SubjectBox } from '../interactions/SubjectBox'
import styles from './schedules.module.css'
import { describeRuns } from './scheduleWords'

/** All that a run would do, for whoever has not written it: nothing in it can hide. */
export function ScheduleWork({ schedule }: { readonly schedule: ScheduleRecord }) {
  const t = useText()
  const { preRunHook, prompt } = schedule
  return (
    <>
      {describeRuns(t, schedule)}
      <SubjectBox>
        {preRunHook && (
          <>
            <p className={styles.part}>{t('schedules.form.check')}</p>
            <ExactText text={preRunHook.command} language="sh" />
          </>
        )}
        <p className={styles.part}>{t('schedules.form.prompt')}</p>
        <ExactText text={prompt} language="" />
      </SubjectBox>
    </>
  )
}
