/*
 * Tests how drafts of the composer survive sends, refusals, crashes, several windows and a change
 * of where they are stored. Most tests build a ComposerDraftStore over a storage in memory, and a
 * second store over the same storage plays the next page or another window. The later ones put
 * HostDraftStorage over a faked host and look at what reaches it. Recovery asks the host
 * asynchronously, so its outcome is awaited with vi.waitFor, while what must hold at once is
 * checked directly.
 */
import { MAX_DRAFT_LENGTH } from '@marnu/maker-shared/channels'
import { expect, test, vi } from 'vitest'

// Both stores create a logger while they load, so the window with its bridge is put in place
// first. That is also why they are imported dynamically below.
vi.hoisted(() => Object.assign(globalThis, { window: { hostBridge: { logToMain: () => {} } } }))
const { ComposerDraftStore } = await import('./ComposerDraftStore')
const { HostDraftStorage } = await import('./HostDraftStorage')

/**
 * Serves both as the browser's Storage (length, key, clear) and as the DraftStorage of the
 * composer (keys, flush), all on one Map.
 */
function storage() {
  const items = new Map<string, string>()
  return {
    // A getter, because a plain property would stay at the 0 it had when the object was made.
    get length() {
      return items.size
    },
    key: (index: number) => [...items.keys()][index] ?? null,
    keys: () => [...items.keys()],
    clear: () => items.clear(),
    getItem: (key: string) => items.get(key) ?? null,
    setItem: (key: string, value: string) => void items.set(key, value),
    removeItem: (key: string) => void items.delete(key),
    flush: async () => {},
  }
}

/**
 * A new store has nothing in memory, so calling this twice with the same `kept` acts out a reload.
 * The window id stays 1 unless overridden, so the next page counts as the same window and may
 * settle its messages without waiting.
 */
const page = (
  kept = storage(),
  taken: readonly string[] = [],
  options: Partial<ConstructorParameters<typeof ComposerDraftStore>[0]> = {},
) =>
  new ComposerDraftStore({
    storage: kept,
    owner: () => 'me',
    listMessages: async () => taken,
    removeSession: () => {},
    windowId: 1,
    wait: async () => {},
    // Saves within the change itself, so the tests can look into the storage right after a call.
    schedule: (work) => work(),
    ...options,
  })

/**
 * One paragraph for each line. Joined drafts can so be written as saying('first', 'second').
 */
const saying = (...lines: string[]) => ({
  type: 'doc' as const,
  content: lines.map((text) => ({ type: 'paragraph', content: [{ type: 'text', text }] })),
})

test('a refused message comes back before what was written meanwhile, with the reason', () => {
  const drafts = page()
  drafts.updateDraftText('s', saying('first'))
  const { end } = drafts.beginSend('s')
  expect(drafts.get('s')).toEqual({ attachments: [] })
  drafts.updateDraftText('s', saying('second'))
  // A problem makes `end` join the sent draft and the current one, in that order, and attach the
  // reason.
  end('The host is not ready.')
  expect(drafts.get('s')).toEqual({
    text: saying('first', 'second'),
    attachments: [],
    problem: 'The host is not ready.',
  })
})

test('an accepted message is gone, in the next page, too', () => {
  const kept = storage()
  const drafts = page(kept)
  drafts.updateDraftText('s', saying('first'))
  drafts.beginSend('s').end()
  // Nothing is written and nothing is in flight, so the key is removed, not stored as an empty
  // draft.
  expect(kept.length).toBe(0)
  expect(page(kept).get('s')).toEqual({ attachments: [] })
})

test('what the host has not answered when the page ends is the draft of the next page', () => {
  const kept = storage()
  const drafts = page(kept)
  drafts.updateDraftText('s', saying('on its way'))
  // `leaves` is not called, so the message never went out. The next page joins it to the draft on
  // its first read, without asking the host.
  drafts.beginSend('s')
  drafts.updateDraftText('s', saying('next'))
  expect(page(kept).get('s').text).toEqual(saying('on its way', 'next'))
})

test('a page that ends while messages are on their way leaves those to the next that the host has not taken', async () => {
  const kept = storage()
  const drafts = page(kept)
  for (const clientId of ['taken', 'lost', 'lost too']) {
    drafts.updateDraftText('s', saying(clientId))
    // The promise can be ignored here: `leaves` saves before it waits for the flush.
    void drafts.beginSend('s').leaves({ sessionId: 's', clientId })
  }
  drafts.updateDraftText('s', saying('next'))
  const next = page(kept, ['taken'])
  // The answer of the host is still to come, so only the unsent text shows.
  expect(next.get('s').text).toEqual(saying('next'))
  // The messages are settled from the last to the first, each put before the draft: 'lost too'
  // before 'next', then 'lost' before both. 'taken' is in the host's list and is dropped.
  await vi.waitFor(() => expect(next.get('s').text).toEqual(saying('lost', 'lost too', 'next')))
  expect(page(kept).get('s')).toEqual(next.get('s'))
})

