import { isEditable, watchBrowserKeys } from './browserKeys'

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

  watchBrowserKeys(platform)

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
