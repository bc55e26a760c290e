/*
 * Tests installing and updating plug-ins against a mocked host bridge, with the real notices store
 * as witness of what the user is told. The bridge has to be on the global window before the
 * modules under test load, so it is made in a hoisted block and those modules are imported
 * dynamically after it. Each test sets what inspect finds and then looks at the bridge calls and
 * at the tones of the notices.
 */
import type { InstalledGhostView } from '@marnu/maker-shared/ghosts/types'
import { beforeEach, expect, test, vi } from 'vitest'

const ghosts = vi.hoisted(() => {
  const members = { list: vi.fn(), pickFile: vi.fn(), inspect: vi.fn(), install: vi.fn(), update: vi.fn() }
  Object.assign(globalThis, { window: Object.assign(new EventTarget(), { hostBridge: { ghosts: members } }) })
  vi.stubGlobal('BroadcastChannel', class extends EventTarget {})
  return members
})
const { installFromPackage, updateFromPickedFile } = await import('./installPlugin')
const { notices } = await import('../../ui/notices')

/**
 * The key joins namespace and id, with _root for none: view('notes') gets _root__notes,
 * view('notes', 'acme') gets acme__notes.
 */
const view = (id: string, namespace: string | null = null) =>
  ({
    key: `${namespace ?? '_root'}__${id}`,
    namespace,
    revision: 'r1',
    manifest: { id, name: id, version: '1' },
  }) as unknown as InstalledGhostView
const notes = view('notes')
const found = (id: string) => ({ manifest: { id, name: id, version: '2' }, packageSha256: 'sum' })
const seen = { expectedInstalledInstanceId: notes.key, expectedInstalledApproval: 'r1' }

// The list puts a plug-in with the same id but another namespace first, so a search by id alone
// would pick the wrong one and fail the first test.
beforeEach(() => {
  for (const member of Object.values(ghosts)) member.mockReset()
  for (const { id } of notices.getSnapshot()) notices.dismiss(id)
  ghosts.list.mockResolvedValue([view('notes', 'acme'), notes])
  ghosts.pickFile.mockResolvedValue({ filePath: '/a.marnu' })
  for (const change of [ghosts.install, ghosts.update]) change.mockResolvedValue({ ghost: notes })
})
const told = () =>
  notices
    .getSnapshot()
    .filter(({ exiting }) => !exiting)
    .map(({ tone }) => tone)

// The second half starts the same file twice at once and expects one install. The two notices are
// one for the update and one for that shared install.
test('a package takes the place of the plug-in that is there, and only as both were looked at', async () => {
  ghosts.inspect.mockResolvedValue(found('notes'))
  await installFromPackage('/a.marnu')
  expect(ghosts.update).toHaveBeenCalledWith('/a.marnu', { ...seen, expectedPackageSha256: 'sum' })
  expect(ghosts.install).not.toHaveBeenCalled()
  ghosts.inspect.mockResolvedValue(found('other'))
  await Promise.all([installFromPackage('/b.marnu'), installFromPackage('/b.marnu')])
  expect(ghosts.install).toHaveBeenCalledExactlyOnceWith('/b.marnu', { enable: true, expectedPackageSha256: 'sum' })
  expect(told()).toEqual(['success', 'success'])
})

test('a plug-in is never exchanged for another one', async () => {
  ghosts.inspect.mockResolvedValue(found('other'))
  await updateFromPickedFile(notes)
  expect(ghosts.inspect).toHaveBeenCalledWith('/a.marnu', seen)
  expect(ghosts.update).not.toHaveBeenCalled()
  expect(told()).toEqual(['error'])
})

// The rejected pickFile counts as a cancelled choice, so neither of the first two attempts leaves
// a notice.
test('who says no hears nothing more of it; any other failure is told', async () => {
  ghosts.inspect.mockResolvedValue(found('other'))
  ghosts.install.mockRejectedValueOnce(new Error('[MUTATION_CANCELLED] 用户取消了插件安装'))
  await installFromPackage('/a.marnu')
  ghosts.pickFile.mockRejectedValueOnce(new Error('no dialog'))
  await updateFromPickedFile(notes)
  expect(told()).toEqual([])
  ghosts.inspect.mockRejectedValueOnce(new Error('[GHOST_FILE_INVALID] ghost.json is missing'))
  await installFromPackage('/a.marnu')
  expect(told()).toEqual(['error'])
})
