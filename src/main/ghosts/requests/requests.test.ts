import fs from 'node:fs'
import path from 'node:path'
import type { GhostConsentRequest, InspectedGhost } from '@marnu/maker-shared/ghosts/permissions'
import type { GhostState, InstalledGhostView } from '@marnu/maker-shared/ghosts/types'
import { afterEach, expect, test, vi } from 'vitest'
import { makeTestDir } from '../../foundation/testProcesses'
import { createFakeShell } from '../../foundation/window/fakeShell.testing'
import { zip } from '../../foundation/zip'
import { createBuiltinGhosts } from '../builtin'
import { createGhostInstallations } from '../installed'
import { createGhostPreferences } from '../preferences'
import { createGhostVisibility } from '../visibility'
import { createGhostRequests } from '.'

const log = { debug() {}, info() {}, warn() {}, error() {} } as never
/**
 * What each start leaves to clean up. Splicing empties the array while handing over its entries,
 * so a later test does not end them again.
 */
const ends: (() => void)[] = []
afterEach(() => {
  for (const end of ends.splice(0)) end()
})

/**
 * Writes a small package and returns its path. The extra fields are spread last, so they can add
 * to the manifest or override it.
 */
async function pack(version: string, more: object = {}): Promise<string> {
  const file = path.join(makeTestDir(), 'notes.marnu')
  const manifest = { schemaVersion: 3, id: 'notes', name: 'Notes', version, locales: { de: 'de.json' }, ...more }
  const texts = { name: 'de.json', content: JSON.stringify({ name: 'Notizen' }) }
  fs.writeFileSync(file, await zip([{ name: 'ghost.json', content: JSON.stringify(manifest) }, texts]))
  return file
}

async function start() {
  const { shell, router, dispose } = createFakeShell()
  const ownerDir = makeTestDir()
  const preferences = createGhostPreferences({ ownerDir, log })
  const installations = await createGhostInstallations({
    ...{ ownerDir, log, language: () => 'de', stop: async () => {}, removeData: preferences.forget },
  })
  const builtin = createBuiltinGhosts({ shippedDir: makeTestDir(), ownerDir, installations, identity: () => null, log })
  // Shared by the runtime functions below: spawn sets an entry, resetFuse deletes it, and a key
  // without an entry reads as asleep.
  const states: Record<string, GhostState> = {}
  const onAccessChanged = vi.fn()
  const requests = createGhostRequests({
    ...{ router, installations, builtin, preferences, log, onAccessChanged },
    owner: { push: (channel, payload) => router.push(channel, payload) },
    runtime: {
      async spawn(key) {
        states[key] = 'running'
        return { ok: true }
      },
      ...{ stop: async () => {}, resetFuse: (key) => delete states[key], states: () => states },
      ...{ stateOf: (key) => states[key] ?? 'asleep', onStateChanged: () => () => {} },
    },
    visibility: createGhostVisibility({ ghosts: installations, preferences, t: (key) => key }),
    dialogs: { openFile: async () => null },
    loginNotices: () => ({}),
    approveTasks: async () => false,
    forbidTasks: async () => {},
  })
  // Requests end before the shell, so withdrawn questions can still push their dismissal to a
  // window.
  ends.push(requests.dispose, dispose)

  const open = async () => {
    const window = await shell.windows.open({ label: 'main', route: '/' })
    // The fake window records its pushes in a field that the window type does not have, hence the
    // cast.
    const { pushed } = window as unknown as { pushed: [string, unknown][] }
    return {
      close: window.close,
      ask: async <T>(channel: string, ...args: readonly unknown[]) =>
        (await router.dispatch({ kind: 'window', window }, `ghosts:${channel}`, args)) as T,
      // Payloads in the order they arrived, so the last one is the latest.
      heard: <T>(channel: string) =>
        pushed.filter(([name]) => name === `ghosts:${channel}`).map(([, payload]) => payload as T),
      // The question comes only after the package has been opened, so this retries: a throw inside
      // waitFor means not yet. With several questions the newest is returned.
      question: () =>
        vi.waitFor(() => {
          const asked = pushed.filter(([name]) => name === 'ghosts:install-consent:requested')
          const last = asked.at(-1)?.[1] as GhostConsentRequest | undefined
          if (!last) throw new Error('nothing was asked')
          return last
        }),
    }
  }
  return { open, installations, requests, onAccessChanged }
}

