import type { UnsavedText } from '@marnu/maker-shared/channels'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { OpenFile, type OpenFileDeps } from './OpenFile'

/**
 * Null stands for a file that doesn't exist.
 */
let disk: string | null
let kept: UnsavedText | null
const place = { workdir: '/project', relPath: 'a.txt' }
/**
 * The time never changes, so `look` notices a new text by its size alone. A test that changes the
 * disk before `look` needs a text of another length, as `theirs` is to `one`.
 */
const info = () => ({ relPath: 'a.txt', type: 'file' as const, size: disk?.length ?? 0, mtimeMs: 0 })
const gone = new Error('gone')
/**
 * `satisfies` checks the shape but leaves the mocks their own type, so tests can still call
 * `mockResolvedValueOnce` on them.
 */
const deps = {
  stat: async () => (disk === null ? Promise.reject(gone) : info()),
  readFile: async () => {
    if (disk === null) throw gone
    return { ...info(), kind: 'text' as const, content: disk, version: disk, truncated: false, isEditable: true }
  },
  writeFile: vi.fn(async ({ content, version }: { content: string; version: string | null }) => {
    // Refuses a write that is based on an old version and tells the current one, which is null
    // when the file is gone.
    if (disk !== version) return { saved: false as const, version: disk }
    disk = content
    return { saved: true as const, version: content, mtimeMs: 0, size: content.length }
  }),
  unsaved: {
    read: async () => kept,
    keep: async ({ unsaved }: { unsaved: UnsavedText | null }) => {
      kept = unsaved
    },
  },
  isMissing: (failure: unknown) => failure === gone,
  confirmReplace: vi.fn(async () => true),
  report: vi.fn(),
} satisfies OpenFileDeps

beforeEach(() => {
  vi.useFakeTimers()
  disk = 'one'
  kept = null
})
afterEach(() => {
  vi.useRealTimers()
  // The count of questions in a test below relies on calls being cleared between tests.
  vi.clearAllMocks()
})

async function open() {
  const file = new OpenFile(place, deps)
  await file.load()
  return file
}

test('the host has the text within a second, and forgets it once it is saved', async () => {
  const file = await open()
  file.edit(() => 'one two', true)
  // The first edit starts a timer of 500 ms, so a second covers it.
  await vi.advanceTimersByTimeAsync(1000)
  expect(kept).toEqual({ text: 'one two', version: 'one' })

  const again = await open()
  expect([again.currentText(), again.getSnapshot().isRestored]).toEqual(['one two', true])
  expect(await again.save()).toBe(true)
  expect([disk, kept, again.getSnapshot().isModified]).toEqual(['one two', null, false])
})

test('what others have written goes only after a question about that very text', async () => {
  const file = await open()
  file.edit(() => 'mine', true)
  disk = 'theirs'
  await file.look()
  expect([file.getSnapshot().conflict, file.currentText()]).toEqual(['changed', 'mine'])
  deps.confirmReplace.mockResolvedValueOnce(false)
  expect([await file.save(), disk]).toEqual([false, 'theirs'])
  // The disk changes while the question is open, so the yes was about `theirs` and not about what
  // lies there now.
  deps.confirmReplace.mockImplementationOnce(async () => {
    disk = 'theirs again'
    return true
  })
  expect(await file.save()).toBe(true)
  // One question was declined, one was answered for `theirs`, and a third was needed for `theirs
  // again`.
  expect([disk, deps.confirmReplace.mock.calls.length]).toEqual(['mine', 3])
})

test('a file without changes follows the disk; one with changes outlives its file', async () => {
  const file = await open()
  disk = 'longer'
  await file.look()
  expect(file.getSnapshot().savedText).toBe('longer')
  disk = null
  await file.look()
  expect(file.getSnapshot().status).toBe('gone')
  disk = 'back'
  await file.look()
  expect(file.getSnapshot()).toMatchObject({ status: 'text', savedText: 'back' })

  file.edit(() => 'mine', true)
  disk = null
  await file.look()
  expect(file.getSnapshot()).toMatchObject({ status: 'text', conflict: 'gone' })
  // With the file gone the write is repeated with a null version, and no question is asked.
  expect([await file.save(), disk]).toEqual([true, 'mine'])
})

test('what is typed while the file is saved stays unsaved', async () => {
  const file = await open()
  file.edit(() => 'first', true)
  const saving = file.save()
  // `save` has already taken `first` as its content, before its first wait.
  file.edit(() => 'first second', true)
  expect(await saving).toBe(true)
  expect(disk).toBe('first')
  expect(file.getSnapshot().isModified).toBe(true)
  expect(kept?.text).toBe('first second')
})

test('two windows have the same unsaved text, and neither takes it from the one that is written in', async () => {
  const [one, two] = [await open(), await open()]
  one.edit(() => 'one two', true)
  // Keeps at once, without waiting for the timer, which also leaves no timer that would stop a
  // later `follow`.
  await one.keep()
  await two.follow()
  expect([two.currentText(), two.getSnapshot()]).toEqual(['one two', expect.objectContaining({ isModified: true })])

  two.edit(() => 'one two three', true)
  // The edit just before has a keep pending, so `follow` leaves the text alone.
  await two.follow()
  expect(two.currentText()).toBe('one two three')
  expect(await two.save()).toBe(true)
  // The save has cleared `kept`; finding nothing there, `one` reads the disk again.
  await one.follow()
  expect([one.currentText(), one.getSnapshot().isModified]).toEqual(['one two three', false])
})

test('a text that another window keeps while this one still reads the file is not missed', async () => {
  const file = new OpenFile(place, deps)
  const loading = file.load()
  // `load` has already asked the host and got null; `follow` waits for the loading and then asks
  // again.
  kept = { text: 'one two', version: 'one' }
  await Promise.all([loading, file.follow()])
  expect([file.currentText(), file.getSnapshot().isModified]).toEqual(['one two', true])
})
