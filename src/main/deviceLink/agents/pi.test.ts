/*
 * Lets a scripted model steer whole sessions and checks what reached the working folder, what was
 * asked and what the model was told. A rule fits the prompt or the last tool result and names the
 * next call, so the rules of the first test form a chain: if a step answers in other words, the
 * later ones don't come. The second test stops a lasting command while the link is cut.
 */
import fs from 'node:fs'
import path from 'node:path'
import { expect, test } from 'vitest'
import { until } from '../../../../e2e/support/app'
import type { Rule } from '../../../../e2e/support/modelServer'
import { startTestPi } from '../../agents/pi/testing'
import { dataOf, readText } from '../../agents/testing/conversation'
import type { SessionHostCreateOptions } from '../../engine'
import { beginFarSession, hasStopped, LASTING, signsIn, tool } from './agents.testing'

// The real pi on one computer ("tower"), in the files of another one ("desk").

const begin = (rules: readonly Rule[], start: Partial<SessionHostCreateOptions> = {}) =>
  beginFarSession((home, model) => startTestPi(home, model).adapter, rules, { model: 'scripted-one', ...start })

const far = (name: string, input: Record<string, unknown>) => tool(`mcp__marnu_workspace__${name}`, input)

test('pi works here by the rules of this computer', { timeout: 60_000 }, async () => {
  const { turn, asked, model, workingDir } = await begin([
    { user: 'WORK', times: 1, answer: far('Bash', { command: 'pwd; cat notes.txt' }) },
    { toolResult: 'first line', times: 1, answer: far('Write', { file_path: 'REFUSED.txt', content: 'x' }) },
    // Its own tools would work on its own computer.
    { toolResult: 'refused', times: 1, answer: tool('bash', { command: 'touch /tmp/never' }) },
    { toolResult: 'not found', times: 1, answer: tool('mcp__marnu_helper__count', {}) },
    { toolResult: '42 things', times: 1, answer: tool('mcp__mine__count', {}) },
    { toolResult: '42 things', answer: { text: 'done' } },
  ])
  // The folder is known once `begin` has returned, and the file must be there before the turn, as
  // `cat` has to print the words that the second rule waits for.
  fs.writeFileSync(path.join(workingDir, 'notes.txt'), 'first line\n')
  const events = await turn('WORK')
  expect(readText(events)).toEqual(['done'])
  expect(dataOf(events, 'tool_use')[0]).toMatchObject({ toolName: 'Bash' })
  // An array has to match in length too, so the calls of the agent's own `bash` and of
  // `mcp__marnu_helper__count` must not show up as questions.
  expect(asked).toMatchObject([
    { toolName: 'bash', toolUseId: 'toolu_scripted_1_0', input: { command: 'pwd; cat notes.txt' } },
    { toolName: 'write', toolUseId: 'toolu_scripted_2_0' },
    { toolName: 'mcp__mine__count' },
  ])
  expect(fs.readdirSync(workingDir)).toEqual(['notes.txt'])
  const said = JSON.stringify(model.requests.map(({ body }) => body))
  expect([said.includes(`The current workspace is \`${workingDir}\``), said.includes('TOWER-WORDS')]).toEqual([
    true,
    false,
  ])
})

test('a stop ends commands at once, and pi goes on later', { timeout: 60_000 }, async () => {
  const { send, turn, open, cloud, tower, workingDir, model } = await begin(
    [{ user: 'SLOW', times: 1, answer: far('Bash', { command: LASTING }) }],
    { permissionMode: 'bypassPermissions' },
  )
  const ended = await send('SLOW')
  // Without a command that runs already, the stop would have nothing to end and the test would
  // prove nothing.
  await until('the command', async () => signsIn(workingDir) > 0)
  cloud.deviceLink.cut(tower.device.deviceId, 2000)
  const stopped = (await open()).abort()
  // 1900 is less than the 2000 of the cut, so the command must end before the link is back.
  await until('its end', () => hasStopped(workingDir), 1900)
  await stopped
  expect((await ended()).at(-1)).toMatchObject({ type: 'done', data: { status: 'cancelled' } })
  expect(readText(await turn('AGAIN'))).toEqual(['ok'])
  expect(JSON.stringify(model.requests.at(-1)?.body)).toContain('SLOW')
})
