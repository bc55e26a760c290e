/*
 * Lets the agent carry out tool calls that a scripted model dictates, then compares the files, the
 * questions asked and the requests that reached the model. A rule answers to words in the user's
 * message or in a tool's result, so the result of one call brings on the next. The first two tests
 * follow whole turns through the tools, pictures and plans. The others disturb a running command
 * by a cut, a stop or the end of its runs, and check what is left and whether the conversation
 * goes on.
 */
import fs from 'node:fs'
import path from 'node:path'
import { expect, test } from 'vitest'
import { until } from '../../../../e2e/support/app'
import type { Rule } from '../../../../e2e/support/modelServer'
import { startTestClaude } from '../../agents/claude/testing'
import { dataOf, readText } from '../../agents/testing/conversation'
import type { SessionHostCreateOptions } from '../../engine'
import { beginFarSession, hasStopped, LASTING, signsIn, tool } from './agents.testing'

// The real Claude Code on one computer ("tower"), in the files of another one ("desk").

const DOT = 'iVBORw0KGgoAAAANSUhEUgAAAAEAAAABCAYAAAAfFcSJAAAADUlEQVR42mNk+M9QDwADhgGAWjR9awAAAABJRU5ErkJggg=='

/**
 * The fields of start come last, so a test can also replace the model.
 */
const begin = (rules: readonly Rule[], start: Partial<SessionHostCreateOptions> = {}) =>
  beginFarSession((home, model) => startTestClaude(home, model).adapter, rules, { model: 'claude-haiku-4-5', ...start })

test('an agent works here by the rules of this computer, and leaves no trace on its own', {
  timeout: 60_000,
}, async () => {
  // A chain: the text read leads to the edit, its "updated" to the command, the new line to the
  // write, and the refusal to the closing text. With times: 1 a rule is used up and can't answer a
  // later request again.
  const { open, turn, asked, model, workingDir, towerHome } = await begin([
    { user: 'WORK', times: 1, answer: tool('Read', { file_path: 'notes.txt' }) },
    {
      toolResult: 'first line',
      times: 1,
      answer: tool('Edit', { file_path: 'notes.txt', old_string: 'first', new_string: 'new' }),
    },
    { toolResult: 'updated', times: 1, answer: tool('Bash', { command: 'pwd; cat notes.txt' }) },
    { toolResult: 'new line', times: 1, answer: tool('Write', { file_path: 'REFUSED.txt', content: 'x' }) },
    { toolResult: 'refused', answer: { text: 'done' } },
  ])
  // The unusual mode lets the test see below that an edit keeps it.
  fs.writeFileSync(path.join(workingDir, 'notes.txt'), 'first line\n', { mode: 0o755 })
  // A file of the same name on the wrong computer. Reading it would bring TOWER-WORDS into the
  // requests.
  fs.writeFileSync(path.join(towerHome, 'notes.txt'), 'TOWER-WORDS')
  const before = fs.readdirSync(towerHome)
  // By this the changes of a turn are told from those of others.
  const atCalls: string[] = []
  ;(await open()).onEvent(({ type }) => {
    // Reads the file at the moment a call is told, to learn whether the call has already changed
    // it.
    if (type === 'tool_use') atCalls.push(fs.readFileSync(path.join(workingDir, 'notes.txt'), 'utf8'))
  })
  const events = await turn('WORK on @notes.txt')
  expect(readText(events)).toEqual(['done'])
  expect(dataOf(events, 'tool_use').map(({ toolName }) => toolName)).toEqual(['Read', 'Edit', 'Bash', 'Write'])
  // Three questions for four calls: the Read is not asked about.
  expect(asked).toMatchObject([
    { toolName: 'edit', toolUseId: 'toolu_scripted_2_0', input: { path: path.join(workingDir, 'notes.txt') } },
    { toolName: 'bash', input: { command: 'pwd; cat notes.txt' } },
    { toolName: 'write' },
  ])
  // Index 2 is the third call, Bash. Its pwd names the folder on desk, and cat shows the line as
  // edited.
  expect(dataOf(events, 'tool_result_full')[2]?.fullText).toBe(`${workingDir}\nnew line`)
  // Before Read and before Edit the old text is there, before Bash the new one. So each of these
  // calls is told before it takes effect.
  expect(atCalls.slice(0, 3)).toEqual(['first line\n', 'first line\n', 'new line\n'])
  // REFUSED.txt is missing because the question about it was denied.
  expect(fs.readdirSync(workingDir)).toEqual(['notes.txt'])
  expect(fs.statSync(path.join(workingDir, 'notes.txt')).mode & 0o777).toBe(0o755)
  const said = JSON.stringify(model.requests.map(({ body }) => body))
  expect([said.includes(`The current workspace is \`${workingDir}\``), said.includes('TOWER-WORDS')]).toEqual([
    true,
    false,
  ])
  // Nothing that was there before may be gone; new entries would not fail this.
  expect(fs.readdirSync(towerHome)).toEqual(expect.arrayContaining(before))
})

