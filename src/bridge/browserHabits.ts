/** Keys that open a browser's own windows and pages: new window and tab, source, save, open, history, bookmark, print. */
const BROWSER_KEYS = new Set(['KeyN', 'KeyT', 'KeyU', 'KeyS', 'KeyO', 'KeyH', 'KeyD', 'KeyP'])

/**
 * Keeps the window an app's window where the browser would act as a browser. The page's own listeners come first, and
 * what they have handled stays theirs.
 */
export function watchBrowserHabits(platform: string, openExternal: (address: string) => void) {
  const onLink = (event: MouseEvent) => {
    const link = event.composedPath().find((node) => node instanceof HTMLAnchorElement)
    if (event.defaultPrevented || event.button > 1 || !link?.href) return
    const own = link.protocol === location.protocol && link.host === location.host
    const download = link.hasAttribute('download') && (own || /^(blob|data):$/.test(link.protocol))
    if (download || (own && staysHere(event, link.target))) return
    event.preventDefault()
    if (!own && isWebAddress(link.href)) openExternal(link.href)
  }
  addEventListener('click', onLink)
  addEventListener('auxclick', onLink)

  window.open = (address) => {
    const url = URL.parse(String(address ?? ''), location.href)
    if (url && url.origin !== location.origin && isWebAddress(url.href)) openExternal(url.href)
    return null
  }

  addEventListener('keydown', (event) => {
    const command = platform === 'darwin' ? event.metaKey : event.ctrlKey
    if (command && !event.altKey && BROWSER_KEYS.has(event.code)) event.preventDefault()
  })

  // A file that misses its drop zone would replace the app.
  for (const type of ['dragover', 'drop'] as const) {
    addEventListener(type, (event) => {
      if (event.defaultPrevented || event.composedPath().some(isEditable)) return
      event.preventDefault()
      if (event.dataTransfer) event.dataTransfer.dropEffect = 'none'
    })
  }
}

const isWebAddress = (address: string) => /^https?:/.test(address)

const staysHere = (event: MouseEvent, target: string) =>
  event.button === 0 && !event.ctrlKey && !event.metaKey && !event.shiftKey && /^(_self|_top|_parent)?$/.test(target)

const isEditable = (node: EventTarget) =>
  node instanceof HTMLElement &&
  (node.isContentEditable ||
    node.matches('textarea, input:not([type=button], [type=checkbox], [type=radio], [type=file])'))