test.each([
  { what: 'taken', known: ['first'], draft: undefined, removed: [] },
  { what: 'lost', known: [], draft: saying('first'), removed: [['s']] },
  { what: 'lost, but the user has written there since', known: ['other'], draft: saying('first'), removed: [] },
])('after a crash no session stays that was made for a message it never got: $what', async (host) => {
  const kept = storage()
  const removeSession = vi.fn()
  // Scheduled saves never run in this page, so what the next one finds was written by the save
  // inside `leaves`.
  const crashing = page(kept, [], { schedule: () => {} })
  crashing.updateDraftText('new', saying('first'))
  void crashing.beginSend('new').leaves({ sessionId: 's', clientId: 'first' })
  const next = page(kept, host.known, { removeSession })
  expect(next.get('new').text).toBeUndefined()
  // The id stands in the storage as long as the message is in flight. If the host has taken it,
  // the key goes altogether, hence the empty string.
  await vi.waitFor(() => expect(kept.getItem('me.new') ?? '').not.toContain('clientId'))
  expect(next.get('new').text).toEqual(host.draft)
  // Only an empty message list removes the session. With 'other' in it the text still comes back,
  // but the session stays.
  expect(removeSession.mock.calls).toEqual(host.removed)
})

test.each([
  { what: 'taken out', kept: [], own: undefined },
  { what: 'refused', kept: ['gone'], own: undefined },
  { what: 'taken out before the draft of its composer', kept: [], own: saying('next') },
])('what a message said that is $what is always in one place', async ({ kept: after, own }) => {
  const kept = storage()
  let conversation: readonly string[] = ['gone']
  // Reads the variable at each call, so both pages see the conversation as it is at that moment.
  const options = { listMessages: async () => conversation }
  const drafts = page(kept, [], options)
  if (own) drafts.updateDraftText('s', own)
  const message = { sessionId: 's', clientId: 'gone' }
  const said = { text: saying('it'), attachments: [] }
  // If the host still lists 'gone', the draft stays as it was. Otherwise the text comes back
  // before it: 'it', then 'next'.
  const expected = after.length ? own : saying('it', ...(own ? ['next'] : []))
  await drafts.takeBack(message, said, async () => {
    conversation = after
    // The app dies here.
    const next = page(kept, [], options)
    // The first read finds the message that takeBack stored before it called this function, and
    // starts to settle it.
    next.get('s')
    await vi.waitFor(() => expect(next.get('s').text).toEqual(expected))
  })
  // The first page lives on here and settles the message from its own memory, with the same
  // result.
  expect(drafts.get('s').text).toEqual(expected)
})

test('a draft that the browser kept although it was sent is dropped, and one that was not stays', async () => {
  const kept = storage()
  const drafts = page(kept)
  drafts.updateDraftText('s', saying('sent'))
  drafts.updateDraftText('other', saying('not sent'))
  // updateDraftText gave the draft an id; a host that knows this id has already got the draft.
  const next = page(kept, [drafts.get('s').clientId ?? ''])
  expect(next.get('other').text).toEqual(saying('not sent'))
  next.get('s')
  await vi.waitFor(() => expect(next.get('s')).toEqual({ attachments: [] }))
  expect(next.get('other').text).toEqual(saying('not sent'))
})

test('what was begun for a new session goes on in it, after what the session gave back', () => {
  const drafts = page()
  drafts.setComposerDraft('s', { text: saying('first'), attachments: [], problem: 'The folder is gone.' })
  drafts.updateDraftText('new', saying('second'))
  // The target's draft comes first and its problem is kept, while the source is left empty.
  drafts.move('new', 's')
  expect(drafts.get('new')).toEqual({ attachments: [] })
  expect(drafts.get('s')).toEqual({ text: saying('first', 'second'), attachments: [], problem: 'The folder is gone.' })
})

test('a refused message comes back although another window has written meanwhile', () => {
  const kept = storage()
  const sending = page(kept)
  sending.updateDraftText('s', saying('first'))
  const { leaves, end } = sending.beginSend('s')
  void leaves({ sessionId: 's', clientId: 'first' })
  page(kept, [], { windowId: 2 }).updateDraftText('s', saying('from there'))
  // Takes the storage key, not the session id. The draft comes from the storage, but the window's
  // own message in flight stays the object in memory; `end` finds it by identity and would ignore
  // a parsed copy.
  sending.readAgain('me.s')
  end('The host is not ready.')
  expect(sending.get('s').text).toEqual(saying('first', 'from there'))
})

test('a window that opens while another one sends waits for the outcome', async () => {
  const kept = storage()
  const removeSession = vi.fn()
  const sending = page(kept)
  sending.updateDraftText('new', saying('first'))
  void sending.beginSend('new').leaves({ sessionId: 's', clientId: 'first' })
  const taken: string[] = []
  // The host takes the message during the wait: the array filled here is the one that listMessages
  // returns.
  const wait = async () => void taken.push('first')
  const other = page(kept, taken, { windowId: 2, removeSession, wait })
  expect(other.get('new').text).toBeUndefined()
  // Window 2 has found 'first' in the list and dropped it, which leaves nothing to store.
  await vi.waitFor(() => expect(kept.length).toBe(0))
  expect(other.get('new').text).toBeUndefined()
  expect(removeSession).not.toHaveBeenCalled()
})

