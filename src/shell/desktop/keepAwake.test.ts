/*
 * Puts a shell script named systemd-inhibit first in the PATH, so that keepAwake runs it in place
 * of the system's program. The script notes its arguments and its end in a file, which the test
 * reads.
 */
import { chmod, readFile, rm, writeFile } from 'node:fs/promises'
import path from 'node:path'
import { expect, onTestFinished, test, vi } from 'vitest'
import { temporaryFolder, testDeps } from './desktop.testing'
import { keepAwake } from './keepAwake'

test('the computer is kept awake until it is released, and nobody is told so where the system refuses it', async () => {
  const folder = await temporaryFolder()
  onTestFinished(() => rm(folder, { recursive: true }))
  const program = path.join(folder, 'systemd-inhibit')
  const notes = path.join(folder, 'notes')
  const env = { PATH: `${folder}:/usr/bin:/bin`, NOTES: notes }
  const write = async (script: string) => {
    await writeFile(program, `#!/bin/sh\n${script}`)
    await chmod(program, 0o755)
  }
  // The cat sends back the line that keepAwake writes, which counts as the start; "over" follows
  // once the input is closed.
  await write('echo "$*" > "$NOTES"; cat; echo over >> "$NOTES"')
  const held = await keepAwake(testDeps({ env }), 'for the phone')
  expect(held?.isHeld()).toBe(true)
  expect(await readFile(notes, 'utf8')).toContain('--what=idle:sleep --mode=block --who=Marnu --why=for the phone cat')
  held?.release()
  // Releasing just closes the input; isHeld turns false later, when the program has exited.
  await vi.waitFor(() => expect(held?.isHeld()).toBe(false))
  expect(await readFile(notes, 'utf8')).toContain('over')

  await write('exit 1')
  expect(await keepAwake(testDeps({ env }), 'x')).toBeNull()
  expect(await keepAwake(testDeps({ env: { PATH: '/nowhere' } }), 'x')).toBeNull()
})
