/*
 * Drives the changes, the merging and the clean-up through simulated computers. A change goes
 * through one computer's `do`, which stores the new state and clock together, and reaches another
 * computer only when that one hears it and merges the states. The expectations mostly read the
 * materialized list that `shown` gives, so they hold for what a user would see and not for how it
 * is stored. Time stands still unless a test moves `now`.
 */
import { dictionaryTermKey } from '@marnu/maker-shared/voice/dictionary/entries'
import { expect, test } from 'vitest'
import type { DictionaryLearningAction } from '../types'
import { deriveMoveTag, type HlcClock } from './hybridClock'
import { MAX_MOVE_EFFORT } from './limits'
import { materializeDictionary } from './materialize'
import { mergeDictionaryStates } from './mergeStates'
import { type DictionarySyncState, type DictionaryTermRecord, EMPTY_SYNC_STATE, toDictionaryMap } from './syncState'
import { addManualEntries, type DictionaryMutation, deleteTerms, editTerm, learnTerms } from './termChanges'
import { gcTombstones } from './tombstones'

const DAY = 24 * 60 * 60_000
const START = Date.UTC(2026, 0, 1)

class Computer {
  state: DictionarySyncState = EMPTY_SYNC_STATE
  clock: HlcClock
  now = START

  constructor(digit: number) {
    // Each zero becomes the digit, so computer 1 is 11111111-1111-1111-1111-111111111111. The ids
    // must differ, because counters and stamps are kept apart by them.
    const nodeId = '00000000-0000-0000-0000-000000000000'.replaceAll('0', `${digit}`)
    this.clock = { nodeId, wallMs: 0, counter: 0 }
  }
  do(mutation: DictionaryMutation): boolean {
    const { state, clock, changed } = mutation(this.state, this.clock)
    // A change that does nothing has to hand back the very same state object, and one that does
    // something a new one.
    expect(changed).toBe(state !== this.state)
    Object.assign(this, { state, clock })
    return changed
  }
  add = (...texts: string[]) => this.do((state, clock) => addManualEntries(state, clock, { texts, nowMs: this.now }))
  /**
   * The aliases are the whole list that the term shall have, so leaving them out takes out the
   * ones it has.
   */
  edit = (termKey: string | null, text: string, ...aliases: string[]) =>
    this.do((state, clock) => editTerm(state, clock, { termKey, text, aliases, nowMs: this.now }))
  delete = (...termKeys: string[]) =>
    this.do((state, clock) => deleteTerms(state, clock, { termKeys, nowMs: this.now }))
  learn = (term: string, action: DictionaryLearningAction['action'] = 'add_entry', ...aliases: string[]) =>
    this.do((state, clock) => learnTerms(state, clock, { actions: [{ action, term, aliases }], nowMs: this.now }))
  /**
   * Goes one way: the others learn nothing from it, and the clock of this computer stays where it
   * was.
   */
  hear(...others: Computer[]) {
    for (const { state } of others) this.state = mergeDictionaryStates(this.state, state)
  }
  /** Each term with what is heard in its place; what was learned in brackets. */
  get shown() {
    const entries = materializeDictionary(this.state).map(({ text, source, aliases }) => {
      const heard = aliases.map((alias) => ` ${alias.text}:${alias.count}`).join('')
      return source === 'manual' ? text + heard : `(${text}${heard})`
    })
    // Sorted, so that the expectations don't hang on the order in which the terms were
    // materialized.
    return entries.sort()
  }
}

const computers = () => [new Computer(1), new Computer(2), new Computer(3)] as const

test('computers that have heard of the same changes hold the same, in whatever order they heard', () => {
  // Names that objects have from birth are words like others.
  const words = ['Pelim', 'pelim', '__proto__', 'constructor', 'Kubernetes', 'Åsa', 'toString']
  let seed = 7
  const pick = <T>(list: readonly T[]): T => {
    // The numbers are the same in each run, so a failure can be repeated. The first seed is 7 *
    // 48271 = 337897, whose remainder by 3 is 1, so the second computer acts first.
    seed = (seed * 48_271) % 2_147_483_647
    return list[seed % list.length] as T
  }
  for (let round = 0; round < 40; round++) {
    const all = computers()
    for (let step = 0; step < 25; step++) {
      const [one, word, other] = [pick(all), pick(words), pick(words)]
      // A computer's time can also jump back by a day, so later changes can carry an earlier time.
      one.now += pick([-DAY, 0, 0, 1, DAY])
      // Only the chosen function runs, and the picks inside it are drawn only then.
      pick([
        () => one.add(word),
        () => one.delete(word),
        () => one.learn(word, pick(['add_entry', 'add_candidate', 'update_entry']), other),
        () => one.edit(pick([null, dictionaryTermKey(other)]), word, pick(words), pick(words)),
        () => one.hear(pick(all)),
      ])()
    }
    const [a, b, c] = all.map(({ state }) => state) as [DictionarySyncState, DictionarySyncState, DictionarySyncState]
    const merged = mergeDictionaryStates(mergeDictionaryStates(a, b), c)
    expect(mergeDictionaryStates(c, mergeDictionaryStates(b, a))).toEqual(merged)
    // Hearing once more what is already merged must change nothing.
    expect(mergeDictionaryStates(merged, b)).toEqual(merged)
    const list = materializeDictionary(merged)
    // Objects are compared without regard to the order of their keys, but in this list the order
    // counts too.
    expect(materializeDictionary(mergeDictionaryStates(b, mergeDictionaryStates(c, a)))).toEqual(list)
  }
})

