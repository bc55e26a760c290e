import { randomUUID } from 'node:crypto'
import { ghostChannels } from '@marnu/maker-shared/channels'
import type { AppWindow } from '../../../shell/types'
import type { Router } from '../../foundation/router'
import { createStops } from '../../foundation/stops'
import type { GhostConsentPrompt } from '../installed'

/** Who has left the computer finds a window without a question. */
const ANSWER_MS = 30 * 60_000

interface Question {
  readonly window: AppWindow
  readonly answer: (isAgreed: boolean) => void
  readonly withdraw: (reason: string) => void
}

/** What the user is asked before a plug-in is installed or gets more rights: in the window that wants it, and nowhere else. */
export function createConsentQuestions({ pushTo }: Pick<Router, 'pushTo'>) {
  const { onConsentRequested, onConsentDismissed } = ghostChannels.ghosts
  const open = new Map<string, Question>()

  const promptIn =
    (window: AppWindow): GhostConsentPrompt =>
    (request) =>
      new Promise((resolve, reject) => {
        if (!window.isAlive()) return reject(new Error('窗口已关闭'))
        const requestId = randomUUID()
        const stops = createStops()
        stops.add(() => open.delete(requestId))
        const withdraw = (reason: string) => {
          stops.dispose()
          pushTo(window, onConsentDismissed, { requestId })
          reject(new Error(reason))
        }
        const timer = setTimeout(withdraw, ANSWER_MS, 'nobody has answered')
        stops.add(
          () => clearTimeout(timer),
          window.on('closed', () => withdraw('窗口已关闭')),
          // Its page has loaded anew and knows nothing of the question.
          window.on('ready', () => withdraw('the page has gone')),
        )
        const answer = (isAgreed: boolean) => {
          stops.dispose()
          resolve(isAgreed)
        }
        open.set(requestId, { window, answer, withdraw })
        pushTo(window, onConsentRequested, { requestId, ...request })
      })

  return {
    promptIn,
    /** False: nobody waits for this answer of this window. */
    resolve(window: AppWindow, requestId: string, isAgreed: boolean): boolean {
      const question = open.get(requestId)
      if (question?.window.id !== window.id) return false
      question.answer(isAgreed)
      return true
    },
    dispose() {
      for (const { withdraw } of [...open.values()]) withdraw('the data owner has left')
    },
  }
}
