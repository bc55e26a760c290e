/*
 * Checks how input is gathered and sent by InputRoad, how withInput joins events, and how
 * inputOfKey translates keys. The road tests run on fake timers with a line that answers only on
 * demand, so each test decides what gathers while a batch is on its way.
 */
import type { DesktopInput } from '@marnu/maker-shared/remoteDesktop/inputEvents'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { InputRoad, withInput } from './InputRoad'
import { inputOfKey } from './keys'

beforeEach(() => {
  vi.useFakeTimers()
})
afterEach(() => {
  vi.useRealTimers()
})

const move = (x: number): DesktopInput => ({ kind: 'move', x, y: 0 })
const key = (code: string, down = true): DesktopInput => ({ kind: 'key', code, down })

/** A line that answers when the test says so. */
function road() {
  const sent: (readonly DesktopInput[])[] = []
  const answers: (() => void)[] = []
  // Each batch is recorded when it is sent, and stays unanswered until the test takes its promise
  // from the queue.
  const made = new InputRoad((_, events) => {
    sent.push(events)
    return new Promise<void>((resolve) => answers.push(resolve))
  })
  const answer = async () => {
    answers.shift()?.()
    // Moves the clock by nothing, but lets the promise callbacks run, so the next batch has been
    // sent when this returns.
    await vi.advanceTimersByTimeAsync(0)
  }
  return { made, sent, answer }
}

test('while a batch is on its way the next one gathers, with the last place only and the whole turn of the wheel', async () => {
  const { made, sent, answer } = road()
  for (const x of [0.1, 0.2, 0.3]) made.add(move(x))
  for (const dy of [1500, 1500]) made.add({ kind: 'scroll', dx: 0, dy })
  for (const text of ['a', 'b']) made.add({ kind: 'text', text })
  await answer()
  // The first move leaves at once. Of the others only 0.3 remains, the two turns of 1500 end at
  // 2000 instead of 3000, and "a" and "b" become one text.
  expect(sent).toEqual([[move(0.1)], [move(0.3), { kind: 'scroll', dx: 0, dy: 2000 }, { kind: 'text', text: 'ab' }]])
})

test('what has waited too long is done no more, and every key goes up', async () => {
  const { made, sent, answer } = road()
  made.add(key('ShiftLeft'))
  made.add(key('Enter'))
  await vi.advanceTimersByTimeAsync(3000)
  await answer()
  // Enter waited 3 seconds behind the unanswered Shift, so it is dropped and a release goes out in
  // its place.
  expect(sent.at(-1)).toEqual([{ kind: 'release' }])
  // Even numbers press and odd ones let go. The five expected after the release fit numbers 65 to
  // 69: up, down, up, down, up.
  for (let time = 0; time < 70; time++) made.add(key('Enter', time % 2 === 0))
  await answer()
  expect(sent.at(-1)).toEqual([
    { kind: 'release' },
    ...Array.from({ length: 5 }, (_, time) => key('Enter', time % 2 === 1)),
  ])
})

test('who holds a key says so again and again; a paste waits for the clipboard', async () => {
  const { made, sent, answer } = road()
  made.add(key('ControlLeft'))
  await answer()
  await vi.advanceTimersByTimeAsync(700)
  // The empty batch is the repeated sign that Control is still held.
  expect(sent).toEqual([[key('ControlLeft')], []])
  await answer()
  let open = () => {}
  made.holdFor(new Promise<void>((resolve) => (open = resolve)))
  made.add(key('KeyV'))
  await vi.advanceTimersByTimeAsync(100)
  expect(sent).toHaveLength(2)
  open()
  await vi.advanceTimersByTimeAsync(0)
  expect(sent.at(-1)).toEqual([key('KeyV')])
  made.end()
})

test('a long text stays in pieces that are allowed', () => {
  const long: DesktopInput = { kind: 'text', text: 'x'.repeat(4000) }
  // Joined they would have 8000 letters, so they stay two events, unlike the short texts above.
  expect(withInput([long], long)).toHaveLength(2)
})

const pressed = (code: string) => [key(code), key(code, false)]
// Undefined leaves the key to the text field, while an empty list means it is handled but nothing
// is sent. A modifier gives only its press, since it stays down; other keys give press and release
// together.
test.each([
  ['a letter becomes text here', { key: 'a', code: 'KeyQ' }, undefined],
  ['with Ctrl it is that letter, wherever it stands', { key: 'a', code: 'KeyQ', ctrlKey: true }, pressed('KeyA')],
  ['a sign of the third level', { key: '@', code: 'KeyQ', ctrlKey: true, altKey: true, third: true }, undefined],
  ['an input method', { key: 'Process', code: 'KeyA', keyCode: 229 }, undefined],
  ['the right Shift', { key: 'Shift', code: 'ShiftRight' }, [key('ShiftLeft')]],
  ['a key that repeats', { key: 'Backspace', code: 'Backspace', repeat: true }, pressed('Backspace')],
  ['a key that nobody knows there', { key: 'AudioVolumeUp', code: 'AudioVolumeUp' }, []],
])('%s', (_, { third = false, ...event }: { key: string; code: string; third?: boolean }, made) => {
  const plain = { ctrlKey: false, altKey: false, metaKey: false, repeat: false, isComposing: false, keyCode: 0 }
  // The modifier check answers the same for whatever name it is asked about; the fields of each
  // case override the plain ones.
  expect(inputOfKey({ ...plain, getModifierState: () => third, ...event }, true)).toEqual(made)
})
