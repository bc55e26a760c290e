import type { AgentKind } from '@marnu/maker-shared/agentKinds'
import { GATEWAY_PROVIDER_ID } from '@marnu/maker-shared/modelCatalog'
import { isUsedUp, type UsageWindow, windowsOfModel } from '@marnu/maker-shared/subscriptionUsage'
import { useNavigate } from 'react-router'
import { timeUntilUsedUp } from '../../common/quota/pace'
import { outlookOf, percentLeft } from '../../common/quota/quotaWords'
import { hasQuota } from '../../common/quota/subscriptions'
import { useQuota } from '../../common/quota/useQuota'
import { settingsPath } from '../../common/settingsPath'
import { limitName } from '../../common/usageWords'
import { useProviderCatalog } from '../../stores/providerCatalog'
import { useText } from '../../texts'
import { Tooltip } from '../../ui/Tooltip'
import { CreditNote } from './CreditNote'
import styles from './SubscriptionNote.module.css'
import { useWasLifted } from './useWasLifted'

/** With more than this left nobody needs to think of it, unless it goes quickly. */
const SHOWN_FROM = 80
const SOON_MS = 60 * 60_000
/** What other programs have used of it in the meantime is told only to who asks. */
const ASKING = { maxAgeMs: 15 * 60_000, delayMs: 5000 }

interface SubscriptionNoteProps {
  readonly agent: AgentKind
  readonly providerId: string | null
  readonly model: string
}

/** Without a provider these agents work with the login of their own program. */
const OWN_LOGINS: Readonly<Partial<Record<AgentKind, string>>> = { 'claude-code': 'anthropic', codex: 'openai' }

/** What is left of that with which the chosen model is paid. */
export function SubscriptionNote(props: SubscriptionNoteProps) {
  return props.providerId === GATEWAY_PROVIDER_ID ? <CreditNote /> : <LimitNote {...props} />
}

/** The same of a subscription, when that is little. */
function LimitNote({ agent, providerId, model }: SubscriptionNoteProps) {
  const t = useText()
  const navigate = useNavigate()
  const { snapshot } = useProviderCatalog()
  const provider = snapshot?.providers.find(({ id }) => id === (providerId ?? OWN_LOGINS[agent]))
  const id = provider && hasQuota(provider) ? provider.id : undefined
  const { usage, now } = useQuota(id, ASKING)
  const tightest = usage ? windowsOfModel(usage, model, now)[0] : undefined
  const wasLifted = useWasLifted(id, usage && tightest ? isUsedUp(tightest) : false)
  if (!id) return null
  if (!tightest || !isScarce(tightest, now)) {
    return wasLifted && <output className={styles.note}>{t('accountUsage.lifted')}</output>
  }
  const text = isUsedUp(tightest)
    ? t('settings.providers.usage.usedUp')
    : t('settings.providers.usage.left', { percent: percentLeft(tightest) })
  const about = [limitName(t, tightest), ...outlookOf(t, { window: tightest, hasBegunAnew: false }, now)]
  return (
    <Tooltip text={about.map((line) => <div key={line}>{line}</div>)} side="top">
      <button
        type="button"
        className={styles.note}
        data-used-up={isUsedUp(tightest) || undefined}
        aria-label={[text, ...about].join(' · ')}
        onClick={() => void navigate(`${settingsPath('providers')}&provider=${encodeURIComponent(id)}`)}
      >
        {text}
      </button>
    </Tooltip>
  )
}

const isScarce = (window: UsageWindow, now: number) =>
  window.usedPercent >= SHOWN_FROM || (timeUntilUsedUp(window, now) ?? SOON_MS) < SOON_MS
