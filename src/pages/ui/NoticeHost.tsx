/*
 * Draws the list held by the `notices` store as a stack of toasts. The host subscribes to the
 * store and tells it when pointer or focus enters or leaves the stack; each toast handles its own
 * fade, and its body sends dismissals back to the store, whose next snapshot redraws the list.
 */
import { CircleAlert, CircleCheck, Info, TriangleAlert, X } from 'lucide-react'
import { type ReactNode, useEffect, useRef, useState } from 'react'
import { useText } from '../texts'
import { Button } from './Button'
import { IconButton } from './IconButton'
import styles from './NoticeHost.module.css'
import { type Notice, notices } from './notices'
import { Spinner } from './Spinner'
import { useStore } from './useStore'

/** Shows the notices; stands once in each window. */
export function NoticeHost() {
  const t = useText()
  const shown = useStore(notices)
  const host = useRef<HTMLElement>(null)
  // The function reads the ref each time it is asked, and answers false while no section is
  // mounted. What `watch` returns becomes the cleanup of the effect.
  useEffect(() => notices.watch(() => host.current?.matches(':hover, :focus-within') ?? false), [])
  // Focus and blur bubble in React, so moving from one button to the next inside the section calls
  // `release` and then `hold`.
  return (
    <section
      ref={host}
      aria-label={t('ui.notices')}
      className={styles.host}
      onPointerEnter={notices.hold}
      onPointerLeave={notices.release}
      onFocus={notices.hold}
      onBlur={notices.release}
    >
      {shown.map((notice) => (
        <ToastItem key={notice.id} item={notice} toastId={String(notice.id)}>
          <NoticeBody notice={notice} />
        </ToastItem>
      ))}
    </section>
  )
}

interface ToastItemProps {
  readonly item: { readonly exiting: boolean }
  readonly toastId: string
  readonly children: ReactNode
}

/** One notice that fades in and, marked as exiting, out. */
function ToastItem({ item, toastId, children }: ToastItemProps) {
  const [entered, setEntered] = useState(false)
  useEffect(() => {
    // The toast is first rendered without `data-entered` and gets it a frame later, which gives a
    // CSS transition a state to start from.
    const frame = requestAnimationFrame(() => setEntered(true))
    return () => cancelAnimationFrame(frame)
  }, [])
  // `|| undefined` removes the attribute when the flag is false; a selector such as
  // `[data-exiting]` would match the text "false" as well.
  return (
    <div
      data-toast-id={toastId}
      data-exiting={item.exiting || undefined}
      data-entered={entered || undefined}
      className={styles.item}
    >
      {children}
    </div>
  )
}

const icons = {
  success: <CircleCheck size={16} />,
  info: <Info size={16} />,
  warning: <TriangleAlert size={16} />,
  error: <CircleAlert size={16} />,
  loading: <Spinner />,
}

function NoticeBody({ notice }: { readonly notice: Notice }) {
  const t = useText()
  const { tone, text, action } = notice
  return (
    <>
      <span className={styles.icon} data-tone={tone}>
        {icons[tone]}
      </span>
      <p className={styles.text} role={tone === 'error' ? 'alert' : 'status'} data-selectable>
        {text}
      </p>
      {action && (
        <Button
          size="small"
          onClick={() => {
            // The notice is dismissed first, so an action that throws can't keep it on screen.
            notices.dismiss(notice.id)
            action.onSelect()
          }}
        >
          {action.label}
        </Button>
      )}
      <IconButton
        className={styles.close}
        label={t('ui.dismiss')}
        icon={<X size={14} />}
        onClick={() => notices.dismiss(notice.id)}
      />
    </>
  )
}
