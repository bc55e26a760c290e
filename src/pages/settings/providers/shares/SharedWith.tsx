/*
 * Shows, for one provider of the user's, the people who asked to use it and those who may, with
 * buttons to let in, decline, pause, remove or end the whole share. The lists come from useShares,
 * and the buttons send commands through changeShares, which reports failures itself. No row keeps
 * a copy of what it shows: a command goes to the host, and the view follows what useShares gives
 * next. What takes access away for good, and letting somebody in, is asked first; declining and
 * pausing are not.
 */
import type { OwnedShare, ProviderView, ShareMember, ShareRequest } from '@marnu/maker-shared/channels'
import { isReplaceable } from '@marnu/model-providers/standIns'
import { useState } from 'react'
import { formatTokens } from '../../../common/money'
import { timeAgo } from '../../../common/timeAgo'
import { useNow } from '../../../common/useNow'
import { useIsSignedIn } from '../../../stores/account'
import { currentLocale, useText } from '../../../texts'
import { Button } from '../../../ui/Button'
import { confirm } from '../../../ui/confirm'
import { SettingGroup, SettingRow } from '../../../ui/SettingRow'
import { Switch } from '../../../ui/Switch'
import styles from '../providers.module.css'
import { ShareDialog } from './ShareDialog'
import { changeShares, useShares } from './useShares'

const A_MINUTE = 60_000

/** Who else uses a provider of the user's. */
export function SharedWith({ provider }: { readonly provider: ProviderView }) {
  const isSignedIn = useIsSignedIn()
  // One routing entry that isReplaceable accepts is enough; the provider's other agents may have
  // entries that it refuses.
  const canBeAsked = Object.values(provider.routing).some(isReplaceable)
  // Guests is a component of its own so that its hooks, useShares among them, run only for a
  // signed-in user with a connected provider that can be shared.
  return isSignedIn && canBeAsked && provider.connected && <Guests provider={provider} />
}

function Guests({ provider: { id, name } }: { readonly provider: ProviderView }) {
  const t = useText()
  // Undefined both while the host hasn't answered and when this provider has no share. The lists
  // below are then empty, which shows the row for nobody and hides the button that ends the share.
  const share = useShares()?.owned.find(({ providerId }) => providerId === id)
  const [isSharing, setSharing] = useState(false)
  const { members = [], requests = [] } = share ?? {}
  // The share is handed in by the button, which is rendered only if there is one, so shareId needs
  // no check here.
  const end = async ({ shareId }: OwnedShare) => {
    const isSure = await confirm({
      title: t('providerShare.owned.endQuestion', { provider: name }),
      description: t('providerShare.owned.endText'),
      confirmText: t('providerShare.owned.end'),
      destructive: true,
    })
    if (isSure) await changeShares({ action: 'end', shareId })
  }
  return (
    <>
      <SettingGroup
        title={t('providerShare.owned.title')}
        hint={t('providerShare.owned.hint')}
        action={
          <div className={styles.actions}>
            {share && (
              <Button variant="quiet" onClick={() => void end(share)}>
                {t('providerShare.owned.end')}
              </Button>
            )}
            <Button onClick={() => setSharing(true)}>{t('providerShare.owned.share')}</Button>
          </div>
        }
      >
        {requests.map((request) => (
          <RequestRow key={request.requestId} request={request} provider={name} />
        ))}
        {members.map((member) => (
          <MemberRow key={member.memberId} member={member} provider={name} />
        ))}
        {!members.length && !requests.length && (
          <SettingRow label={t('providerShare.owned.none')} hint={t('providerShare.owned.noneHint')}>
            {() => null}
          </SettingRow>
        )}
      </SettingGroup>
      {isSharing && <ShareDialog providerId={id} provider={name} onClosed={() => setSharing(false)} />}
    </>
  )
}

/**
 * Somebody who opened a link and waits for an answer. The pairing code stands both in the row and
 * in the question before approval, so the user can compare it with the one that the other person
 * sees in their own list of waiting requests.
 */
function RequestRow({ request, provider }: { readonly request: ShareRequest; readonly provider: string }) {
  const t = useText()
  const { requestId, displayName: name, pairingCode: code } = request
  const letIn = async () => {
    const isSure = await confirm({
      title: t('providerShare.owned.letInQuestion', { name, provider }),
      description: t('providerShare.owned.letInText', { code }),
      confirmText: t('providerShare.owned.letInConfirm'),
      mustBeRead: true,
    })
    // Approval goes by requestId. Pausing and removing a person later goes by memberId, which the
    // share lists separately.
    if (isSure) await changeShares({ action: 'approve', requestId })
  }
  return (
    <SettingRow label={name} hint={t('providerShare.owned.wants', { code })}>
      {() => (
        <>
          <Button onClick={() => void changeShares({ action: 'reject', requestId })}>
            {t('providerShare.owned.decline')}
          </Button>
          <Button variant="primary" onClick={() => void letIn()}>
            {t('providerShare.owned.letIn')}
          </Button>
        </>
      )}
    </SettingRow>
  )
}

function MemberRow({ member, provider }: { readonly member: ShareMember; readonly provider: string }) {
  const t = useText()
  // The age of the last use is measured against this value, which is why the row takes it from a
  // hook instead of reading the clock once.
  const now = useNow(A_MINUTE)
  const { memberId, displayName: name, status, use } = member
  // A member without a record of use gets a text of their own, since there are neither tokens nor
  // a time to format.
  const used = use
    ? t('providerShare.owned.used', {
        tokens: formatTokens(use.tokens),
        when: timeAgo(use.lastAt, now, currentLocale()),
      })
    : t('providerShare.owned.unused')
  // A status other than 'active' counts as paused: the switch is off and the hint starts with the
  // word for it, followed by the use. Turning the switch on sends 'resume', turning it off
  // 'pause'; its position comes from the status, not from the click.
  const isActive = status === 'active'
  const remove = async () => {
    const isSure = await confirm({
      title: t('providerShare.owned.removeQuestion', { name }),
      description: t('providerShare.owned.removeText', { provider }),
      confirmText: t('providerShare.owned.remove'),
      destructive: true,
    })
    if (isSure) await changeShares({ action: 'remove', memberId })
  }
  return (
    <SettingRow
      label={name}
      hint={isActive ? used : `${t('providerShare.owned.paused')} · ${used}`}
      actions={
        <Button variant="quiet" onClick={() => void remove()}>
          {t('providerShare.owned.remove')}
        </Button>
      }
    >
      {() => (
        <Switch
          aria-label={t('providerShare.owned.mayUse', { name })}
          checked={isActive}
          onCheckedChange={(isOn) => void changeShares({ action: isOn ? 'resume' : 'pause', memberId })}
        />
      )}
    </SettingRow>
  )
}
