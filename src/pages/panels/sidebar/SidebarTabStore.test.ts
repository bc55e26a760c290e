/*
 * Checks how several stores stay in step through one host. A bridge in memory holds the tabs, and
 * each store opened on it stands for a window. A store shows a change at once; its write then
 * alters the shared tabs, and every listening store hears of it before the write resolves. The
 * tests therefore look both right after a call and again once the writes have settled. The shared
 * tabs, listeners and refusal switch start afresh before each test.
 */
import type { HostBridge } from '@marnu/maker-shared/channels'
import { MAX_TAB_STATE_BYTES, type SidebarTabs } from '@marnu/maker-shared/sidebarTabs'
import { beforeEach, expect, test, vi } from 'vitest'
import { SidebarTabStore } from './SidebarTabStore'

const KINDS = ['review', 'file-browser', 'resource-usage'] as const

type Bridge = HostBridge['rightSidebarTabs']

/** One host for several windows. It tells all of them of a change before it answers. */
let stored: SidebarTabs
let listeners: ((change: SidebarTabs & { sessionId: string }) => void)[]
let isRefusing: boolean

/**
 * Waits a microtask first, so the caller sees its own change before the host acts. A refusal
 * leaves the stored tabs alone and tells no listener.
 */
async function change(update: (tabs: SidebarTabs) => SidebarTabs): Promise<void> {
  await Promise.resolve()
  if (isRefusing) throw new Error('refused')
  stored = update(stored)
  for (const listener of listeners) listener({ sessionId: 's', ...stored })
}

const bridge: Bridge = {
  list: async () => stored,
  create: ({ id, kind, state }) => change((now) => ({ ...now, tabs: [...now.tabs, { id, kind, state }] })),
  write: ({ id, state }) =>
    change((now) => ({ ...now, tabs: now.tabs.map((tab) => (tab.id === id ? { ...tab, state } : tab)) })),
  close: ({ id }) => change((now) => ({ ...now, tabs: now.tabs.filter((tab) => tab.id !== id) })),
  setActive: ({ id }) => change((now) => ({ ...now, activeTabId: id })),
  reorder: ({ orderedIds }) =>
    change((now) => ({ ...now, tabs: orderedIds.flatMap((id) => now.tabs.find((tab) => tab.id === id) ?? []) })),
  onChanged(listener) {
    listeners.push(listener)
    return () => {}
  },
}

beforeEach(() => {
  stored = { tabs: KINDS.map((kind) => ({ id: kind, kind, state: {} })), activeTabId: null }
  // Stores from earlier tests are cut off here, as their unsubscribing does nothing.
  listeners = []
  isRefusing = false
})

const report = vi.fn()
async function openWindow(of: Bridge = bridge) {
  const store = new SidebarTabStore({ bridge: of, report })
  await store.ensureSessionTabs('s')
  return {
    store,
    ids: () => store.getSessionTabs('s')?.tabs.map(({ id }) => id),
    active: () => store.getSessionTabs('s')?.activeTabId,
  }
}
/**
 * A timer fires only after the queued microtasks, so the writes, their failures and the settling
 * that follows are through by then.
 */
const settled = () => new Promise((resolve) => setTimeout(resolve))

test('windows agree on the tabs, and each keeps its own in front', async () => {
  const [one, two] = [await openWindow(), await openWindow()]
  one.store.setActiveTab('s', 'resource-usage')
  two.store.setActiveTab('s', 'file-browser')
  one.store.reorderTabs('s', ['file-browser', 'resource-usage', 'review'])
  one.store.updateTabState('s', 'file-browser', () => ({ selectedFilePath: 'a.ts' }))
  await settled()
  expect(two.ids()).toEqual(['file-browser', 'resource-usage', 'review'])
  expect([one.active(), two.active()]).toEqual(['resource-usage', 'file-browser'])

  // What stands in front there closes here: the next one takes its place.
  one.store.closeTab('s', 'file-browser')
  await settled()
  // The second window had the closed tab in front at place 0; the search goes rightwards first and
  // finds 'resource-usage'.
  expect([two.ids(), two.active()]).toEqual([['resource-usage', 'review'], 'resource-usage'])
  expect((await openWindow()).ids()).toEqual(['resource-usage', 'review'])
})

test('what the host refuses is undone', async () => {
  const { store, ids } = await openWindow()
  isRefusing = true
  store.closeTab('s', 'review')
  expect(ids()).toEqual(['file-browser', 'resource-usage'])
  // The host still has three tabs, so settling after the failed write brings 'review' back.
  await settled()
  expect(ids()).toEqual(['review', 'file-browser', 'resource-usage'])
  expect(report).toHaveBeenCalledWith('write', expect.any(Error))
  // Two ids for three tabs are no full order, so the store drops the call before showing anything.
  store.reorderTabs('s', ['review', 'file-browser'])
  expect(ids()).toHaveLength(3)
})

test('without a host that keeps them, the tabs work as long as the window', async () => {
  const { store, ids, active } = await openWindow({ ...bridge, list: () => Promise.reject(new Error('none')) })
  store.createTab('s', 'file-browser')
  await settled()
  // Two default tabs and the new one. After a failed read nothing is written to the host.
  expect(ids()).toHaveLength(3)
  expect(active()).toBe(ids()?.at(-1))
})

test('a state that can’t be stored changes nothing', async () => {
  const { store } = await openWindow()
  // Each 'é' takes two bytes in UTF-8 and the JSON quotes take two more: for 10 bytes that makes 4
  // characters. The size must be even.
  const textOf = (bytes: number) => 'é'.repeat((bytes - 2) / 2)
  store.updateTabState('s', 'review', () => textOf(MAX_TAB_STATE_BYTES))
  const state = () => store.getSessionTabs('s')?.tabs[0]?.state
  const kept = state()
  expect(() => store.updateTabState('s', 'review', () => textOf(MAX_TAB_STATE_BYTES + 2))).toThrow(/too large/)
  expect(() => store.updateTabState('s', 'review', () => () => {})).toThrow(/JSON/)
  expect(state()).toBe(kept)
})
