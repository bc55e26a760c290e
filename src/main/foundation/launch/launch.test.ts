/*
 * Checks how start arguments, links and Windows switches become actions, and that changes of a
 * system entry keep their order. The starts are read against a real temporary folder made while
 * the module loads, since the code under test asks the disk what a path is. Links and switches
 * need no disk, so their tables compare plain values. The last test sends two calls through a real
 * router, with a stubbed shell and an entry held in memory.
 */
import fs from 'node:fs'
import os from 'node:os'
import path from 'node:path'
import { pathToFileURL } from 'node:url'
import { afterAll, expect, test } from 'vitest'
import type { Shell } from '../../../shell/types'
import { type Caller, createRouter } from '../router'
import { actionOfDeepLink } from './deepLinks'
import { findAbsolutePathAfterFlag } from './flags'
import { readLaunch } from './index'
import { serveSystemEntries } from './systemEntries'

const root = fs.mkdtempSync(path.join(os.tmpdir(), 'marnu-launch-'))
/**
 * The space and the `#` make its file address differ from its path: both are percent-encoded
 * there, and an undecoded or cut address would miss the folder.
 */
const folder = path.join(root, 'my project #1')
fs.mkdirSync(folder)
// Empty files are enough, as only the kind and the name's ending are looked at; the capitals in
// `.MSHARE` check that case doesn't matter.
for (const name of ['talk.MSHARE', 'ghost.marnu', 'notes.txt']) fs.writeFileSync(path.join(root, name), '')
afterAll(() => fs.rmSync(root, { recursive: true }))

const inFolder = { type: 'new-session', workingDir: folder }

// `--open-folder --other <folder>` skips `--other` because it is not absolute. With
// `--open-folder=here` no path is found, and the argument then drops out as a switch. The empty
// argument must be dropped too: resolved against the working folder, it would open that folder
// itself.
test.each([
  ['a folder by its path', [folder], [inFolder]],
  ['a folder as terminals name it', ['my project #1'], [inFolder]],
  ['a folder as file managers name it', [pathToFileURL(folder).href], [inFolder]],
  ['a folder after its switch', ['--open-folder', '--other', folder], [inFolder]],
  ['a switch with a relative path', ['--open-folder=here'], []],
  ['a shared session', ['talk.MSHARE'], [{ type: 'share-import', filePath: path.join(root, 'talk.MSHARE') }]],
  ['a plugin', ['ghost.marnu'], [{ type: 'plugin-install', filePath: path.join(root, 'ghost.marnu') }]],
  ['another file', ['notes.txt'], [{ type: 'refused', reason: 'file', name: path.join(root, 'notes.txt') }]],
  ['what is not there', ['gone'], [{ type: 'refused', reason: 'missing', name: path.join(root, 'gone') }]],
  ['a file of another computer', ['file://nas/x'], [{ type: 'refused', reason: 'link', name: 'file://nas/x' }]],
  ['switches of others', ['--smoke-test', ''], []],
])('a start leads to %s', async (_, args, actions) => {
  expect(await readLaunch(args, root, 'start')).toEqual(actions)
})

const INVITATION = 'invitation=aaaaaaaaaaaaaaaaaaaa&server=https%3A%2F%2Fcloud.example'