test('a window installs what it has looked at, once the user agrees there', async () => {
  const { open, onAccessChanged } = await start()
  const [window, other] = [await open(), await open()]
  const file = await pack('1.0.0', { notify: true })
  const { manifest, packageSha256 } = await window.ask<InspectedGhost>('inspect', file)
  // The manifest itself says Notes; the German locale file supplies this name because the language
  // is set to de.
  expect(manifest.name).toBe('Notizen')
  // Not awaited here: the promise settles only after the answer further down, so waiting now would
  // block the test.
  const installing = window.ask<{ ghost: InstalledGhostView }>('install', file, {
    ...{ enable: true, expectedPackageSha256: packageSha256 },
  })
  const { requestId, facts } = await window.question()
  expect(facts).toMatchObject({ kind: 'install', name: 'Notizen', permissions: [{ key: 'notify' }] })
  const answer = { requestId, confirmed: true }
  // The second window neither saw the question nor can answer it, even with the right request id.
  expect(other.heard('install-consent:requested')).toEqual([])
  expect(await other.ask('install-consent:resolve', answer)).toEqual({ handled: false })
  // The malformed answer must not use up the question, which the next line proves by still being
  // handled.
  await expect(window.ask('install-consent:resolve', { ...answer, confirmed: 'yes' })).rejects.toThrow('confirmed')
  expect(await window.ask('install-consent:resolve', answer)).toEqual({ handled: true })
  // The first answer removed the question from the open ones, so the same id finds nothing.
  expect(await window.ask('install-consent:resolve', answer)).toEqual({ handled: false })

  const { ghost } = await installing
  expect(ghost).toMatchObject({
    key: '_root__notes',
    isEnabled: true,
    isBuiltin: false,
    trust: { level: 'unverified' },
  })
  // The window that did not install hears the same view through the push that the installing one
  // got as its answer.
  expect(other.heard<{ ghosts: unknown[] }>('changed').at(-1)?.ghosts).toEqual([ghost])
  expect(onAccessChanged).toHaveBeenCalledTimes(1)
  // Noted as new by the change of the installations; using it once takes the suggestion away.
  expect(await window.ask('recommendations')).toMatchObject({ newKey: ghost.key })
  expect(await window.ask('mark-used', ghost.key)).toEqual({ ids: [ghost.key] })
  expect(await window.ask('recommendations')).toMatchObject({ newKey: null })

  // In one project only; said twice, agents hear of it once.
  for (let time = 0; time < 2; time++) await window.ask('workdir-prefs:set', '/work', ghost.key, true)
  // One call from the install and one from the first of the two settings. The second setting
  // changed nothing.
  expect(onAccessChanged).toHaveBeenCalledTimes(2)
  // The switch holds for the named folder alone; without a folder the ghost's own enabled state
  // shows.
  expect(await window.ask('composer-list', '/work')).toMatchObject([{ key: ghost.key, isEnabled: false }])
  expect(await window.ask('composer-list')).toMatchObject([{ key: ghost.key, isEnabled: true }])
  expect(await window.ask('reload', ghost.key)).toEqual({ state: 'running' })

  // What another window has seen of it is old after an update.
  const next = await pack('1.1.0', { notify: true })
  // Still current when inspect and the first update use it, and outdated by that very update.
  const seen = { expectedInstalledInstanceId: ghost.key, expectedInstalledApproval: ghost.revision }
  const update = {
    ...seen,
    expectedPackageSha256: (await window.ask<InspectedGhost>('inspect', next, seen)).packageSha256,
  }
  expect(await window.ask('update', next, update)).toMatchObject({ ghost: { manifest: { version: '1.1.0' } } })
  // The same request again: its key still matches, but the revision has moved on, so
  // requireExpected refuses it before the package is opened.
  await expect(window.ask('update', next, update)).rejects.toThrow('已变化')
  // Here the old revision is passed on and refused by the installations, hence the different
  // wording.
  await expect(window.ask('set-enabled', ghost.key, false, ghost.revision)).rejects.toThrow('发生了变化')
  await window.ask('uninstall', ghost.key)
  await expect(window.ask('reload', ghost.key)).rejects.toThrow('未安装')
  // Uninstalling also forgets the project setting made above, through the removeData callback
  // given to the installations.
  expect(await window.ask('workdir-prefs:list', '/work')).toEqual([])
})

test('a question ends with its window, and with the stay of its owner', async () => {
  const { open, installations, requests } = await start()
  const [window, other] = [await open(), await open()]
  const file = await pack('1.0.0')
  const { packageSha256: expectedPackageSha256 } = await window.ask<InspectedGhost>('inspect', file)
  const install = (from: typeof window) => from.ask('install', file, { enable: true, expectedPackageSha256 })
  // Both outcomes become text at once. That way a rejection is handled from the start and can be
  // looked at later.
  const failures = [window, other].map((from) => install(from).then(() => 'installed', String))
  await window.question()
  // Both questions have to be open before the window closes; this id is needed to recognise the
  // dismissal.
  const { requestId } = await other.question()
  await window.close()
  // The window gets the installer's message, not the reason with which the question was withdrawn.
  expect(await failures[0]).toContain('当前无法显示插件安装确认')
  // Withdraws the question that is still open. The cleanup after the test calls dispose once more.
  requests.dispose()
  expect(await failures[1]).toContain('当前无法显示插件安装确认')
  // Exactly one dismissal, with its own id: the end of the first window's question was not told
  // here.
  expect(other.heard('install-consent:dismissed')).toEqual([{ requestId }])
  expect(installations.list()).toEqual([])
})
