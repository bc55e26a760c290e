/*
 * Runs whole dictionaries on files in a temporary folder and lets them talk to each other in
 * memory. `open` makes one dictionary with its file and short forms of its requests; `connect`
 * joins several through exchanges whose transport hands each frame straight to the receiver and
 * notes it in `sent`. Timers and the date are fake, so a test has to step past
 * BROADCAST_DEBOUNCE_MS before a local change travels.
 */
import fs from 'node:fs'
import os from 'node:os'
import path from 'node:path'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { createVoiceDictionary } from '.'
import { createDictionaryExchange, type DictionaryStateFrame } from './exchange'
import { BROADCAST_DEBOUNCE_MS, MAX_STATE_FRAME_BYTES } from './limits'

const folder = fs.mkdtempSync(path.join(os.tmpdir(), 'voice-dictionary-'))
const YEAR = 365 * 24 * 60 * 60_000
/**
 * Gives each `open()` without a name its own file; the same name opens the same file again.
 */
let files = 0
beforeEach(() => void vi.useFakeTimers())
afterEach(() => void vi.useRealTimers())
afterEach(() => fs.rmSync(folder, { recursive: true, force: true }))

function open(name = `${files++}`) {
  const onChanged = vi.fn()
  const filePath = path.join(folder, `${name}.json`)
  const { requests, store, ...dictionary } = createVoiceDictionary({ filePath, onChanged })
  const caller = { kind: 'window', window: {} } as Parameters<typeof requests.get>[0]
  return {
    ...{ dictionary, store, filePath, onChanged },
    add: (...texts: string[]) => requests.importManualDictionaryEntries(caller, texts),
    save: (id: string | null, text: string, ...aliases: string[]) => requests.save(caller, { id, text, aliases }),
    remove: (...ids: string[]) => requests.remove(caller, ids),
  }
}
type Opened = ReturnType<typeof open>

/** Computers that reach each other. What they say passes as JSON. */
function connect(...computers: readonly Opened[]) {
  const sent: (readonly [from: number, to: string, frame: DictionaryStateFrame])[] = []
  const isShared = { value: true }
  const log = { info: vi.fn(), warn: vi.fn(), error: vi.fn() }
  const exchanges = computers.map(({ store }, from) =>
    createDictionaryExchange({
      ...{ store, log, isShared: () => isShared.value },
      transport: {
        listOnlineDesktopDevices: async () => computers.flatMap((_, to) => (to === from ? [] : [`${to}`])),
        async sendState(to, frame) {
          sent.push([from, to, frame])
          // Waits until the receiver is done, replies included, so one awaited broadcast covers
          // the whole exchange. The trip through JSON gives the receiver objects of its own.
          await exchanges[Number(to)]?.handleIncomingDictionaryState(`${from}`, JSON.parse(JSON.stringify(frame)))
        },
        onOnline: () => () => {},
      },
    }),
  )
  return { exchanges, sent, isShared, log }
}

test('computers tell each other of all changes of a moment at once, and stop when nobody learns more', async () => {
  const [one, other] = [open(), open()]
  other.add('Åsa')
  const { exchanges, sent, isShared } = connect(one, other)
  one.add('Pelim', 'Åsa')
  one.save('pelim', 'Pelym', 'pay limb')
  one.dictionary.learn([{ action: 'add_entry', term: 'Kubernetes', aliases: [] }])
  await vi.advanceTimersByTimeAsync(BROADCAST_DEBOUNCE_MS)
  // Each change started the wait anew, so there is one broadcast. 0 tells 1, 1 learns and replies,
  // 0 learns of the other 'Åsa' and replies, 1 learns nothing more. The slice lets an exchange
  // that ends sooner pass too.
  expect(sent.map(([from, to]) => `${from}${to}`)).toEqual(['01', '10', '01'].slice(0, sent.length))
  expect(other.dictionary.terms().toSorted()).toEqual(['Kubernetes', 'Pelym', 'Åsa'])
  expect(other.store.getState()).toEqual(one.store.getState())
  expect(other.onChanged).toHaveBeenCalledTimes(2)

  sent.length = 0
  await exchanges[0]?.broadcastToAllPeers('online')
  // Both hold the same by now, so a plain frame gets no answer. With `requestReply` come two more,
  // the frame and its answer: 1 + 2 = 3.
  expect(sent).toHaveLength(1)
  await exchanges[0]?.broadcastToAllPeers('online', { requestReply: true })
  expect(sent).toHaveLength(3)

  isShared.value = false
  other.remove('Pelym')
  await vi.advanceTimersByTimeAsync(BROADCAST_DEBOUNCE_MS)
  await exchanges[0]?.handleIncomingDictionaryState('1', { frameVersion: 1, state: other.store.getState() })
  expect(one.dictionary.terms()).toContain('Pelym')
})