test('what was learned and then deleted never comes back by itself, also from where it was learned at the same time', () => {
  const [one, other] = computers()
  one.learn('Pelim')
  other.learn('pelim', 'add_entry', 'pay limb')
  one.delete('Pelim')
  // The other addition has its own tag, which the deletion here didn't cover. It is still live
  // after the merge, and only the suppression keeps it out of sight.
  one.hear(other)
  expect(one.shown).toEqual([])
  expect(one.learn('Pelim')).toBe(false)
  one.add('Pelim')
  // The alias comes from the other computer's addition, which is still live and shows again beside
  // the manual one. The next deletion covers both, so after it the alias is gone.
  expect(one.shown).toEqual(['Pelim pay limb:1'])
  // By hand it can come and go as often as one likes.
  one.delete('Pelim')
  one.add('Pelim')
  expect(one.shown).toEqual(['Pelim'])
})

test('a word counts once it was seen twice, and as the user’s own once they have written it', () => {
  const [one, other] = computers()
  // The alias PELIM has the same key as the term itself and is dropped.
  one.learn('Pelim', 'add_candidate', 'pay limb', 'PELIM')
  expect(one.shown).toEqual([])
  other.learn('Pelim', 'add_candidate', 'pay limb')
  one.hear(other)
  // Learning one term runs the promotion over all records. Pelim has one sighting from each
  // computer, two in all, while Åsa has one and stays hidden.
  one.learn('Åsa', 'add_candidate')
  expect(one.shown).toEqual(['(Pelim pay limb:2)'])
  one.learn('PeLim', 'update_entry')
  expect(one.shown).toEqual(['(PeLim pay limb:2)'])
  one.edit('pelim', 'PELIM', 'pay limb')
  // The term is the user's by now, so this is counted but their spelling stays.
  one.learn('Pelim', 'update_entry')
  expect(one.shown).toEqual(['PELIM pay limb:2'])
  expect(one.add('pelim')).toBe(false)
})

test('an alias that was taken out is back only when it is heard anew', () => {
  const [one, other] = computers()
  for (let time = 0; time < 3; time++) one.learn('Pelim', 'add_entry', 'pay limb')
  other.hear(one)
  one.edit('pelim', 'Pelim')
  // The other computer still holds the three sightings from before the removal, and they must not
  // bring the alias back.
  one.hear(other)
  expect(one.shown).toEqual(['Pelim'])
  other.learn('Pelim', 'update_entry', 'pay limb')
  one.hear(other)
  // Only the sighting after the removal counts: 1, not 4.
  expect(one.shown).toEqual(['Pelim pay limb:1'])
  one.edit('pelim', 'Pelim')
  // The cutoff lies 200 - 180 = 20 days after the changes, so all their stamps have expired.
  const then = { nowMs: one.now + 200 * DAY, ttlMs: 180 * DAY }
  const small = gcTombstones(one.state, then)
  expect(JSON.stringify(small)).not.toContain('pay limb')
  expect(gcTombstones(small, then)).toBe(small)
})

test('what another computer still hears under the old name follows a renamed term, and stays with it', () => {
  const [one, other] = computers()
  one.add('Pelin')
  other.hear(one)
  one.edit('pelin', 'Pelim', 'pay limb')
  one.edit('pelim', 'Pelym', 'pay limb')
  // The same correction on both computers makes one term.
  other.learn('Pelin', 'update_entry', 'pelican')
  // Both computers derive the new tag from the same old tag and the same new key, so the merge
  // sees one addition. Its aliases then follow the second move on to Pelym.
  other.edit('pelin', 'Pelim', 'pelican')
  one.hear(other)
  expect(one.shown).toEqual(['Pelym pay limb:1 pelican:1'])
  one.state = gcTombstones(one.state, { nowMs: one.now + 200 * DAY, ttlMs: 180 * DAY })
  expect(one.shown).toEqual(['Pelym pay limb:1 pelican:1'])
  // The records of the old names held nothing but expired deletions. Their aliases had to be
  // written into the moved addition before they went.
  expect(Object.keys(one.state.records)).toEqual(['pelym'])
})

test('moves that were made up don’t multiply aliases without end', () => {
  const [one] = computers()
  const names = Array.from({ length: 600 }, (_, index) => `word ${index}`)
  one.edit(null, 'Pelim', ...names)
  one.delete('pelim')
  const [source] = Object.values(one.state.records.pelim?.incarnations ?? {})
  if (!source) throw new Error('nothing was added')
  // Each copy has the tag that a move of the deleted term to that name would have given it. If all
  // 600 took over all 600 aliases, there would be 360000.
  const copies = names.map((name): readonly [string, DictionaryTermRecord] => {
    const tag = deriveMoveTag(source.tag, name)
    const incarnations = toDictionaryMap([[tag, { ...source, tag, aliases: toDictionaryMap<never>([]) }]])
    return [name, { incarnations, tombstones: toDictionaryMap([]) }]
  })
  const hostile = { ...one.state, records: toDictionaryMap([...Object.entries(one.state.records), ...copies]) }
  const kept = gcTombstones(hostile, { nowMs: one.now + 200 * DAY, ttlMs: 180 * DAY })
  const additions = Object.values(kept.records).flatMap(({ incarnations }) => Object.values(incarnations))
  const count = additions.reduce((sum, { aliases }) => sum + Object.keys(aliases).length, 0)
  // All the copies stay, but the aliases they take over are bounded as a whole.
  expect([additions.length, count < MAX_MOVE_EFFORT + names.length]).toEqual([names.length, true])
})
