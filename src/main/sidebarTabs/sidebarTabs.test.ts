import fs from 'node:fs'
import path from 'node:path'
import type { SidebarTabs } from '@marnu/maker-shared/sidebarTabs'
import { afterEach, beforeEach, expect, test } from 'vitest'
import type { OwnerWork } from '../foundation/ownerWork'
import { createFakeShell } from '../foundation/window/fakeShell.testing'
import { createSidebarTabs } from '.'

let desktop: ReturnType<typeof createFakeShell>
beforeEach(() => {
  desktop = createFakeShell()
})
afterEach(() => desktop.dispose())

async function start() {
  const { shell, router } = desktop
  const accounts = {
    getActiveAppSession: () => ({ mode: 'local' as const, dataOwnerId: 'local', generation: 1 }),
    ownerDir: (owner: string) => path.join(shell.paths.userData, owner),
  }
  const tabs = createSidebarTabs({ accounts, router, captureOwner: () => ({ push() {} }) as unknown as OwnerWork })
  const window = await shell.windows.open({ label: 'main', route: '/' })
  const ask = async (name: string, value: Record<string, unknown> = {}) =>
    router.dispatch({ kind: 'window', window }, `right-sidebar-tabs:${name}`, [{ sessionId: 's', ...value }])
  const ids = async () => ((await ask('list')) as SidebarTabs).tabs.map(({ id }) => id)
  return { ask, ids, tabs }
}

test('a session has its tabs again with the next start', async () => {
  const first = await start()
  expect(await first.ids()).toEqual(['review', 'file-browser'])
  await first.ask('create', { id: 'resource-usage', kind: 'resource-usage', state: {} })
  await first.ask('create', { id: 'a', kind: 'file-browser', state: { selectedFilePath: 'a.ts' } })
  await first.ask('set-active', { id: 'a' })
  await first.ask('reorder', { orderedIds: ['a', 'resource-usage', 'file-browser', 'review'] })
  await first.ask('close', { id: 'resource-usage' })
  // Too late: another window has closed it.
  await first.ask('write', { id: 'resource-usage', state: {} })
  await expect(first.ask('reorder', { orderedIds: ['a', 'a', 'review'] })).rejects.toThrow(/not the tabs/)
  await expect(first.ask('create', { id: 'b', kind: 'chat', state: {} })).rejects.toThrow(/this kind/)
  await first.tabs.dispose()

  const second = await start()
  expect(await second.ask('list')).toEqual({
    tabs: [
      { id: 'a', kind: 'file-browser', state: { selectedFilePath: 'a.ts' } },
      { id: 'file-browser', kind: 'file-browser', state: {} },
      { id: 'review', kind: 'review', state: {} },
    ],
    activeTabId: 'a',
  })
  await second.tabs.dispose()
})

test('what can’t be read any more costs only itself', async () => {
  const first = await start()
  await first.ask('set-active', { id: 'review' })
  await first.tabs.dispose()
  const folder = path.join(desktop.shell.paths.userData, 'local', 'sidebar-tabs')
  const file = path.join(folder, fs.readdirSync(folder)[0] ?? '')
  const { key, text, savedAt } = JSON.parse(fs.readFileSync(file, 'utf8'))
  for (const [damaged, count] of [
    [text.replace('"kind":"review"', '"kind":"later"'), 1],
    [text.slice(0, 20), 2],
  ] as const) {
    fs.writeFileSync(file, JSON.stringify({ key, text: damaged, savedAt }))
    const next = await start()
    expect(await next.ids()).toHaveLength(count)
    await next.tabs.dispose()
  }
})
