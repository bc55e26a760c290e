/*
 * Builds a card for each provider with a subscription quota and for each key with limits that the
 * host reports. Both kinds need the provider catalog, which supplies the name and logo of a card.
 * Subscriptions read their quota themselves, one hook for each card, while the quotas of the keys
 * arrive together in one answer.
 */
import type { KeyQuota, ProviderView } from '@marnu/maker-shared/channels'
import type { ReactNode } from 'react'
import { formatAmount } from '../../common/money'
import { addressesOf, logoAt, ProviderLogo } from '../../common/ProviderLogo'
import { QuotaList } from '../../common/quota/QuotaList'
import { hasQuota, planName } from '../../common/quota/subscriptions'
import { useQuota } from '../../common/quota/useQuota'
import { useHostAnswer } from '../../common/useHostAnswer'
import { useNow } from '../../common/useNow'
import { hostBridge } from '../../host'
import { useAgent } from '../../stores/agents'
import { useProviderCatalog } from '../../stores/providerCatalog'
import { type Translate, useText } from '../../texts'
import styles from './usage.module.css'

/** What is left of each subscription that the user works with, and of the keys that have limits. */
export function Subscriptions() {
  const t = useText()
  const { snapshot } = useProviderCatalog()
  // Most keys have none, and a service that doesn't answer is none of this page's troubles.
  const { answer: keyQuotas = [] } = useHostAnswer(hostBridge.accountUsage.readKeyQuotas)
  // One moment for all key cards, so that their lists reckon from the same time.
  const now = useNow(30_000)
  // Before the catalog has arrived there are no providers and therefore no cards of either kind.
  const providers = snapshot?.providers ?? []
  const cards = [
    ...providers.filter(hasQuota).map((provider) => <Subscription key={provider.id} provider={provider} />),
    ...keyQuotas.flatMap(({ providerId, usage, budget }) => {
      // A key whose provider is no longer in the catalog gets no card, since there would be
      // nothing to name it by.
      const provider = providers.find(({ id }) => id === providerId)
      return provider
        ? [
            <Card key={providerId} provider={provider} note={budget && aboutBudget(t, budget)}>
              <QuotaList usage={usage} now={now} />
            </Card>,
          ]
        : []
    }),
  ]
  // Keeps an empty region with a label off the page.
  if (!cards.length) return null
  return (
    <section
      aria-label={t('accountUsage.title')}
      data-setting={t('accountUsage.title')}
      className={styles.subscriptions}
    >
      {cards}
    </section>
  )
}

/**
 * Gives the amount spent and the limit, and adds today's part when it is known. A 0 for today is
 * known and is shown; only undefined leaves it out.
 */
function aboutBudget(t: Translate, { spent, limit, spentToday, currency }: NonNullable<KeyQuota['budget']>): string {
  const say = (amount: number) => formatAmount({ amount, currency })
  const total = t('accountUsage.budget', { spent: say(spent), limit: say(limit) })
  return spentToday === undefined ? total : `${total} · ${t('accountUsage.spentToday', { amount: say(spentToday) })}`
}

/**
 * A component for each provider, because hooks can't be called inside the loop over the providers.
 * Without any usage windows it says so instead of showing an empty list.
 */
function Subscription({ provider }: { readonly provider: ProviderView }) {
  const t = useText()
  const quota = useQuota(provider.id)
  // Only Claude Code itself knows which plan its login has.
  useAgent(provider.id === 'anthropic' ? 'claude-code' : undefined)
  return (
    <Card provider={provider} note={planName(provider)}>
      {quota.usage?.windows.length ? <QuotaList {...quota} /> : <p>{t('accountUsage.untold')}</p>}
    </Card>
  )
}

interface CardProps {
  readonly provider: ProviderView
  /**
   * The plan of a subscription or the budget of a key; undefined shows nothing beside the name.
   */
  readonly note: string | undefined
  readonly children: ReactNode
}

/**
 * A built-in provider goes by its product name if it has one; any other keeps the name from the
 * catalog.
 */
function Card({ provider, note, children }: CardProps) {
  const logo = logoAt(addressesOf(provider))
  return (
    <div>
      <h2>
        {logo && <ProviderLogo kind={logo} size={16} />}
        {provider.source === 'builtin' ? (provider.access?.product ?? provider.name) : provider.name}
        {note && <span className={styles.plan}>{note}</span>}
      </h2>
      {children}
    </div>
  )
}
