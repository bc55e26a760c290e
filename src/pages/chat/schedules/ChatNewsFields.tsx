import type { RunNewsPlaces } from '@marnu/maker-shared/im'
import { useEffect, useState } from 'react'
import { hostBridge } from '../../host'
import { inUse } from '../../stores/inUse'
import { useText } from '../../texts'
import { Checkbox } from '../../ui/Checkbox'
import { useStore } from '../../ui/useStore'
import type { ScheduleForm } from './scheduleForm'

interface ChatNewsFieldsProps {
  readonly form: ScheduleForm
  readonly onChange: (part: Partial<ScheduleForm>) => void
}

/** Chats that hear of the runs, too: those that the user has connected, and those that were chosen before. */
export function ChatNewsFields({ form: { inFeishu, inWecomGroup }, onChange }: ChatNewsFieldsProps) {
  const t = useText()
  const { chats } = useStore(inUse())
  const [places, setPlaces] = useState<RunNewsPlaces>()
  useEffect(() => {
    if (chats) hostBridge.im.getRunNewsPlaces().then(setPlaces, () => {}) // then there is nothing to choose
  }, [chats])
  return (
    <>
      {(places?.feishu || inFeishu) && (
        <Checkbox
          label={t('schedules.form.inFeishu')}
          checked={inFeishu}
          onCheckedChange={(isOn) => onChange({ inFeishu: isOn })}
        />
      )}
      {(places?.wecomGroup || inWecomGroup) && (
        <Checkbox
          label={t('schedules.form.inWecomGroup')}
          checked={inWecomGroup}
          onCheckedChange={(isOn) => onChange({ inWecomGroup: isOn })}
        />
      )}
    </>
  )
}
