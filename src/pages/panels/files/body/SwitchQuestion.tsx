/*
 * Puts the question about unsaved changes before a switch to another file. Saving goes through the
 * file itself, whose false, after a declined question or a failure, tells that the text isn't in
 * the file.
 */
import { UnsavedQuestion } from '../../../common/UnsavedQuestion'
import { visibleText } from '../../../common/visibleText'
import { useText } from '../../../texts'
import type { OpenFile } from './OpenFile'

export interface PendingSwitch {
  readonly file: OpenFile
  /**
   * The path of the file to switch to, used only for the question's wording.
   */
  readonly target: string
  readonly answer: (mayGoAhead: boolean) => void
}

/** Asked before another file takes the place of one with changes. */
export function SwitchQuestion({ file, target, answer }: PendingSwitch) {
  const t = useText()
  return (
    <UnsavedQuestion
      text={t('ccAgent.workdirBrowse.confirmSwitchAway.descriptionSwitchFile', { path: visibleText(target) })}
      goOnText={t('ccAgent.workdirBrowse.confirmSwitchAway.tertiary')}
      saveText={t('ccAgent.workdirBrowse.confirmSwitchAway.saveAndSwitch')}
      save={() => file.save()}
      onAnswer={answer}
    />
  )
}