// Only the scheme is put in lower case. `..%2Fx` gives an empty id because nothing is decoded and
// `%` is not allowed in one. In `?x=1#?connect=a` the fragment is cut off first, so no id is
// found. The import link is rebuilt with the app's own prefix, which also drops the slash before
// `?`.
test.each([
  ['marnu://session/a%20b?message=m1', { type: 'session', href: 'marnu://session/a%20b?message=m1' }],
  ['MARNU://session/1', { type: 'session', href: 'marnu://session/1' }],
  ['tovra-maker://settings/', { type: 'settings' }],
  ['marnu://settings?connect=deep_seek-1', { type: 'settings', connect: 'deep_seek-1' }],
  ['marnu://settings?connect=..%2Fx', { type: 'settings', connect: '' }],
  ['marnu://settings?connect=', { type: 'settings', connect: '' }],
  ['marnu://settings?x=1#?connect=a', { type: 'settings' }],
  ['marnu://focus/session', null],
  [
    `marnu://shared-task/join?${INVITATION}`,
    { type: 'shared-session', link: `marnu://shared-task/join?${INVITATION}` },
  ],
  [`marnu://shared-session?${INVITATION}`, { type: 'shared-session', link: `marnu://shared-session?${INVITATION}` }],
  [
    'Tovra-Maker://import/provider/?data=eyJrIjoic2stMSJ9',
    { type: 'provider-import', link: 'marnu://import/provider?data=eyJrIjoic2stMSJ9' },
  ],
])('the link %s leads to its view', (link, action) => {
  expect(actionOfDeepLink(link)).toEqual(action)
})

// The name ends at the first character that can't belong to the view, so `key=sk-1` never gets
// into it. 20,000 characters exceed the limit of 16,384. `shared-task:80` names no view, as only
// `/`, `?`, `#` or the end may follow one.
test.each([
  ['marnu://new-session?workingDir=/', 'marnu://new-session'],
  ['marnu:///etc', 'marnu://'],
  [`marnu://session/${'x'.repeat(20_000)}`, 'marnu://session'],
  [`marnu://import/provider?data=${'x'.repeat(20_000)}`, 'marnu://import'],
  ['marnu://import/other?key=sk-1', 'marnu://import'],
  [`marnu://shared-task/join?${INVITATION}&invitation=bbbbbbbbbbbbbbbbbbbb`, 'marnu://shared-task'],
  [`marnu://shared-task:80/join?${INVITATION}`, 'marnu://shared-task'],
  [`marnu://shared-task/join?${INVITATION}#x`, 'marnu://shared-task'],
  ['marnu://shared-task/join?invitation=short&server=https://cloud', 'marnu://shared-task'],
])('a link opens no folder and no file, a long one nothing, and no notice repeats what it holds: %#', (link, name) => {
  expect(actionOfDeepLink(link)).toEqual({ type: 'refused', reason: 'link', name })
})

// `path.win32` is handed in so that drive letters count as absolute on whatever system the tests
// run. In the last row the first switch decides: neither `a` nor the whole text of the second
// switch is absolute, hence null.
test.each([
  [['--open-folder', 'x', 'C:\\work'], 'C:\\work'],
  [['--open-folder', 'C:"'], 'C:\\'],
  [['--open-folder= "C:\\a b" '], 'C:\\a b'],
  [['--open-folder='], null],
  [['--open-folder', 'a', '--open-folder=C:\\late'], null],
])('Windows names the folder in %j', (args, found) => {
  expect(findAbsolutePathAfterFlag(args, '--open-folder', path.win32)).toBe(found)
})

test('of two changes of an entry the last one counts, however long the first one takes', async () => {
  let isOn = false
  const entry = {
    isOn: async () => isOn,
    async set(wanted: boolean) {
      // Only switching on is slow. If both ran at once, false would be written first and true 20
      // ms later, and the test would end with true.
      if (wanted) await new Promise((resolve) => setTimeout(resolve, 20))
      isOn = wanted
    },
  }
  const shell = { bridge: { onCall: () => () => {} }, windows: { all: () => [] } } as unknown as Shell
  const router = createRouter(shell)
  serveSystemEntries(router, { apps: entry, command: null, login: null, renew: async () => {} })
  const caller = { kind: 'window', window: { isAlive: () => true, on: () => () => {} } } as unknown as Caller
  const set = (wanted: boolean) => router.dispatch(caller, 'system-entries:set', ['apps', wanted])
  // Both calls are made before either is awaited; awaiting them in turn would pass even without a
  // queue.
  await Promise.all([set(true), set(false)])
  expect(isOn).toBe(false)
})