test('plans, pictures, long answers and the tools of the app take the same way', { timeout: 60_000 }, async () => {
  // The prompt of the delegated agent is SEARCH, so its own request meets the second rule and it
  // tries to write a file. Both count tools answer "42 things": the first such result leads on to
  // the second tool, the next one to the text.
  const { open, turn, asked, model, workingDir, home } = await begin([
    {
      user: 'DELEGATE',
      times: 1,
      answer: tool('Agent', {
        ...{ subagent_type: 'Explore', description: 'Look', prompt: 'SEARCH', run_in_background: false },
      }),
    },
    { user: 'SEARCH', times: 1, answer: tool('Write', { file_path: 'made.txt', content: 'x' }) },
    { user: 'PLAN', times: 1, answer: { text: '# The plan', ...tool('ExitPlanMode', {}) } },
    { user: 'LONG', times: 1, answer: tool('Read', { file_path: 'long.txt' }) },
    { user: 'COUNT', times: 1, answer: tool('mcp__marnu_helper__count', {}) },
    { toolResult: '42 things', times: 1, answer: tool('mcp__mine__count', {}) },
    { toolResult: '42 things', times: 1, answer: { text: 'counted' } },
  ])
  const lastRequest = () => JSON.stringify(model.requests.at(-1)?.body)
  // 1000 characters of three bytes each, on 90 lines, are about 270,000 bytes.
  const long = '长'.repeat(1000)
  fs.writeFileSync(path.join(workingDir, 'long.txt'), `${long}\n`.repeat(90))
  await turn('LONG')
  expect(lastRequest()).toContain(`90\\t${long}`)

  const picture = path.join(home, 'dot.png')
  fs.writeFileSync(picture, DOT, 'base64')
  await turn([
    { type: 'text', text: 'LOOK' },
    { type: 'image', path: picture },
  ])
  // The picture arrives in the request itself, not as a path that would mean nothing on the other
  // computer.
  expect(lastRequest()).toContain(DOT)
  expect(readText(await turn('COUNT'))).toEqual(['counted'])

  await turn('DELEGATE')
  // An Explore agent may only read, so its Write leaves no file, and the model is told why.
  expect(fs.existsSync(path.join(workingDir, 'made.txt'))).toBe(false)
  expect(model.requests.some(({ body }) => JSON.stringify(body).includes('You only read'))).toBe(true)

  await (await open()).setPlanMode(true)
  await turn('PLAN')
  // The trusted count is absent here. ExitPlanMode was called without a plan, so the plan shown is
  // the text said along with it.
  expect(asked).toMatchObject([
    { toolName: 'mcp__mine__count', toolUseId: expect.stringContaining('scripted') },
    { kind: 'plan_review', plan: '# The plan' },
  ])
  expect(asked).toHaveLength(2)
})

test('a cut in the middle of a command costs nothing', { timeout: 60_000 }, async () => {
  const { send, cloud, tower, workingDir } = await begin(
    [
      { user: 'SLOW', times: 1, answer: tool('Bash', { command: 'echo >> began; sleep 1; echo waited' }) },
      { toolResult: 'waited', answer: { text: 'done' } },
    ],
    { permissionMode: 'bypassPermissions' },
  )
  // Does not wait for the end of the turn, so the cut can come while the command runs.
  const ended = await send('SLOW')
  const began = path.join(workingDir, 'began')
  await until('the command', async () => fs.existsSync(began))
  // Longer than the command's sleep of one second, so its result is ready while tower is away and
  // has to wait for the line.
  cloud.deviceLink.cut(tower.device.deviceId, 1500)
  expect(readText(await ended())).toEqual(['done'])
  // The command appends one line break each time it runs. Exactly one means that it was not run
  // again after the cut.
  expect(fs.readFileSync(began, 'utf8')).toBe('\n')
})

test('a stop ends commands at once, also while the other computer is away; the conversation goes on later', {
  timeout: 60_000,
}, async () => {
  const { send, turn, open, cloud, tower, workingDir, model } = await begin(
    [{ user: 'SLOW', times: 1, answer: tool('Bash', { command: LASTING }) }],
    { permissionMode: 'bypassPermissions' },
  )
  const ended = await send('SLOW')
  await until('the command', async () => signsIn(workingDir) > 0)
  cloud.deviceLink.cut(tower.device.deviceId, 2000)
  // Not awaited yet, since it settles only when the turn has ended, and that may take until tower
  // is back.
  const stopped = (await open()).abort()
  // The limit is below the 2000 of the cut, so the command must have been ended while tower was
  // still away.
  await until('its end', () => hasStopped(workingDir), 1900)
  await stopped
  // A stop is told as a cancelled turn, not as an error.
  expect((await ended()).at(-1)).toMatchObject({ type: 'done', data: { status: 'cancelled' } })
  expect(readText(await turn('AGAIN'))).toEqual(['ok'])
  // The last request still holds the earlier message, so the conversation was taken up again and
  // not begun anew.
  expect(JSON.stringify(model.requests.at(-1)?.body.messages)).toContain('SLOW')
})

test('a computer that is shut out hears no more, and what its agent ran here ends', { timeout: 60_000 }, async () => {
  const { send, turn, desk, tower, workingDir, model } = await begin(
    [{ user: 'SLOW', times: 1, answer: tool('Bash', { command: LASTING }) }],
    { permissionMode: 'bypassPermissions' },
  )
  const ended = await send('SLOW')
  await until('the command', async () => signsIn(workingDir) > 0)
  // Ends on tower what runs for desk, which is also what answerDevices does when a device is shut
  // out.
  tower.computer.endRunsOf(desk.device.deviceId)
  await until('its end', () => hasStopped(workingDir), 5000)
  // An end from the other side is told as closed, unlike a computer that merely can't be reached.
  // The next message begins a new run.
  expect((await ended()).at(-1)).toMatchObject({ type: 'error', data: { reason: 'remote_agent_closed' } })
  expect(readText(await turn('AGAIN'))).toEqual(['ok'])
  expect(JSON.stringify(model.requests.at(-1)?.body.messages)).toContain('SLOW')
})
