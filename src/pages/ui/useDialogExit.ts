import { type MouseEvent, type RefObject, useCallback, useEffect, useMemo, useRef, useState } from 'react'

export interface DialogExit {
  readonly open: boolean
  /** Closes with the exit animation; `then` runs when the focus has gone back. */
  readonly close: (then?: () => void) => void
  readonly onOpenAutoFocus: () => void
  readonly onCloseAutoFocus: (event: Event) => void
}

/** For what lies around a dialog: a click there leaves the focus in the dialog. */
export function keepFocus(event: MouseEvent): void {
  if (event.target === event.currentTarget) event.preventDefault()
}

/** For a dialog that is mounted to be shown: opens at once, and gives the focus back to where it was. */
export function useDialogExit(fallbackFocusRef?: RefObject<HTMLElement | null>): DialogExit {
  const [open, setOpen] = useState(true)
  const former = useRef<HTMLElement | null>(null)
  const pending = useRef<(() => void) | undefined>(undefined)
  const isGone = useRef(false)

  useEffect(() => {
    isGone.current = false
    return () => {
      isGone.current = true
    }
  }, [])

  const close = useCallback((then: () => void = () => {}) => {
    if (isGone.current) return then()
    if (pending.current) return
    pending.current = then
    setOpen(false)
  }, [])

  const onOpenAutoFocus = useCallback(() => {
    const { activeElement } = document
    former.current = activeElement instanceof HTMLElement && activeElement !== document.body ? activeElement : null
  }, [])

  const onCloseAutoFocus = useCallback(
    (event: Event) => {
      event.preventDefault()
      const target = [former.current, fallbackFocusRef?.current].find((element) => element?.isConnected)
      target?.focus({ preventScroll: true })
      const then = pending.current
      pending.current = undefined
      then?.()
    },
    [fallbackFocusRef],
  )

  return useMemo(
    () => ({ open, close, onOpenAutoFocus, onCloseAutoFocus }),
    [open, close, onOpenAutoFocus, onCloseAutoFocus],
  )
}