// Each row names what is wrong, the part of the frame's JSON to replace, and what goes there; `$1`
// puts the matched node id back. Nine digits of z are 36 ** 9 - 1 = 101,559,956,668,415 ms, over
// 3,000 years after 1970 and so past MAX_CLOCK_LEAD_MS.
test.each([
  ['another version', '"version":1', '"version":2'],
  ['a stamp of another kind', /"textStamp":"/, '"textStamp":" '],
  ['a stamp from a time far ahead', /"mutationVector":\{"([^"]+)":"[^@]+/, '"mutationVector":{"$1":"zzzzzzzzzzzzzzz'],
  ['a count that leaves no room for ours', /"counters":\{"([^"]+)":1/, '"counters":{"$1":9007199254740991'],
  ['a count of nobody', /"counters":\{"[^"]+"/, '"counters":{"__proto__"'],
  ['an addition under the tag of another one', /"tag":"0/, '"tag":"1'],
  ['a list where records belong', /"suppressed":\{\}/, '"suppressed":[]'],
  ['a text without end', '"text":"Pelim"', `"text":"${'a'.repeat(1000)}"`],
  ['maps without end', '"suppressed":{}', () => `"suppressed":${JSON.stringify(manySuppressed())}`],
])('a state with %s changes nothing', async (_, whole, hostile) => {
  const [one, other] = [open(), open()]
  one.add('Åsa')
  other.add('Pelim')
  const frame = JSON.stringify({ frameVersion: 1, state: other.store.getState() })
  const changed = frame.replace(whole, hostile as string)
  // `replace` gives back the same text when it finds nothing. Without this check, a row that no
  // longer fits the format would test an unchanged frame.
  expect(changed).not.toBe(frame)
  const before = fs.readFileSync(one.filePath, 'utf8')
  const { exchanges, log } = connect(one)
  await exchanges[0]?.handleIncomingDictionaryState('1', JSON.parse(changed))
  expect(log.warn).toHaveBeenCalledOnce()
  expect(fs.readFileSync(one.filePath, 'utf8')).toBe(before)
  await exchanges[0]?.handleIncomingDictionaryState('1', JSON.parse(frame))
  expect(one.dictionary.terms()).toHaveLength(2)
})

/**
 * Builds a map whose stamps have the right form and which is too large only as a whole: 3,000,000
 * / 80 = 37,500 entries of more than 80 bytes each.
 */
function manySuppressed() {
  const stamp = `000000000000000@${'0'.repeat(8)}${'-0000'.repeat(3)}-${'0'.repeat(12)}`
  const count = MAX_STATE_FRAME_BYTES / 80
  return Object.fromEntries(Array.from({ length: count }, (_, index) => [`word ${index}`, { text: '', stamp }]))
}

test('a computer whose clock is years off still shares its changes, and hears those of others', async () => {
  const [one, other] = [open(), open()]
  // 30 years are within the 100 of MAX_CLOCK_LEAD_MS, so the stamps of `other` are accepted.
  vi.setSystemTime(Date.now() + 30 * YEAR)
  other.add('Pelim')
  vi.setSystemTime(Date.now() - 30 * YEAR)
  connect(one, other)
  one.add('Åsa')
  await vi.advanceTimersByTimeAsync(BROADCAST_DEBOUNCE_MS)
  // By now `one` has merged a stamp 30 years ahead and moved its own clock there. Otherwise this
  // removal would be stamped earlier than the addition it removes.
  one.remove('Pelim')
  one.save('åsa', 'ÅSA')
  await vi.advanceTimersByTimeAsync(BROADCAST_DEBOUNCE_MS)
  expect(other.dictionary.terms()).toEqual(['ÅSA'])
})

test('a full dictionary takes what fits, and says what it has left', () => {
  const { add, save, remove, dictionary } = open()
  expect(add(...Array.from({ length: 995 }, (_, index) => `word ${index}`))).toMatchObject({ importedCount: 995 })
  // 995 entries leave room for 5 more. 'WORD 7' has the key of 'word 7' and takes no room, so 5
  // names go in and 5 are left.
  expect(add('WORD 7', ...Array.from({ length: 10 }, (_, index) => `name ${index}`))).toEqual({
    importedCount: 5,
    duplicateExistingCount: 1,
    capacitySkippedCount: 5,
  })
  expect(() => save(null, 'one more')).toThrow('full')
  expect(dictionary.learn([{ action: 'add_entry', term: 'one more', aliases: [] }])).toEqual([])
  expect(() => save('word 7', 'Word 8')).toThrow('already')
  save('word 7', 'Word 7', 'world seven')
  remove('word 8')
  save(null, 'one more')
  expect(dictionary.aliasHints()).toEqual([
    { term: 'Word 7', frequency: 1, aliases: [{ text: 'world seven', count: 1 }] },
  ])
})

test('what is stored outlasts damage to a part of it, and what a newer app has written stays as it is', () => {
  const { add, filePath } = open('kept')
  add('Pelim', 'Åsa')
  const stored = JSON.parse(fs.readFileSync(filePath, 'utf8'))
  stored.state.records.pelim.incarnations = 7
  fs.writeFileSync(filePath, JSON.stringify(stored))
  const again = open('kept')
  expect(again.dictionary.terms()).toEqual(['Åsa'])
  again.add('Pelim')
  expect(open('kept').dictionary.terms()).toHaveLength(2)

  const newer = JSON.stringify({ ...stored, state: { version: 2, words: ['Pelim'] } })
  fs.writeFileSync(filePath, newer)
  // `again` was opened before the file was replaced and still notices, because the store looks for
  // changes at each read.
  expect(() => again.add('more')).toThrow('newer client')
  expect(again.dictionary.learn([{ action: 'add_entry', term: 'more', aliases: [] }])).toEqual([])
  expect(fs.readFileSync(filePath, 'utf8')).toBe(newer)
})
