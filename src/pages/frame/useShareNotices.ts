/*
 * Listens in the main window to the sharing of providers. A request becomes a notice that leads to
 * the settings of that provider, the host can ask for the same screen directly, and the outcome of
 * a wish is told by its status. All ways lead through `navigate`, and the cleanup ends the three
 * subscriptions.
 */
import { useEffect } from 'react'
import { useNavigate } from 'react-router'
import { NEW_SESSION_PATH } from '../common/places'
import { settingsPath } from '../common/settingsPath'
import { hostBridge } from '../host'
import { translate } from '../texts'
import { notices } from '../ui/notices'
import { isMainWindow } from './boot/isMainWindow'

/** Tells who wants to use a provider of the user's, and what became of the user's own wishes. */
export function useShareNotices(): void {
  const navigate = useNavigate()
  useEffect(() => {
    if (!isMainWindow) return
    const { onRequested, onOpenManage, onSettled } = hostBridge.providerShare
    // The provider is appended with "&", so `settingsPath` has to return an address that already
    // has a query. Encoding keeps an id such as "a&b" in one parameter.
    const look = (providerId: string) =>
      void navigate(`${settingsPath('providers')}&provider=${encodeURIComponent(providerId)}`)
    const stops = [
      onOpenManage(({ providerId }) => look(providerId)),
      onRequested(({ share: { providerId, providerLabel: provider }, request: { displayName: name } }) =>
        notices.info(translate('providerShare.notification.request', { name, provider }), {
          label: translate('providerShare.notification.look'),
          onSelect: () => look(providerId),
        }),
      ),
      onSettled(({ request: { status }, preview }) => {
        // The preview can be missing; empty names then stand in the text.
        const names = { name: preview?.owner.displayName ?? '', provider: preview?.providerLabel ?? '' }
        if (status === 'approved') {
          notices.success(translate('providerShare.notification.joined', names), {
            label: translate('settings.shortcuts.names.newSession'),
            onSelect: () => void navigate(NEW_SESSION_PATH),
          })
        } else if (status === 'rejected' || status === 'expired') {
          // Any other status passes without a notice.
          notices.warning(translate(`providerShare.notification.${status}`, names))
        }
      }),
    ]
    return () => {
      for (const stop of stops) stop()
    }
  }, [navigate])
}
