import type { TurnUsageDetails } from '@marnu/maker-shared/turnUsage'
import { Popover } from 'radix-ui'
import { type ReactNode, useEffect, useState } from 'react'
import { currentLocale, type Translate, useText } from '../../../texts'
import { classNames } from '../../../ui/classNames'
import { Tooltip } from '../../../ui/Tooltip'
import { CopyButton } from '../../markdown'
import { formatDurationMs, formatElapsed, formatRelativeTime } from '../model/durations'
import styles from './message.module.css'

interface MessageActionsProps {
  readonly text: string
  readonly createdAt: string
  readonly align?: 'start' | 'end'
  readonly usage?: TurnUsageDetails | undefined
  /** What else can be done with the message. */
  readonly children?: ReactNode
}

/** The quiet line below a message: copying it, when it was, and what its turn took. */
export function MessageActions({ text, createdAt, align = 'start', usage, children }: MessageActionsProps) {
  const t = useText()
  const [isHovered, setHovered] = useState(false)
  return (
    <footer
      className={classNames(styles.actions, align === 'end' && styles.atEnd)}
      onPointerEnter={() => setHovered(true)}
      onPointerLeave={() => setHovered(false)}
    >
      {usage && (
        <Popover.Root>
          <Popover.Trigger className={styles.usageButton}>
            {formatElapsed(usage.turnDurationMs ?? usage.durationMs, t) || t('usageDetails.title')}
          </Popover.Trigger>
          <Popover.Portal>
            <Popover.Content
              side="top"
              align="start"
              sideOffset={6}
              collisionPadding={8}
              className={styles.usage}
              aria-label={t('usageDetails.title')}
            >
              <UsageTable usage={usage} t={t} />
            </Popover.Content>
          </Popover.Portal>
        </Popover.Root>
      )}
      <CopyButton text={text} />
      {children}
      <RelativeTime createdAt={createdAt} isLive={isHovered} />
    </footer>
  )
}

const TICK_MS = 30_000

function RelativeTime({ createdAt, isLive }: { readonly createdAt: string; readonly isLive: boolean }) {
  const t = useText()
  const [now, setNow] = useState(Date.now)
  useEffect(() => {
    if (!isLive) return
    setNow(Date.now())
    const timer = setInterval(() => setNow(Date.now()), TICK_MS)
    return () => clearInterval(timer)
  }, [isLive])
  const time = Date.parse(createdAt)
  if (Number.isNaN(time)) return null
  return (
    <Tooltip text={new Date(time).toLocaleString(currentLocale())}>
      <time dateTime={createdAt}>{formatRelativeTime(time, now, t)}</time>
    </Tooltip>
  )
}

function UsageTable({ usage, t }: { readonly usage: TurnUsageDetails; readonly t: Translate }) {
  const number = new Intl.NumberFormat(currentLocale())
  const percent = new Intl.NumberFormat(currentLocale(), { style: 'percent', maximumFractionDigits: 0 })
  const { cacheHitRate } = usage
  const models = usage.models?.length ? usage.models.join(', ') : usage.model
  const costs = usage.perModelCost?.map(({ model, money }) => {
    const amount = new Intl.NumberFormat(currentLocale(), { style: 'currency', currency: money.currency }).format(
      money.amount,
    )
    const label = money.kind === 'actual-cost' ? t('usageDetails.cost') : t('usageDetails.value')
    return [usage.perModelCost?.length === 1 ? label : model, money.approximate ? `≈ ${amount}` : amount] as const
  })
  const rows: readonly (readonly [string, string | undefined])[] = [
    [t('usageDetails.duration'), formatDurationMs(usage.turnDurationMs ?? usage.durationMs, t)],
    [t('usageDetails.model'), models],
    [t('usageDetails.input'), number.format(usage.inputTokens)],
    [t('usageDetails.output'), number.format(usage.outputTokens)],
    [t('usageDetails.cacheRead'), usage.cacheReadTokens ? number.format(usage.cacheReadTokens) : undefined],
    [t('usageDetails.cacheWrite'), usage.cacheCreateTokens ? number.format(usage.cacheCreateTokens) : undefined],
    [t('usageDetails.cacheHitRate'), cacheHitRate ? percent.format(cacheHitRate) : undefined],
    ...(costs ?? []),
  ]
  return (
    <dl>
      {rows.map(
        ([label, value]) =>
          value && (
            <div key={label}>
              <dt>{label}</dt>
              <dd>{value}</dd>
            </div>
          ),
      )}
    </dl>
  )
}
