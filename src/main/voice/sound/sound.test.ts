/*
 * Runs `createOtherSound` against a sound server started for the test and asks that server whether
 * its output is muted. `open` gives each test a server and a directory for notes, and leaves their
 * cleanup in `ends`.
 */
import fs from 'node:fs'
import os from 'node:os'
import path from 'node:path'
import { afterEach, expect, test } from 'vitest'
import { hasSoundServer, soundServer } from '../testing/soundServer'
import { createOtherSound } from '.'

const ends: (() => unknown)[] = []
afterEach(async () => {
  // `splice` empties the list, so no cleanup runs again after the next test. In reverse, the notes
  // go before the server closes.
  for (const end of ends.splice(0).reverse()) await end()
})

async function open() {
  const server = await soundServer()
  const notesDir = fs.mkdtempSync(path.join(os.tmpdir(), 'marnu-muted-'))
  ends.push(server.close, () => fs.rmSync(notesDir, { recursive: true, force: true }))
  // The server's variables come last, so they win over those of the surrounding process.
  const env = { ...process.env, ...server.env }
  return { server, notesDir, sound: createOtherSound({ notesDir, env, log: { info: () => {}, warn: () => {} } }) }
}

test.skipIf(!hasSoundServer)(
  'other sound is silent while somebody speaks in one window or another, and what the user has muted stays so',
  async () => {
    const { server, notesDir, sound } = await open()
    const [first, second] = await Promise.all([sound.begin(), sound.begin()])
    expect(await server.isMuted()).toBe(true)
    await first()
    // Ending twice must count once. Otherwise the count of speakers would reach zero here, and the
    // sound would return while the second still speaks.
    await first()
    expect(await server.isMuted()).toBe(true)
    await second()
    expect(await server.isMuted()).toBe(false)
    expect(fs.readdirSync(notesDir)).toEqual([])

    await server.mute(true)
    await (await sound.begin())()
    expect(await server.isMuted()).toBe(true)
  },
)

test.skipIf(!hasSoundServer)(
  'what an end of the whole computer has left muted is heard again, and does not pass for the wish of the user',
  async () => {
    const { server, notesDir, sound } = await open()
    const leave = async () => {
      await server.mute(true)
      fs.writeFileSync(path.join(notesDir, 'left.json'), JSON.stringify({ name: 'speakers' }))
      fs.writeFileSync(path.join(notesDir, 'unplugged.json'), JSON.stringify({ name: 'headset' }))
    }
    await leave()
    await sound.restoreLeft()
    expect(await server.isMuted()).toBe(false)
    // It may be connected again.
    expect(fs.readdirSync(notesDir)).toEqual(['unplugged.json'])

    await leave()
    // `begin` restores what was left before it looks at the output. In the other order the output
    // would seem muted by the user and stay so.
    await (await sound.begin())()
    expect(await server.isMuted()).toBe(false)
  },
)
