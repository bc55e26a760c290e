/*
 * Fills the shared question about unsaved work with the texts for closing a tab, and passes on the
 * save of that work and the answer, where true means that the tab may close.
 */
import { UnsavedQuestion } from '../../common/UnsavedQuestion'
import { visibleText } from '../../common/visibleText'
import type { UnsavedWork } from '../../rightPanels'
import { useText } from '../../texts'

interface CloseQuestionProps {
  readonly work: UnsavedWork
  readonly onAnswer: (mayClose: boolean) => void
}

/** Asked before a tab closes whose text isn't saved. */
export function CloseQuestion({ work: { name, save }, onAnswer }: CloseQuestionProps) {
  const t = useText()
  return (
    <UnsavedQuestion
      text={t('rightSidebar.tabs.unsavedText', { name: visibleText(name) })}
      goOnText={t('rightSidebar.tabs.closeUnsaved')}
      saveText={t('rightSidebar.tabs.saveAndClose')}
      save={save}
      onAnswer={onAnswer}
    />
  )
}
