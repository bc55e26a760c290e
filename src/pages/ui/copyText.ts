/** Puts a text on the clipboard. To be called from a click or a key: that is what allows it. */
export async function copyText(text: string): Promise<void> {
  try {
    await navigator.clipboard.writeText(text)
  } catch {
    // The browser refuses this to a window without the focus. What the user asks for by hand still works.
    if (!copyByHand(text)) throw new Error('the clipboard took no text')
  }
}

function copyByHand(text: string): boolean {
  let isTaken = false
  const onCopy = (event: ClipboardEvent) => {
    event.clipboardData?.setData('text/plain', text)
    event.preventDefault()
    event.stopImmediatePropagation()
    isTaken = event.clipboardData !== null
  }
  window.addEventListener('copy', onCopy, { capture: true, once: true })
  const isDone = document.execCommand('copy')
  window.removeEventListener('copy', onCopy, { capture: true })
  return isDone && isTaken
}
