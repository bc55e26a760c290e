/*
 * Draws the line above a provider's models: its logo, the name of the place and, where it applies,
 * what is left of the subscription. The quota sits in a component of its own, so its hooks run
 * only once the heading has found that the provider is here and has a quota to show.
 */
import type { ProviderView } from '@marnu/maker-shared/channels'
import { isUsedUp, windowsOfModel } from '@marnu/maker-shared/subscriptionUsage'
import { addressesOf, logoAt, ProviderLogo } from '../../common/ProviderLogo'
import { leftOf } from '../../common/quota/quotaWords'
import { hasQuota } from '../../common/quota/subscriptions'
import { useQuota } from '../../common/quota/useQuota'
import { limitName, resetTime } from '../../common/usageWords'
import { useComputerInView } from '../../stores/devices/ComputerInView'
import { useText } from '../../texts'
import styles from './ModelSelector.module.css'
import type { ModelComputer } from './modelRows'

interface ProviderHeadingProps {
  readonly provider: ProviderView
  readonly computer: ModelComputer | undefined
}

export const placeName = (provider: ProviderView, computer: ModelComputer | undefined): string =>
  computer ? `${computer.name} · ${provider.name}` : provider.name

/** Whose models follow, and how much of a subscription is left for them. */
export function ProviderHeading({ provider, computer }: ProviderHeadingProps) {
  // Usage is looked up by provider id alone, which doesn't say whose computer is meant. So both
  // must hold: no other computer is in view, and the group names none.
  const isHere = useComputerInView() === undefined && !computer
  const logo = logoAt(addressesOf(provider))
  return (
    <div className={styles.heading}>
      {logo && <ProviderLogo kind={logo} size={12} />}
      <span>{placeName(provider, computer)}</span>
      {isHere && hasQuota(provider) && <QuotaLeft providerId={provider.id} />}
    </div>
  )
}

/** The tightest of the limits that hold for all models. */
function QuotaLeft({ providerId }: { readonly providerId: string }) {
  const t = useText()
  const { usage, now } = useQuota(providerId)
  // Only the first window is used. Until usage is known the list is empty, so nothing is drawn.
  const [window] = usage ? windowsOfModel(usage, '', now) : []
  if (!window) return null
  return (
    <span
      className={styles.quota}
      data-used-up={isUsedUp(window) || undefined}
      title={[limitName(t, window), resetTime(t, window, now)].filter(Boolean).join(' · ')}
    >
      {leftOf(t, { window, hasBegunAnew: false })}
    </span>
  )
}
