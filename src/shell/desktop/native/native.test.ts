/*
 * Exercises the native helpers with two small Node scripts in a temporary folder. The platform is
 * fixed to darwin, which decides the file names that are looked up. One script plays a list of
 * pressed keys, a step every 20 ms, to each listener; the other answers the commands for the front
 * window and for pasting.
 */
import fs from 'node:fs/promises'
import path from 'node:path'
import { setTimeout as wait } from 'node:timers/promises'
import { afterAll, beforeAll, expect, test } from 'vitest'
import { temporaryFolder } from '../desktop.testing'
import { createPrograms } from '../programs'
import { findNativeHelpers } from '.'

let resources = ''
beforeAll(async () => {
  resources = await temporaryFolder()
})
afterAll(() => fs.rm(resources, { recursive: true }))

const helpers = () =>
  findNativeHelpers({ platform: 'darwin', resources, programs: createPrograms(process.env), log: () => {} })
const none = { meta: false, ctrl: false, alt: false, shift: false }

async function helper(name: string, script: string): Promise<void> {
  const file = path.join(resources, 'native', name)
  await fs.mkdir(path.dirname(file), { recursive: true })
  await fs.writeFile(file, `#!/usr/bin/env node\n${script}`, { mode: 0o755 })
}

test('without helpers nothing is available; with them their keys and texts are', async () => {
  expect(helpers()).toBeNull()
  // Shift breaks the combination in the second step, so Fn+F5 goes down at the third and up at the
  // fourth.
  const steps = [['Fn'], ['Fn', 'Function:F5', 'ShiftLeft'], ['Fn', 'Function:F5'], ['Fn'], []]
  // The first MetaRight is joined by another key and must stay silent; the second is a short tap
  // and gives one down and one up.
  const alone = [['MetaRight'], ['MetaRight', 'KeyCode:8'], ['MetaRight'], [], ['MetaRight'], []]
  await helper(
    'marnu-modifier-shortcut-listener',
    `const say = (line) => console.log(typeof line === 'string' ? line : JSON.stringify(line))
     say('no json'); say({ type: 'ready' })
     const steps = ${JSON.stringify([...steps, ...alone])}
     setInterval(() => steps.length && say({ type: 'keys', keys: steps.shift() }), 20)`,
  )
  await helper(
    'marnu-text-insertion-helper',
    `const [, , , name, , window] = process.argv
     const text = require('fs').readFileSync(0, 'utf8')
     console.log(JSON.stringify(name === 'front' ? { window: 7 } : { result: window === '7' && text === 'Grüße' ? 'taken' : 'gone' }))`,
  )
  const native = helpers()
  // A letter without fn has no native name.
  expect(await native?.onKey({ ...none, code: 'KeyA', ctrl: true }, () => {})).toBe('unsupported')
  const seen: string[] = []
  const note = (name: string) => (isDown: boolean) => void seen.push(`${name} ${isDown ? 'down' : 'up'}`)
  const stops = await Promise.all([
    native?.onKey({ ...none, code: 'F5', fn: true }, note('Fn+F5')),
    native?.onKey({ ...none, code: 'MetaRight', isAlone: true }, note('Command')),
  ])
  // Sorted, because two processes report independently and their order is not fixed.
  await expect.poll(() => seen.toSorted()).toEqual(['Command down', 'Command up', 'Fn+F5 down', 'Fn+F5 up'])
  // Leaves time for a surplus event to show itself.
  await wait(100)
  expect(seen).toHaveLength(4)
  for (const stop of stops) if (typeof stop === 'function') stop()
  expect(await native?.frontWindow()).toBe(7)
  expect([await native?.paste('Grüße', 7), await native?.paste('Grüße', 8)]).toEqual(['taken', 'gone'])
})
