/*
 * Runs placePlugins in a chain, each call on places from an earlier one, and checks the order of
 * titles, the waiting list and moves within the sidebar.
 */
import type { GhostManifest } from '@marnu/maker-shared/ghosts/manifest'
import { expect, test, vi } from 'vitest'

vi.hoisted(() => Object.assign(globalThis, { window: { hostBridge: {} } }))
const { placePlugins, withMoved } = await import('./pluginPlaces')

const plugin = (key: string, title?: string, isEnabled = true) => ({
  ...{ key, isEnabled },
  manifest: { id: key, name: key, ...(title && { mainView: { html: 'a.html', title } }) } as GhostManifest,
})
const nothing = { screens: [], shown: [], known: [], unseen: [], hasNews: false }

test('the first screens of plug-ins go into the sidebar, later ones wait until the user has seen them', () => {
  // A plug-in without a main view has no screen, so known stays empty and the following call still
  // counts as the first.
  const none = placePlugins(nothing, [plugin('tools')], 'en')
  expect(none).toEqual(nothing)
  const first = placePlugins(none, [plugin('b', 'élan'), plugin('a', 'Zoo'), plugin('c', 'Eagle')], 'en')
  expect(first.screens.map(({ title }) => title)).toEqual(['Eagle', 'élan', 'Zoo'])
  expect(first).toMatchObject({ shown: ['c', 'b', 'a'], unseen: [] })
  const later = placePlugins(first, [plugin('a', 'Zoo', false), plugin('b', 'élan'), plugin('d', 'New')], 'en')
  // One that is switched off keeps its place.
  expect(later).toMatchObject({ shown: ['c', 'b', 'a'], unseen: ['d'] })
  expect(later.screens.map(({ key }) => key)).toEqual(['b', 'd'])
  // Without its screen c is out of sight: b trades places with a, while c stays in front. The
  // other way b has no neighbour in sight, so the order stays.
  expect(withMoved({ ...later, screens: first.screens.slice(1) }, 'b', 1)).toEqual(['c', 'a', 'b'])
  expect(withMoved({ ...later, screens: first.screens.slice(1) }, 'b', -1)).toEqual(later.shown)
  expect(placePlugins(later, [], 'en')).toMatchObject({ screens: [], unseen: [] })
})
