/** Where one writes or answers in a pane; failing that, the pane's own buttons. */
const TARGETS = ['[data-requests]', '[contenteditable="true"]', 'button']

export function focusPane(key: string): void {
  const pane = document.querySelector(`[data-pane="${CSS.escape(key)}"]`)
  for (const selector of TARGETS) {
    const target = pane?.querySelector<HTMLElement>(selector)
    if (!target) continue
    target.focus()
    return
  }
}
