/** From the focus of the window to the press that brought it. */
const FOCUS_WINDOW_MS = 300
/** From the end of that press to the click that the browser makes of it. */
const SUPPRESSION_MS = 300

interface WindowInput {
  /** The name of the event. */
  readonly kind: string
  readonly nowMs: number
}

/** Tells which events belong to the press that has only brought the window to the front. */
export function createActivationClickFilter() {
  let isBlurred = false
  let isSwallowing = false
  let focusedAt: number | undefined
  let suppressedUntil: number | undefined

  function press(kind: string): boolean {
    if (focusedAt !== undefined) {
      isSwallowing = true
      focusedAt = undefined
      suppressedUntil = undefined
    } else if (!isSwallowing || kind !== 'mousedown') {
      isSwallowing = false
      suppressedUntil = undefined
    }
    return isSwallowing
  }

  return {
    /** True when nobody else may hear of it. */
    handle({ kind, nowMs }: WindowInput): boolean {
      if (focusedAt !== undefined && nowMs - focusedAt > FOCUS_WINDOW_MS) focusedAt = undefined
      if (!isSwallowing && suppressedUntil !== undefined && nowMs > suppressedUntil) suppressedUntil = undefined
      if (kind === 'focus') {
        if (isBlurred) focusedAt = nowMs
        isBlurred = false
        return false
      }
      if (kind === 'blur') {
        isBlurred = true
        isSwallowing = false
        focusedAt = undefined
        suppressedUntil = undefined
        return false
      }
      if (kind === 'pointerdown' || kind === 'mousedown') return press(kind)
      const isSwallowed = isSwallowing || suppressedUntil !== undefined
      if (kind !== 'pointerup' && kind !== 'mouseup') suppressedUntil = undefined
      else if (isSwallowing) suppressedUntil = nowMs + SUPPRESSION_MS
      isSwallowing = false
      return isSwallowed
    },
  }
}
