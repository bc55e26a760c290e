/*
 * Tests the folding of tools, the capability list, the setup sentence and the order of plug-ins.
 * ToolsSection is rendered to static markup without a DOM, so the globals are stubbed first and
 * the component is imported after them.
 */
import type { GhostManifest } from '@marnu/maker-shared/ghosts/manifest'
import type { InstalledGhostView } from '@marnu/maker-shared/ghosts/types'
import { renderToStaticMarkup } from 'react-dom/server'
import { expect, test, vi } from 'vitest'
import type { Translate } from '../../texts'
import { listCapabilitySlots } from './capabilitySlots'
import { describeSetupGate } from './describeSetupGate'
import { orderPlugins } from './orderPlugins'

vi.stubGlobal('window', Object.assign(new EventTarget(), { hostBridge: {} }))
vi.stubGlobal('BroadcastChannel', class extends EventTarget {})
/**
 * Static imports are evaluated before the stubs above are set, so this one has to be dynamic and
 * stay below them.
 */
const { ToolsSection } = await import('./ToolsSection')

const manifest = { schemaVersion: 3, id: 'notes', name: 'Notes', version: '1' } as const

// The two counts stand on either side of the limit: six is the most that stays open, seven the
// least that folds.
test.each([
  [6, false],
  [7, true],
])('%i tools: folded %s', (count, isFolded) => {
  const tools = Array.from({ length: count }, (_, index) => ({ name: `tool_${index}`, description: '' }))
  const markup = renderToStaticMarkup(<ToolsSection tools={tools} />)
  // The "<" ties the match to the end of a chip's text, so names inside attributes aren't counted.
  // The single digit suffices for fewer than eleven tools.
  expect(markup.match(/tool_\d</g)).toHaveLength(count)
  expect(['data-folded', 'viewAllTools'].map((word) => markup.includes(word))).toEqual([isFolded, isFolded])
})

test('a manifest holds what it declares; a switch counts only when it is on', () => {
  // The empty list and the empty object count because they are truthy; 'yes' fails the strict test
  // for a switch.
  const odd = { ...manifest, tools: [], notify: 'yes', badge: true, card: {} } as unknown as GhostManifest
  expect(listCapabilitySlots(odd)).toEqual(['code', 'slotTool', 'slotCard', 'slotBadge'])
})

test('what is missing is one sentence', () => {
  // Answers with the last part of the key and the items, so the expected strings show which
  // wording was chosen and how the labels were joined.
  const t = ((key: string, values?: { items: string }) => {
    const word = key.split('.').at(-1)
    return word === 'anySeparator' ? ' or ' : word === 'groupSeparator' ? ', ' : `${word}: ${values?.items}`
  }) as Translate
  const need = (label: string) => ({ ref: label, label, kind: 'key' as const })
  const reauth = [need('C')]
  expect(describeSetupGate({ missingGroups: [[need('A'), need('B')]], reauth }, t)).toBe(
    'descriptionMissing: A or B, C',
  )
  expect(describeSetupGate({ missingGroups: [], reauth }, t)).toBe('descriptionReauth: C')
})

test('what has news stands first, then what was used last', () => {
  const plugin = (key: string, isUnread = false) =>
    ({ key, ...(isUnread && { retirement: { isUnread } }) }) as InstalledGhostView
  const plugins = [plugin('a'), plugin('b'), plugin('c'), plugin('d', true), plugin('e')]
  const use = { recentKeys: ['gone', 'e', 'b'], newKey: 'c' }
  // Places: d is unread, c is new with -1, e and b stand at 1 and 2 in recentKeys, and a gets 3,
  // the length of that list. The key 'gone' matches no plug-in and only leaves a gap.
  expect(orderPlugins(plugins, use).map(({ key }) => key)).toEqual(['d', 'c', 'e', 'b', 'a'])
  const unread = [{ ghostKey: 'b' }, { ghostKey: 'a' }]
  // News lifts b to -3 and a to -2, ahead of the new c at -1, though b was used after e.
  expect(orderPlugins(plugins, use, unread).map(({ key }) => key)).toEqual(['d', 'b', 'a', 'c', 'e'])
})
