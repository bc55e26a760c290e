/*
 * Draws a ring that shows how much of the context window is used, and opens a popover from which
 * the session can be compacted. The token count comes from the session's status and the window
 * from useTargetWindow, so the ring already follows a model that is chosen but has not run yet.
 * Both go through assessModelSwitchContext, whose percentage decides whether there is a ring at
 * all and whose level is handed to the styles. The popover's open state lives in the meter, and
 * the compact button closes it through a callback.
 */
import { assessModelSwitchContext, fitsWindow } from '@marnu/maker-shared/contextUse'
import { Popover } from 'radix-ui'
import { useState } from 'react'
import { showFailure } from '../../common/tellFailure'
import { useAgent } from '../../stores/agents'
import { sessionStore, useSession } from '../../stores/sessions'
import { currentLocale, useText } from '../../texts'
import { Button } from '../../ui/Button'
import { Tooltip } from '../../ui/Tooltip'
import styles from './ContextMeter.module.css'
import { useTargetWindow } from './useTargetWindow'

/** Below this nobody needs to think of it, and an empty ring looks like something to choose. */
const SHOWN_FROM = 50

interface ContextMeterProps {
  readonly sessionId: string
  /** Where the focus goes afterwards. */
  readonly onClosed: () => void
}

/** How full the agent's context is, as a small ring. It opens the way to make room. */
export function ContextMeter({ sessionId, onClosed }: ContextMeterProps) {
  const t = useText()
  const contextTokens = useSession(sessionId, ({ status }) => status.contextTokens)
  const { contextWindow, isPlanned } = useTargetWindow(sessionId)
  const [isOpen, setOpen] = useState(false)
  // No tokens or no known window means that there is nothing to measure. This and the next early
  // return have to stay below the hooks, which must run in the same order on each render.
  if (!contextTokens || !contextWindow) return null
  const { level, projectedPct } = assessModelSwitchContext({ contextTokens, targetContextWindow: contextWindow })
  if (projectedPct < SHOWN_FROM) return null
  const number = new Intl.NumberFormat(currentLocale())
  // The percentage stays as it was assessed, even above 100; only the ring is capped.
  const use = { tokens: number.format(contextTokens), window: number.format(contextWindow), percent: projectedPct }
  return (
    <Popover.Root open={isOpen} onOpenChange={setOpen}>
      <Tooltip text={t('chat.context.use', use)} side="top">
        <Popover.Trigger className={styles.trigger} aria-label={t('chat.context.label', use)} data-level={level}>
          <Ring percent={Math.min(projectedPct, 100)} />
        </Popover.Trigger>
      </Tooltip>
      <Popover.Portal>
        <Popover.Content
          side="top"
          align="end"
          sideOffset={6}
          collisionPadding={8}
          className={styles.details}
          aria-label={t('chat.context.label', use)}
          onCloseAutoFocus={(event) => {
            // Radix would give the focus back to the ring. This stops it, so that the owner can
            // place the focus, also after compacting.
            event.preventDefault()
            onClosed()
          }}
        >
          <p>{t('chat.context.use', use)}</p>
          {isPlanned && !fitsWindow(contextTokens, contextWindow) && (
            <p className={styles.hint}>{t('chat.context.tooSmall')}</p>
          )}
          <CompactButton sessionId={sessionId} onDone={() => setOpen(false)} />
        </Popover.Content>
      </Popover.Portal>
    </Popover.Root>
  )
}

/**
 * Shows nothing while the agent's capabilities are unknown or when it cannot compact by hand.
 * While the agent runs, the button stays visible but disabled, and the hint above it changes.
 */
function CompactButton({ sessionId, onDone }: { readonly sessionId: string; readonly onDone: () => void }) {
  const t = useText()
  const agent = useSession(sessionId, ({ agentKind }) => agentKind)
  const isRunning = useSession(sessionId, ({ status }) => status.isRunning)
  const { capabilities } = useAgent(agent ?? undefined)
  if (!capabilities?.manualCompact?.supported) return null
  const compact = () => {
    // Nobody waits for the result: the popover closes at once, and a failure is told later on its
    // own.
    sessionStore.compact(sessionId).catch(showFailure)
    onDone()
  }
  return (
    <>
      <p className={styles.hint}>{t(isRunning ? 'chat.context.busy' : 'chat.context.hint')}</p>
      <Button size="small" disabled={isRunning} onClick={compact}>
        {t('chat.context.compact')}
      </Button>
    </>
  )
}

const RADIUS = 5.5
/**
 * The circumference, about 34.56. At 50 percent the dash is about 17.28 long, and the gap behind
 * it is a whole circumference, so no second dash appears.
 */
const LENGTH = 2 * Math.PI * RADIUS

/**
 * Expects 0 to 100. A circle's stroke begins at the right, so it is turned back by 90 degrees to
 * fill from the top. It is hidden from screen readers because the trigger carries the label.
 */
function Ring({ percent }: { readonly percent: number }) {
  return (
    <svg width={16} height={16} viewBox="0 0 16 16" fill="none" strokeWidth={2} aria-hidden>
      <circle cx={8} cy={8} r={RADIUS} className={styles.track} />
      <circle
        cx={8}
        cy={8}
        r={RADIUS}
        className={styles.fill}
        strokeDasharray={`${(LENGTH * percent) / 100} ${LENGTH}`}
        transform="rotate(-90 8 8)"
      />
    </svg>
  )
}
