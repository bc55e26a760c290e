/*
 * Draws the footer of a message with its usage, a copy button, further actions and its age. The
 * footer knows whether the pointer is over it, and RelativeTime keeps the age up to date only
 * during that time. A long conversation thus has no timer running for every message.
 */
import type { TurnUsageDetails } from '@marnu/maker-shared/turnUsage'
import { type ReactNode, useEffect, useState } from 'react'
import { CopyButton } from '../../../markdown'
import { currentLocale, useText } from '../../../texts'
import { classNames } from '../../../ui/classNames'
import { Tooltip } from '../../../ui/Tooltip'
import { TurnUsage } from '../../turnUsage'
import { formatRelativeTime } from '../model/durations'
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
  const [isHovered, setHovered] = useState(false)
  return (
    <footer
      className={classNames(styles.actions, align === 'end' && styles.atEnd)}
      onPointerEnter={() => setHovered(true)}
      onPointerLeave={() => setHovered(false)}
    >
      {usage && <TurnUsage usage={usage} />}
      <CopyButton text={text} />
      {children}
      <RelativeTime createdAt={createdAt} isLive={isHovered} />
    </footer>
  )
}

/**
 * How often the age is renewed while the pointer stays.
 */
const TICK_MS = 30_000

function RelativeTime({ createdAt, isLive }: { readonly createdAt: string; readonly isLive: boolean }) {
  const t = useText()
  const [now, setNow] = useState(Date.now)
  useEffect(() => {
    if (!isLive) return
    // Catches up at once: a message drawn at 10:00 and hovered at 10:07 would otherwise show its
    // age as of 10:00 until the first tick.
    setNow(Date.now())
    const timer = setInterval(() => setNow(Date.now()), TICK_MS)
    return () => clearInterval(timer)
  }, [isLive])
  const time = Date.parse(createdAt)
  // A date that can't be parsed shows no time, while the rest of the footer stays.
  if (Number.isNaN(time)) return null
  return (
    <Tooltip text={new Date(time).toLocaleString(currentLocale())}>
      <time dateTime={createdAt}>{formatRelativeTime(time, now, t)}</time>
    </Tooltip>
  )
}
