/*
 * Connects plug-ins with the user in two ways: notices appear as short messages in the main
 * window, and questions open a dialog in the window they name. A question goes through `ask`, and
 * the answer travels back to the host under its request id. Until then its entry in `open` lets
 * the host withdraw the dialog. Text from plug-ins passes `visibleText` before it is shown.
 */
import type { GhostNotice, GhostQuestion } from '@marnu/maker-shared/channels'
import { useEffect } from 'react'
import { showFailure } from '../common/tellFailure'
import { visibleText } from '../common/visibleText'
import { hostBridge } from '../host'
import { translate } from '../texts'
import { confirm } from '../ui/confirm'
import { notices } from '../ui/notices'
import { isMainWindow } from './boot/isMainWindow'

/** Shows what plug-ins say and ask. Their names stand beside it, so that nobody takes it for the app's own words. */
export function useGhostNews(): void {
  useEffect(() => {
    const { ghostJobs } = hostBridge
    // Request ids of the questions still waiting, each with the call that withdraws its dialog. An
    // id that isn't here, as after an answer, makes a dismissal do nothing.
    const open = new Map<string, () => void>()
    const stops = [
      ghostJobs.onNotice((notice) => {
        // Once, and where the user is sure to find it.
        if (isMainWindow) notices.show({ tone: notice.tone, text: wordsOf(notice) })
      }),
      ghostJobs.onQuestion((question) => {
        const { requestId, windowId } = question
        // The other windows drop the question without answering it, so that one request gets no
        // second answer from them.
        if (windowId !== hostBridge.windowId) return
        const withdrawn = new AbortController()
        open.set(requestId, () => withdrawn.abort())
        ask(question, withdrawn.signal)
          .then((confirmed) => ghostJobs.answerQuestion(requestId, confirmed))
          .catch(showFailure)
          .finally(() => open.delete(requestId))
      }),
      ghostJobs.onQuestionDismissed(({ requestId }) => open.get(requestId)?.()),
    ]
    return () => {
      for (const stop of stops) stop()
    }
  }, [])
}

function wordsOf(notice: GhostNotice): string {
  const name = visibleText(notice.name)
  if ('text' in notice) return translate('ghostNews.said', { name, text: visibleText(notice.text) })
  // The order matters: `textArgs` may replace the empty `name`, but `ghost` comes last, so that no
  // argument can take the place of the plug-in's name.
  return translate(`ghostNews.${notice.textKey}`, { name: '', ...notice.textArgs, ghost: name })
}

function ask(question: GhostQuestion, withdrawn: AbortSignal): Promise<boolean> {
  const name = visibleText(question.name)
  if (question.kind === 'tasks') {
    return confirm({
      title: translate('ghostNews.tasks.title', { name }),
      description: translate('ghostNews.tasks.text'),
      confirmText: translate('ghostNews.tasks.allow'),
      cancelText: translate('ghostNews.tasks.refuse'),
      mustBeRead: true,
      withdrawn,
    })
  }
  // A button label with nothing left after `visibleText` falls back to the app's own yes or no.
  const { body, confirmText, cancelText, isDangerous } = question
  return confirm({
    title: translate('ghostNews.asks', { name }),
    description: <span style={{ whiteSpace: 'pre-line' }}>{visibleText(body)}</span>,
    confirmText: visibleText(confirmText) || translate('ghostNews.yes'),
    cancelText: visibleText(cancelText) || translate('ghostNews.no'),
    destructive: isDangerous,
    mustBeRead: isDangerous,
    withdrawn,
  })
}
