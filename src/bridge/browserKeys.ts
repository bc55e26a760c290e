/** With Ctrl: new window and tab, source, save, open, history, bookmark, print, downloads, reload. */
const WITH_COMMAND = new Set([...'ntusohdpjr'])

/** Takes back the keys by which a browser would act as one. What the page's own listeners have handled stays theirs. */
export function watchBrowserKeys(platform: string) {
  const isMac = platform === 'darwin'
  addEventListener('keydown', (event) => {
    if (event.defaultPrevented) return
    const { code, key, altKey, shiftKey } = event
    // The letter on the key counts, wherever it lies; on a keyboard without Latin letters its usual place does.
    const letter = (/^[a-z]$/i.test(key) ? key : code.replace(/^Key/, '')).toLowerCase()
    const command = (isMac ? event.metaKey : event.ctrlKey) && !altKey
    // Whoever comes from a terminal deletes a word with Ctrl+W, and must not lose the window.
    const closes = command && !isMac && /^(w|q|f4)$/.test(letter)
    const isHelp = code === 'F1'
    const isTaskManager = code === 'Escape' && shiftKey
    const leadsHome = code === 'Home' && altKey // in place of the app
    if (closes || isHelp || isTaskManager || leadsHome || (command && WITH_COMMAND.has(letter))) event.preventDefault()
    if (closes && letter === 'w' && !shiftKey) deleteWordBefore()
  })
}

function deleteWordBefore() {
  const selection = getSelection()
  if (!selection || !isEditable(document.activeElement)) return
  if (selection.isCollapsed) selection.modify('extend', 'backward', 'word')
  document.execCommand('delete')
}

export const isEditable = (node: EventTarget | null) =>
  node instanceof HTMLElement &&
  (node.isContentEditable ||
    node.matches('textarea, input:not([type=button], [type=checkbox], [type=radio], [type=file])'))
