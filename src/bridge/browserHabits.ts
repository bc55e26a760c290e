/** Keeps the window an app's window where the browser would act as a browser. */
export function watchBrowserHabits(openExternal: (address: string) => void) {
  const onLink = (event: MouseEvent) => {
    const link = event.composedPath().find((node) => node instanceof HTMLAnchorElement)
    if (event.defaultPrevented || event.button === 2 || !link?.href) return
    const own = new URL(link.href, location.href).origin === location.origin
    const newWindow =
      event.button === 1 || event.ctrlKey || event.metaKey || event.shiftKey || !isThisWindow(link.target)
    if (own ? !newWindow || link.download : false) return
    if (link.protocol === 'blob:' && link.download) return
    event.preventDefault()
    if (!own && /^https?:$/.test(link.protocol)) openExternal(link.href)
  }
  // The page's own listeners come first, and what they have handled stays theirs.
  addEventListener('click', onLink)
  addEventListener('auxclick', onLink)

  window.open = (address) => {
    const url = URL.canParse(String(address), location.href) ? new URL(String(address), location.href) : null
    if (url && url.origin !== location.origin && /^https?:$/.test(url.protocol)) openExternal(url.href)
    return null
  }

  addEventListener('contextmenu', (event) => {
    if (!event.composedPath().some(isEditable)) event.preventDefault()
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

const isThisWindow = (target: string) =>
  target === '' || target === '_self' || target === '_top' || target === '_parent'

const isEditable = (node: EventTarget) =>
  node instanceof HTMLElement &&
  (node.isContentEditable ||
    node.matches('textarea, input:not([type=button], [type=checkbox], [type=radio], [type=file])'))
