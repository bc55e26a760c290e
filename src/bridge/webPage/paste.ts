import type { PastedContent } from '@marnu/maker-shared/webBrowserView'

/**
 * Offers the page what the user pastes, as its own clipboard would. Answers the text that is left to be typed: the page has
 * taken care of the rest.
 */
export function paste({ text, html, files }: PastedContent): string {
  const target = document.activeElement ?? document.body
  const clipboardData = new DataTransfer()
  if (text) clipboardData.setData('text/plain', text)
  if (html) clipboardData.setData('text/html', html)
  for (const { name, type, base64 } of files) {
    const bytes = Uint8Array.from(atob(base64), (character) => character.charCodeAt(0))
    clipboardData.items.add(new File([bytes], name, { type }))
  }
  const event = new ClipboardEvent('paste', { clipboardData, bubbles: true, cancelable: true, composed: true })
  if (!target.dispatchEvent(event)) return ''
  const isRich = target instanceof HTMLElement && target.isContentEditable
  return isRich && html && document.execCommand('insertHTML', false, html) ? '' : text
}
