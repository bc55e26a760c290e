/*
 * Replays scripted window and mouse events against the swallowing of activation clicks and
 * compares which kinds a later listener still hears. Each row of the table runs its steps on an
 * event target of its own, with time stamps set by hand, so limits in milliseconds are met without
 * waiting.
 */
import { expect, test } from 'vitest'
import { installActivationClickSwallowing } from '.'

type Step = readonly [kind: string, at: number, button?: number]
const press = (at: number, button = 0): readonly Step[] =>
  ['pointerdown', 'mousedown', 'pointerup', 'mouseup', 'click'].map((kind, index) => [kind, at + index, button])

/** The events that a listener of the page still hears. */
function heard(steps: readonly Step[], platform: 'win32' | 'linux' = 'win32', isEnabled = true): string {
  const window = new EventTarget()
  const dispose = installActivationClickSwallowing({
    window: window as unknown as Window,
    platform,
    isEnabled: () => isEnabled,
  })
  const kinds: string[] = []
  // Added after the swallowing, so that an event stopped there no longer gets here.
  for (const [kind] of press(0)) window.addEventListener(kind, () => kinds.push(kind))
  for (const [kind, timeStamp, button = 0] of steps) {
    const event = Object.defineProperties(new Event(kind), {
      timeStamp: { value: timeStamp },
      button: { value: button },
    })
    window.dispatchEvent(event)
  }
  dispose()
  return kinds.join(' ')
}

const ALL = 'pointerdown mousedown pointerup mouseup click'
const back: readonly Step[] = [
  ['blur', 0],
  ['focus', 1000],
]

// The focus is at 1000: a press at 1010 comes 10 ms later and is swallowed, one at 1400 is past
// the 300 ms that the filter allows.
test.each<[string, string, string]>([
  ['the click that brings the window back', '', heard([...back, ...press(1010)])],
  ['the next one', ALL, heard([...back, ...press(1010), ...press(1500)])],
  ['one right after it', ALL, heard([...back, ...press(1010), ...press(1050)])],
  ['one long after the focus', ALL, heard([...back, ...press(1400)])],
  ['one without a blur before', ALL, heard([['focus', 1000], ...press(1010)])],
  ['one of the other button', ALL, heard([...back, ...press(1010, 2)])],
  ['one on another system', ALL, heard([...back, ...press(1010)], 'linux')],
  ['one that the user wants to have', ALL, heard([...back, ...press(1010)], 'win32', false)],
])('%s reaches the page as "%s"', (_, expected, actual) => expect(actual).toBe(expected))
