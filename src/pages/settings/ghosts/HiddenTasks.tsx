import { useCallback } from 'react'
import { useNavigate } from 'react-router'
import { sessionPath } from '../../common/places'
import { tellFailure } from '../../common/tellFailure'
import { useHostAnswer } from '../../common/useHostAnswer'
import { visibleText } from '../../common/visibleText'
import { hostBridge } from '../../host'
import { useText } from '../../texts'
import { Button } from '../../ui/Button'
import { SettingGroup, SettingRow } from '../../ui/SettingRow'

/** Older ones are found once all are in the list of sessions. */
const MAX_SHOWN = 10

interface HiddenTasksProps {
  readonly ghostKey: string
  /** None is hidden any more, and the button that did it is gone. */
  readonly onRevealed: () => void
}

/** What agents do for a plug-in in sessions that no list shows. The user can look in and stop them there. */
export function HiddenTasks({ ghostKey, onRevealed }: HiddenTasksProps) {
  const t = useText()
  const navigate = useNavigate()
  const { answer: tasks = [], read } = useHostAnswer(
    useCallback(() => hostBridge.ghostJobs.listHiddenTasks(ghostKey), [ghostKey]),
  )
  if (!tasks.length) return null
  const reveal = async () => {
    await tellFailure(() => hostBridge.ghostJobs.revealTasks(ghostKey))
    await read()
    onRevealed()
  }
  return (
    <SettingGroup title={t('settings.ghosts.tasks.hidden')} hint={t('settings.ghosts.tasks.hiddenHint')}>
      {tasks.slice(0, MAX_SHOWN).map(({ taskId, title }) => (
        <SettingRow key={taskId} label={visibleText(title)}>
          {(label) => (
            <Button aria-describedby={label} onClick={() => void navigate(sessionPath(taskId))}>
              {t('settings.ghosts.tasks.open')}
            </Button>
          )}
        </SettingRow>
      ))}
      <Button variant="quiet" onClick={() => void reveal()}>
        {t('settings.ghosts.tasks.reveal')}
      </Button>
    </SettingGroup>
  )
}
