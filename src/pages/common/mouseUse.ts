const WALKS = /^(?:Tab|Arrow|Home|End|Page|Escape)/

let isMouse = false

// `:focus-visible` is no help here: the browser sets it with the first key, also after a click.
const note = (event: Event) => {
  if (!(event instanceof KeyboardEvent)) isMouse = true
  else if (WALKS.test(event.key)) isMouse = false
}
for (const type of ['pointerdown', 'keydown']) window.addEventListener(type, note, { capture: true })

/** The focus is where the user has clicked, not where the keyboard has led: letters are then meant for the message. */
export const usesMouse = (): boolean => isMouse
