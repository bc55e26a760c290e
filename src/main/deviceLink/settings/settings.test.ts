/*
 * Runs the device settings, the ownership lock and the keep-awake choice against files in a test
 * folder. Two instances on one folder stand for two apps on the same data, so what counts is what
 * lies on the disk, not what an instance remembers. The ownership test lets one holder block the
 * next and then ends it. The keep-awake test has a power object that refuses until it is told
 * otherwise.
 */
import fs from 'node:fs'
import path from 'node:path'
import { expect, test } from 'vitest'
import { makeTestDir } from '../../foundation/testProcesses'
import { createDeviceLinkSettings } from '.'
import { createKeepAwake } from './keepAwake'
import { createOwnership } from './ownership'

const settingsIn = (folder: string) =>
  createDeviceLinkSettings({
    ownerScopedUserDataPath: (...parts: string[]) => path.join(folder, ...parts),
    activeOwnerScopeKey: () => folder,
  })

test('two apps on the same data lose none of what either has shut out', async () => {
  const folder = makeTestDir()
  const [one, other] = [settingsIn(folder), settingsIn(folder)]
  const revoke = (settings: typeof one, id: string) =>
    settings.update(({ revokedControllers }) => ({ revokedControllers: [...revokedControllers, id] }))
  // All six changes start at once, three from either side. Every one has to append to the list as
  // it is when its turn comes: with a list read earlier, the later write would drop an id.
  await Promise.all(['a', 'b', 'c'].flatMap((id) => [revoke(one, `${id}1`), revoke(other, `${id}2`)]))
  expect([...one.read().revokedControllers].sort()).toEqual(['a1', 'a2', 'b1', 'b2', 'c1', 'c2'])
  expect(other.read()).toEqual(one.read())
})

test('settings that can not be read let nobody in, and are kept', async () => {
  const folder = makeTestDir()
  const file = path.join(folder, 'device-link-settings.json')
  fs.writeFileSync(file, '{"remoteControlEnabled": true, "revoked')
  const settings = settingsIn(folder)
  expect(settings.read().remoteControlEnabled).toBe(false)
  await settings.update(() => ({ disabledControlDeviceIds: ['a'] }))
  expect(fs.readFileSync(`${file}.unreadable`, 'utf8')).toContain('revoked')
  // Valid JSON of the wrong types: the text "true" is not true, and 1 and null are no ids, so 'a'
  // alone is left.
  fs.writeFileSync(file, '{"remoteControlEnabled": "true", "revokedControllers": ["a", 1, null]}')
  expect(settings.read()).toMatchObject({ remoteControlEnabled: false, revokedControllers: ['a'] })
})

test('one app at a time speaks for the computer, and the next one follows when it ends', async () => {
  const lock = path.join(makeTestDir(), 'line.lock')
  const [first, second] = [new AbortController(), new AbortController()]
  const told: string[] = []
  await createOwnership(lock, 20).hold(first.signal, () => told.push('first waits'))
  const next = createOwnership(lock, 20).hold(second.signal, () => {
    told.push('second waits')
    // The first gives way only once the second was told to wait. Had both held at the same time,
    // told would stay empty.
    first.abort()
  })
  await next
  expect(new Set(told)).toEqual(new Set(['second waits']))
  second.abort()
})

test('"keep awake" says what is, and is chosen only where it works', async () => {
  const userDataDir = makeTestDir()
  let held = 0
  let canHold = false
  const power = {
    async keepAwake() {
      if (!canHold) return null
      held++
      return { isHeld: () => held > 0, release: () => void held-- }
    },
  }
  const make = () => createKeepAwake({ power, userDataDir, reason: () => 'x' })
  const first = make()
  expect(await first.set(true)).toBe(false)
  canHold = true
  expect(await Promise.all([first.set(true), first.set(true)])).toEqual([true, true])
  expect(held).toBe(1)
  // Releases without writing, so the file still says true when the next instance begins.
  await first.dispose()
  expect(held).toBe(0)
  const next = make()
  await next.begin()
  expect([next.isActive(), held]).toEqual([true, 1])
  expect([await next.set(false), held]).toEqual([false, 0])
})
