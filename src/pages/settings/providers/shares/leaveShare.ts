import type { ReceivedShare } from '@marnu/maker-shared/channels'
import { hostBridge } from '../../../host'
import type { Translate } from '../../../texts'
import { confirm } from '../../../ui/confirm'

/** The user doesn't want to use a provider of somebody else any more. True once that is so. */
export async function leaveShare(t: Translate, { memberId, providerLabel }: ReceivedShare): Promise<boolean> {
  const isSure = await confirm({
    title: t('providerShare.received.leaveQuestion', { provider: providerLabel }),
    description: t('providerShare.received.leaveText'),
    confirmText: t('providerShare.received.leave'),
    destructive: true,
  })
  if (isSure) await hostBridge.providerShare.command({ action: 'leave', memberId })
  return isSure
}
