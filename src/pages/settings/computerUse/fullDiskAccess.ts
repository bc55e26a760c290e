import type { HostBridge } from '@marnu/maker-shared/channels'
import type { Translate } from '../../texts'
import type { confirm } from '../../ui/confirm'

/** Where a system has a page for it. */
const FULL_DISK_ACCESS: Partial<Record<HostBridge['platform'], string>> = {
  darwin: 'x-apple.systempreferences:com.apple.preference.security?Privacy_AllFiles',
}

interface FullDiskAccessPrompt {
  readonly platform: HostBridge['platform']
  /** Without it the answer counts as yes. */
  readonly ask?: typeof confirm
  readonly t: Translate
  readonly openExternal: (address: string) => Promise<{ readonly success: boolean }>
  readonly onOpenFailed?: (failure: { readonly success: false }) => void
}

/** The system didn't let the app read the user's browser: leads to where he can allow it. */
export async function promptFullDiskAccessAfterReadDenied(prompt: FullDiskAccessPrompt): Promise<void> {
  const { platform, ask, t, openExternal, onOpenFailed } = prompt
  const isAgreed =
    !ask ||
    (await ask({
      title: t('settings.computerUse.realProfile.readDeniedTitle'),
      description: t('settings.computerUse.realProfile.readDeniedDescription'),
      confirmText: t('settings.computerUse.realProfile.openFullDiskAccess'),
      cancelText: t('settings.computerUse.realProfile.readDeniedLater'),
    }))
  const page = FULL_DISK_ACCESS[platform]
  if (!isAgreed || !page) return
  const { success } = await openExternal(page).catch(() => ({ success: false }))
  if (!success) onOpenFailed?.({ success: false })
}
