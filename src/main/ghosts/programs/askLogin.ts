import { visibleText } from '@marnu/maker-shared/visibleText'
import type { ShellDialogs } from '../../../shell/types'
import { timeLimit } from '../../foundation/timeLimit'
import type { HostText } from '../../foundation/types'
import type { InstalledGhost } from '../types'
import { LOGIN_QUESTION_LIMIT_MS, LOGIN_REFUSAL_LASTS_MS } from './limits'

interface LoginQuestionDeps {
  readonly dialogs: Pick<ShellDialogs, 'showMessageBox'>
  /** Opens the user's own browser. */
  readonly openPage: (address: string) => Promise<unknown>
  readonly t: HostText
}

/** Asks before a program leads the user to a page: one question at a time, and none for a while after he has refused. */
export function createLoginQuestion({ dialogs, openPage, t }: LoginQuestionDeps) {
  const refusedAt = new Map<string, number>()
  let isAsking = false
  return async ({ key, manifest }: InstalledGhost, url: string): Promise<boolean> => {
    const isRefused = Date.now() - (refusedAt.get(key) ?? Number.NEGATIVE_INFINITY) < LOGIN_REFUSAL_LASTS_MS
    if (isAsking || isRefused) return false
    isAsking = true
    try {
      const answer = await dialogs.showMessageBox({
        type: 'question',
        message: t('settings.ghosts.login.question', { name: visibleText(manifest.name), host: new URL(url).hostname }),
        detail: t('settings.ghosts.login.detail'),
        // What closes the question stands first: that is what a key pressed too early takes.
        buttons: [t('settings.ghosts.login.refuse'), t('settings.ghosts.login.open')],
        ...{ cancelId: 0, mustBeRead: true, signal: timeLimit(LOGIN_QUESTION_LIMIT_MS) },
      })
      if (answer === 1) await openPage(url)
      else refusedAt.set(key, Date.now())
      return answer === 1
    } finally {
      isAsking = false
    }
  }
}