test('a damaged draft reads as an empty one', () => {
  const kept = storage()
  const key = 'me.s'
  // Broken JSON, JSON of the wrong shape, and a draft whose document and attachment are malformed.
  for (const text of ['{', '[]', '{"draft":{"text":{"type":"doc"},"attachments":[{"id":1}]}}']) {
    kept.setItem(key, text)
    // A new page for each text, since a store reads a key only once and then answers from memory.
    expect(page(kept).get('s')).toEqual({ attachments: [] })
  }
})

test('the drafts of an earlier version go to the host once, and leave the browser when it has them', async () => {
  const browser = storage()
  browser.setItem('marnu.composerDraft.me.s', 'old')
  browser.setItem('marnu.composerDraft.me.known', 'old')
  browser.setItem('marnu.theme', 'dark')
  const texts: Record<string, string | null> = { 'me.known': 'newer' }
  const flush = vi.fn<() => Promise<void>>().mockRejectedValueOnce(new Error('the disk is full')).mockResolvedValue()
  const start = () =>
    new HostDraftStorage(
      {
        // The same snapshot at both starts, so the second one hands over 'me.s' again after the
        // failed flush.
        readAll: () => ({ ownerId: 'me', texts: { 'me.known': 'newer' } }),
        save: (key, text) => void Object.assign(texts, { [key]: text }),
        flush,
        onSaved: () => () => {},
      },
      1,
      browser,
      () => {},
    )
  // The old draft is readable as soon as the constructor returns, before the host has confirmed
  // anything.
  expect(start().getItem('me.s')).toBe('old')
  await vi.waitFor(() => expect(flush).toHaveBeenCalledTimes(1))
  // The flush failed, so all three keys are still in the browser.
  expect(browser.length).toBe(3)
  start()
  await vi.waitFor(() => expect(browser.keys()).toEqual(['marnu.theme']))
  // The host's own 'newer' wins over the browser's 'old' under the same name.
  expect(texts).toEqual({ 'me.known': 'newer', 'me.s': 'old' })
})

test('what was half written without an account goes on in the account that has taken it along', () => {
  const local = storage()
  page(local, [], { owner: () => 'local' }).updateDraftText('s', saying('half a thought'))
  const text = local.getItem('local.s') ?? ''
  const texts = new Map([
    ['local.s', text],
    ['local.known', text],
    ['global:ada.known', 'its own'],
  ])
  const start = (ownerId: string) =>
    new HostDraftStorage(
      {
        readAll: () => ({ ownerId, texts: Object.fromEntries(texts) }),
        // A null text means that the draft is to be deleted.
        save: (key, saved) => void (saved === null ? texts.delete(key) : texts.set(key, saved)),
        flush: async () => {},
        onSaved: () => () => {},
      },
      1,
      storage(),
      () => {},
    )
  expect(start('local').keys()).toContain('local.s')
  const owner = 'global:ada'
  // 'local.s' has become 'global:ada.s'. Spreading the storage works because its methods are arrow
  // functions held in fields, which keep their `this`.
  expect(page({ ...storage(), ...start(owner) }, [], { owner: () => owner }).get('s').text).toEqual(
    saying('half a thought'),
  )
  // A draft that is sent later must not come back from its old name.
  expect(Object.fromEntries(texts)).toEqual({ 'global:ada.s': text, 'global:ada.known': 'its own' })
})

test('a draft that has become too long to be kept says so, once', () => {
  const saved: number[] = []
  const onTooLong = vi.fn()
  const host = {
    readAll: () => ({ ownerId: 'me', texts: {} }),
    save: (_key: string, text: string | null) => void saved.push(text?.length ?? 0),
  }
  const drafts = new HostDraftStorage(
    { ...host, flush: async () => {}, onSaved: () => () => {} },
    1,
    storage(),
    onTooLong,
  )
  for (const length of [5, MAX_DRAFT_LENGTH + 1, MAX_DRAFT_LENGTH + 2, 6]) drafts.setItem('me.s', 'x'.repeat(length))
  // 5 is saved, the first overlong text is reported, the second is passed over, and 6 is saved.
  expect([saved, onTooLong.mock.calls.length]).toEqual([[5, 6], 1])
  // The next draft, once that one is sent, is another matter.
  drafts.setItem('me.s', 'x'.repeat(MAX_DRAFT_LENGTH + 1))
  // Removal forgets that the user was told, so the next overlong text is reported again: one call
  // from the loop and one on either side of this line make three.
  drafts.removeItem('me.s')
  drafts.setItem('me.s', 'x'.repeat(MAX_DRAFT_LENGTH + 1))
  expect(onTooLong.mock.calls.length).toBe(3)
})
