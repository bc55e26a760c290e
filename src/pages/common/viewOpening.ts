const WALKS = /^(?:Tab|Arrow|Home|End|Page)/

/** How often the user has led the focus somewhere. */
let moves = 0
let movesBefore = 0

const note = (event: KeyboardEvent | MouseEvent) => {
  // The second half of a double click means what the first one has opened.
  if (event instanceof KeyboardEvent ? WALKS.test(event.key) : event.detail < 2) moves++
}
for (const type of ['mousedown', 'keydown'] as const) window.addEventListener(type, note, { capture: true })

/** Another view is on its way. */
export function noteViewOpening(): void {
  movesBefore = moves
}

/** The user works elsewhere since the view was asked for. One that comes late leaves the focus there. */
export function hasUserGoneOn(): boolean {
  return moves !== movesBefore && document.activeElement !== null && document.activeElement !== document.body
}
