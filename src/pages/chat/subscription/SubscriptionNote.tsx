import type { AgentKind } from '@marnu/maker-shared/agentKinds'
import { isUsedUp, windowsOfModel } from '@marnu/maker-shared/subscriptionUsage'
import { useNavigate } from 'react-router'
import { settingsPath } from '../../common/settingsPath'
import { limitName, resetTime } from '../../common/usageWords'
import { useSubscriptionUsage } from '../../stores/subscriptionUsage'
import { useText } from '../../texts'
import { Tooltip } from '../../ui/Tooltip'
import { useNow } from '../timeline/useNow'
import styles from './SubscriptionNote.module.css'

/** With more than this left nobody needs to think of it. */
const SHOWN_FROM = 80

interface SubscriptionNoteProps {
  readonly agent: AgentKind
  readonly providerId: string | null
  readonly model: string
}

/** Without a provider these agents work with the login of their own program. */
const OWN_LOGINS: Readonly<Partial<Record<AgentKind, string>>> = { 'claude-code': 'anthropic', codex: 'openai' }

/** What is left of the subscription that the chosen model is paid with, when that is little. */
export function SubscriptionNote({ agent, providerId, model }: SubscriptionNoteProps) {
  const t = useText()
  const navigate = useNavigate()
  const provider = providerId ?? OWN_LOGINS[agent]
  const usage = useSubscriptionUsage(provider)
  const now = useNow(30_000)
  const tightest = usage ? windowsOfModel(usage, model, now)[0] : undefined
  if (!provider || !tightest || tightest.usedPercent < SHOWN_FROM) return null
  const left = Math.max(1, Math.floor(100 - tightest.usedPercent))
  const text = isUsedUp(tightest)
    ? t('settings.providers.usage.usedUp')
    : t('settings.providers.usage.left', { percent: left })
  const about = [limitName(t, tightest), resetTime(t, tightest, now)].filter(Boolean).join(' · ')
  return (
    <Tooltip text={about} side="top">
      <button
        type="button"
        className={styles.note}
        data-used-up={isUsedUp(tightest) || undefined}
        aria-label={`${text} · ${about}`}
        onClick={() => void navigate(`${settingsPath('providers')}&provider=${encodeURIComponent(provider)}`)}
      >
        {text}
      </button>
    </Tooltip>
  )
}
