import type { LendingComputer, ProviderGroups, ProviderView } from '@marnu/maker-shared/channels'
import { expect, test, vi } from 'vitest'
import type { Translate } from '../../texts'
import { describeStandIn, standInsFor } from './standInRows'

vi.hoisted(() => {
  const page = { addEventListener: () => {}, hostBridge: { logToMain: () => {} } }
  Object.assign(globalThis, { window: page, document: page })
})

/**
 * Drops the first three parts of the key: 'settings.providers.group.shared' with a count of 1
 * becomes 'shared 1'.
 */
const t = ((key: string, values = {}) =>
  [key.split('.').slice(3).join('.'), ...Object.values(values)].join(' ')) as Translate
const provider = (id: string, more: Partial<ProviderView> = {}): ProviderView =>
  ({
    ...{ id, name: id.toUpperCase(), agents: ['codex'], connected: true, suspended: false },
    routing: { codex: { authStrategy: 'api-key-header' } },
    models: { codex: [{ id: 'm1', name: 'M', efforts: [] }] },
    ...more,
  }) as ProviderView
const computer = (name: string, providers: readonly ProviderView[], more: Partial<LendingComputer> = {}) => ({
  ...{ deviceId: name.toLowerCase(), name, lastSeenAt: null, providers },
  ...more,
})

test('who stands in comes first, in order, with why it is passed over; then all others that could', () => {
  const members = ['device:attic:mine', 'old', 'device:tower:mine', 'device:gone:one', 'limited']
  // Three candidates must be missing from the result: 'one' is the provider itself, 'off' is
  // suspended, and 'other' on Tower has no models to share.
  const rows = standInsFor(provider('one'), {
    members,
    providers: [provider('one'), provider('limited'), provider('free'), provider('off', { suspended: true })],
    computers: [
      computer('Tower', [provider('mine'), provider('more'), provider('other', { models: {} })]),
      computer('Attic', [provider('mine')], { away: 'closed' }),
    ],
  })
  const groups: ProviderGroups = {
    ...{ groups: {}, cooling: { limited: Date.now() + 60_000 }, failing: {}, sessions: { 'device:tower:mine': 2 } },
  }
  const described = rows.map((row) => [row.id, describeStandIn(t, row, { groups, days: [] })])
  // The text for 'limited' ends in a time of day that depends on clock and locale, so only its
  // start is compared.
  expect(described).toEqual([
    ['device:attic:mine', 'away.closed Attic'],
    ['old', 'gone'],
    ['device:tower:mine', 'shared 1 · sessions 2'],
    ['device:gone:one', 'away.offline gone'],
    ['limited', expect.stringMatching(/^cooling /)],
    ['free', 'shared 1'],
    ['device:tower:more', 'shared 1'],
  ])
  // No computer has the id 'gone', but a provider here has the id 'one', and its name is borrowed.
  expect(rows.find(({ id }) => id === 'device:gone:one')?.name).toBe('ONE')
})
