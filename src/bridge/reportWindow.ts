import type { HostConnection } from './bridgeConnection'

const PLACE_CHECK_MS = 1_000

/** Tells the shell what only the page can see of its window. */
export function reportWindow(host: Pick<HostConnection, 'send' | 'on'>) {
  const reportFocus = () => host.send('@focus', [document.hasFocus()])
  addEventListener('focus', reportFocus)
  addEventListener('blur', reportFocus)
  addEventListener('DOMContentLoaded', () => {
    host.send('@ready', [])
    reportFocus()
  })

  const dark = matchMedia('(prefers-color-scheme: dark)')
  const reportDark = () => host.send('@dark', [dark.matches])
  dark.addEventListener('change', reportDark)
  reportDark()

  host.on('@ping', () => host.send('@pong', []))

  // A window can be moved without any event in its page.
  let last = ''
  const reportPlace = () => {
    const place = [screenX, screenY, outerWidth, outerHeight, document.visibilityState].join()
    if (place !== last) host.send('@place', [])
    last = place
  }
  for (const event of ['resize', 'visibilitychange', 'focus', 'blur']) addEventListener(event, reportPlace)
  setInterval(reportPlace, PLACE_CHECK_MS)
}
