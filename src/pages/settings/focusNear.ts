/** A row has gone, and the focus with it: the row in its place gets it, or the last one, or the tab when none is left. */
export function focusNear(rows: HTMLElement | null, selector: string, place: number): void {
  const buttons = [...(rows?.querySelectorAll<HTMLElement>(selector) ?? [])]
  const next = buttons[place] ?? buttons.at(-1) ?? document.querySelector<HTMLElement>('[role="tabpanel"]')
  next?.focus()
}
