/*
 * Lists what the user has asked others for and is still waiting on, and shares already received
 * for which there is no provider to show. Both come from useShares; the providers handed in decide
 * which received shares belong here. A request is withdrawn at once through changeShares, while
 * leaving a share asks first in leaveShare, whose host call needs tellFailure around it here.
 */
import { nameOfShared, type ProviderView, sharedProviderId } from '@marnu/maker-shared/channels'
import { tellFailure } from '../../../common/tellFailure'
import { useIsSignedIn } from '../../../stores/account'
import { useText } from '../../../texts'
import { Button } from '../../../ui/Button'
import { SettingGroup, SettingRow } from '../../../ui/SettingRow'
import { leaveShare } from './leaveShare'
import { changeShares, useShares } from './useShares'

/** Providers of others that the user can't use yet. Those that they can use stand in the list with their own. */
export function WaitingShares({ providers }: { readonly providers: readonly ProviderView[] }) {
  const isSignedIn = useIsSignedIn()
  return isSignedIn && <Waiting providers={providers} />
}

function Waiting({ providers }: { readonly providers: readonly ProviderView[] }) {
  const t = useText()
  // Before the host has answered, both lists are empty, and the group stays hidden just as it does
  // when nothing is waiting.
  const { asked = [], received = [] } = useShares() ?? {}
  // A received share appears among the providers under the id that sharedProviderId makes from its
  // shareId. As soon as such a provider is in the list, the share drops out of this group, so it
  // isn't shown twice.
  const unknown = received.filter(({ shareId }) => !providers.some(({ id }) => id === sharedProviderId(shareId)))
  if (!asked.length && !unknown.length) return null
  return (
    <SettingGroup title={t('providerShare.received.asked')}>
      {asked.map(({ request: { requestId, pairingCode: code }, preview }) => (
        <SettingRow
          key={requestId}
          label={preview ? nameOfShared(preview) : t('providerShare.received.enterLink')}
          hint={t('providerShare.received.askedHint', { code })}
        >
          {() => (
            <Button onClick={() => void changeShares({ action: 'withdraw', requestId })}>
              {t('providerShare.received.withdraw')}
            </Button>
          )}
        </SettingRow>
      ))}
      {unknown.map((share) => (
        <SettingRow key={share.shareId} label={nameOfShared(share)} hint={t('providerShare.received.unknownModels')}>
          {() => (
            <Button onClick={() => void tellFailure(() => leaveShare(t, share))}>
              {t('providerShare.received.leave')}
            </Button>
          )}
        </SettingRow>
      ))}
    </SettingGroup>
  )
}
