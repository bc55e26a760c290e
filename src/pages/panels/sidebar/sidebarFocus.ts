/** As long as a large repository takes to show its changes. */
const LOOK_MS = 15_000

let before: HTMLElement | null = null
let stopLooking = () => {}

/** The focus goes into the sidebar as that opens, and back to where it was as it closes. */
export const sidebarFocus = {
  enter(): void {
    stopLooking()
    const start = document.activeElement
    if (start instanceof HTMLElement && !isInSidebar(start)) before = start
    /** Its list comes once it is read, and another one may take its place. Who goes elsewhere meanwhile stays there. */
    const look = () => {
      const panel = document.querySelector<HTMLElement>(`${SIDEBAR} [role="tabpanel"]`)
      const target = panel?.querySelector<HTMLElement>('[role="tree"]') ?? panel
      const present = document.activeElement
      if (target && (present === start || present === panel || present === document.body)) {
        target.focus({ preventScroll: true })
      }
    }
    const observer = new MutationObserver(look)
    const ending = new AbortController()
    const timer = setTimeout(() => stopLooking(), LOOK_MS)
    stopLooking = () => {
      observer.disconnect()
      ending.abort()
      clearTimeout(timer)
    }
    // Until then another panel may be in front.
    requestAnimationFrame(() => {
      if (ending.signal.aborted) return
      observer.observe(document.body, { childList: true, subtree: true })
      for (const type of ['pointerdown', 'keydown']) {
        document.addEventListener(type, () => stopLooking(), { capture: true, signal: ending.signal })
      }
      look()
    })
  },
  /** Before it is gone. */
  leave(): void {
    stopLooking()
    const { activeElement } = document
    if (activeElement !== document.body && !isInSidebar(activeElement)) return
    const target = before?.isConnected ? before : document.querySelector<HTMLElement>('main [role="textbox"]')
    target?.focus({ preventScroll: true })
  },
}

const SIDEBAR = '[data-right-sidebar]'
const isInSidebar = (element: Element | null) => Boolean(element?.closest(SIDEBAR))
