/*
 * Carries out the two update actions a user can start: looking for a new version, and restarting
 * into one that is ready. Both run inside tellFailure and report through notices. A check that
 * finds a version ready also pins the shared update prompt, so that busy work no longer holds it
 * back.
 */
import type { UpdateCheckResult } from '@marnu/maker-shared/channels'
import { hostBridge } from '../../host'
import type { Translate } from '../../texts'
import { confirm } from '../../ui/confirm'
import { notices } from '../../ui/notices'
import { tellFailure } from '../tellFailure'
import { updatePrompt } from './updatePrompt'

/**
 * Tone and text key for each result of a check; the tone is also the name of the method called on
 * notices.
 */
const NOTICES = {
  idle: ['success', 'titleBar.updateCheckToast.alreadyLatest'],
  downloading: ['warning', 'titleBar.updateCheckToast.downloading'],
  ready: ['success', 'titleBar.updateCheckToast.ready'],
  manifest_failed: ['error', 'titleBar.updateCheckToast.manifestFailed'],
  download_failed: ['error', 'titleBar.updateCheckToast.downloadFailed'],
  manual_download: ['warning', 'titleBar.updateCheckToast.manualDownload'],
} as const satisfies Readonly<Record<UpdateCheckResult, readonly ['success' | 'warning' | 'error', string]>>

/** Looks for a newer version and says what was found. */
export async function checkForUpdatesWithNotice(t: Translate): Promise<void> {
  await tellFailure(async () => {
    const { result } = await hostBridge.checkForUpdate()
    // A result that isn't in the table ends the check without a notice, where reading a pair from
    // it would throw.
    if (!Object.hasOwn(NOTICES, result)) return
    const [tone, key] = NOTICES[result]
    notices[tone](t(key))
    // Whoever has asked wants to see it, whatever is at work.
    if (result === 'ready') updatePrompt.restore({ pin: true })
  })
}

/**
 * Shared by all callers on the page, so a second click does nothing while the first is still
 * asking or restarting. The finally block frees it again, also after a refusal or a failure.
 */
let isRestarting = false

/** Installs what is ready. It asks first while something is at work. */
export async function restartForUpdate(t: Translate): Promise<void> {
  if (isRestarting) return
  isRestarting = true
  try {
    await tellFailure(async () => {
      const isBlocked = await hostBridge.isRelaunchBlocked()
      const question = {
        title: t('update.blocked.title'),
        description: t('update.blocked.text'),
        confirmText: t('update.blocked.confirm'),
        destructive: true,
      }
      if (isBlocked && !(await confirm(question))) return
      const notice = notices.loading(t('update.restarting'))
      // The loading notice goes away however the call ends. A failure can come as the answer,
      // which is told here, or as a rejection, which passes on to tellFailure.
      const failure = await hostBridge.relaunchForUpdate().finally(notice.dismiss)
      if (failure) notices.error(t('update.failed', { reason: failure.reason }))
    })
  } finally {
    isRestarting = false
  }
}
