/*
 * Runs a ghost visibility over five made-up plug-ins and preferences held in memory. The text
 * function gives back its key, so results are compared by error code or plug-in key and not by
 * wording. The table takes `find` through its answers and refusals, and the tests below it cover a
 * stale copy, the composer's entries and the suggestions. They share one instance, which none of
 * them changes.
 */
import { ghostKeyOf } from '@marnu/maker-shared/ghosts/identity'
import { expect, test } from 'vitest'
import type { InstalledGhost } from '../types'
import { createGhostVisibility } from '.'

/**
 * `more` is spread last, so it replaces whole fields of the defaults, such as `enabled`. The cast
 * covers the fields that are left out.
 */
const ghost = (ghostId: string, namespace: string | null = null, more: Partial<InstalledGhost> = {}) =>
  ({
    ...{ key: ghostKeyOf({ namespace, ghostId }), namespace, enabled: true, revision: '1' },
    manifest: { schemaVersion: 3, id: ghostId, name: ghostId, version: '1.0.0' },
    ...more,
  }) as InstalledGhost

const retirement = { id: 'r', message: 'Use another one', isUnread: true }
const [notes, asleep, old] = [
  ghost('notes'),
  ghost('asleep', null, { enabled: false }),
  ghost('old', null, { retirement }),
]
const installed = [notes, asleep, old, ghost('board'), ghost('board', 'acme')]
/**
 * A sleeping and a retired plug-in are disabled here as well, so that the table shows which
 * refusal comes first: retired before disabled, disabled before asleep.
 */
const disabled = { '/work/shop': [notes.key, asleep.key, old.key] } as Readonly<Record<string, readonly string[]>>
const visibility = createGhostVisibility({
  ghosts: { list: () => installed, find: (key) => installed.find((one) => one.key === key) },
  preferences: {
    ...{ disabledIn: (folder) => disabled[folder] ?? [], recent: () => ['_root__gone', notes.key] },
    unused: () => ['_root__gone', '_ns__acme__board', notes.key],
  },
  t: (key) => key,
})

// The one id `board` exists twice. Without a namespace it is ambiguous, null picks the root one
// and `acme` the other.
test.each([
  ['notes', '/work', undefined, notes.key],
  [notes.key, '/work', undefined, notes.key],
  ['notes', '/work', 'acme', 'GHOST_NOT_FOUND'],
  ['gone', '/work', undefined, 'GHOST_NOT_FOUND'],
  ['board', '/work', undefined, 'GHOST_AMBIGUOUS'],
  ['board', '/work', null, '_root__board'],
  ['board', '/work', 'acme', '_ns__acme__board'],
  ['notes', '/work/shop', undefined, 'GHOST_DISABLED_IN_WORKDIR'],
  ['asleep', '/work/shop', undefined, 'GHOST_DISABLED_IN_WORKDIR'],
  ['asleep', '/work', undefined, 'GHOST_ASLEEP'],
  ['old', '/work/shop', undefined, 'GHOST_RETIRED'],
])('%s in %s, of namespace %s: %s', (reference, folder, namespace, expected) => {
  const found = visibility.find(reference, folder, namespace)
  expect(found.ok ? found.ghost.key : found.errorCode).toBe(expected)
})

test('what somebody holds is used no longer once it was updated', () => {
  expect(visibility.check(notes).ok).toBe(true)
  // The key still finds the installed plug-in, but its revision is '1' and the held one '0', so
  // `check` refuses.
  expect(visibility.check({ ...notes, revision: '0' }).ok).toBe(false)
})

test('the composer offers what is installed, as it is switched in the project', () => {
  const offered = visibility.composerEntries('/work/shop').map(({ key, isEnabled }) => [key, isEnabled])
  // The retired plug-in is missing from the entries, while the disabled ones stay with `isEnabled`
  // false.
  const boards = [['_root__board', true], ['_ns__acme__board', true]] // biome-ignore format: a list
  expect(offered).toEqual([[notes.key, false], [asleep.key, false], ...boards])
  // `_root__gone` leads both lists of the preferences but isn't installed, so it is passed over in
  // each.
  expect(visibility.suggestions()).toMatchObject({ recentKeys: [notes.key], newKey: '_ns__acme__board' })
})
