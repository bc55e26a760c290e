/*
 * Takes Codex through scripted turns in which shell commands, patches and the app's tools act on
 * the files of desk. The model's rules answer to the user's words or to a tool's result, so each
 * result brings on the next call. Tower's home is filled with settings and a skill that would
 * leave traces if they were used. Two further tests cut and stop a running command, and send a
 * message whose sender may not use tools.
 */
import fs from 'node:fs'
import path from 'node:path'
import { expect, test } from 'vitest'
import { until } from '../../../../e2e/support/app'
import type { Rule } from '../../../../e2e/support/modelServer'
import { startTestCodex, withToolGroups } from '../../agents/codex/testing'
import { closeAfterTest, readText } from '../../agents/testing/conversation'
import type { SessionHostCreateOptions } from '../../engine'
import { beginFarSession, hasStopped, LASTING, signsIn, tool } from './agents.testing'

// The real Codex on one computer ("tower"), in the files of another one ("desk").

const begin = (rules: readonly Rule[], start: Partial<SessionHostCreateOptions> = {}) =>
  beginFarSession(
    async (home, model) => {
      // Codex talks to this wrapper, while the tests still read the requests from the model
      // itself.
      const grouped = await withToolGroups(model)
      closeAfterTest(grouped.close)
      // Traps in tower's own settings: instructions whose words would show in the requests, and a
      // notify command that would create a file named notified.
      const settings = `developer_instructions = "TOWER-WORDS"\nnotify = ["touch", "${home}/notified"]\n`
      fs.writeFileSync(path.join(home, '.codex/config.toml'), settings)
      fs.mkdirSync(path.join(home, '.codex/skills/mine'), { recursive: true })
      // The description of a skill would be told to the model too, so it carries the same words.
      const skill = '---\nname: mine\ndescription: TOWER-WORDS\n---\n'
      fs.writeFileSync(path.join(home, '.codex/skills/mine/SKILL.md'), skill)
      return startTestCodex(home, grouped).adapter
    },
    rules,
    start,
  )

const run = (cmd: string) => tool('exec_command', { cmd })
/**
 * Sends a patch as a shell command. The quotes around the first EOF keep the shell from expanding
 * anything in the lines of the patch.
 */
const patch = (...lines: readonly string[]) =>
  run(`apply_patch <<'EOF'\n*** Begin Patch\n${lines.join('\n')}\n*** End Patch\nEOF`)

test('Codex works here by the rules of this computer', { timeout: 60_000 }, async () => {
  // The command's output leads to the patch, its success to a second patch that is refused, and
  // the refusal to the two count tools in turn. The rule for MORE serves the second turn.
  const { turn, asked, model, workingDir, towerHome } = await begin([
    { user: 'WORK', times: 1, answer: run('pwd; cat notes.txt') },
    {
      toolResult: 'first line',
      times: 1,
      answer: patch('*** Update File: notes.txt', '@@', '-first line', '+new line'),
    },
    { toolResult: /Success|notes/, times: 1, answer: patch('*** Add File: REFUSED.txt', '+x') },
    { toolResult: 'Failed to write', times: 1, answer: tool('mcp__marnu_helper:count', {}) },
    { toolResult: '42 things', times: 1, answer: tool('mcp__mine:count', {}) },
    { toolResult: '42 things', answer: { text: 'done' } },
    { user: 'MORE', times: 1, answer: patch('*** Add File: more.txt', '+x') },
  ])
  fs.writeFileSync(path.join(workingDir, 'notes.txt'), 'first line\n', { mode: 0o755 })
  const events = await turn('WORK')
  expect(readText(events)).toEqual(['done'])
  // The patch is asked about as a write with the whole new content of the file, not only the
  // changed lines. The call to the trusted server is not among the questions.
  expect(asked).toMatchObject([
    { toolName: 'bash', toolUseId: 'call_scripted_1_0', input: { command: 'pwd; cat notes.txt' } },
    { toolName: 'write', input: { path: path.join(workingDir, 'notes.txt'), content: 'new line\n' } },
    { toolName: 'write' },
    { toolName: 'mcp__mine__count' },
  ])
  expect(fs.readdirSync(workingDir)).toEqual(['notes.txt'])
  expect(fs.readFileSync(path.join(workingDir, 'notes.txt'), 'utf8')).toBe('new line\n')
  expect(fs.statSync(path.join(workingDir, 'notes.txt')).mode & 0o777).toBe(0o755)
  const said = JSON.stringify(model.requests.map(({ body }) => body))
  // The model learns that the user refused, so it need not take this for a fault of the disk.
  expect(said).toContain('A file was not changed, for this reason: The user refused this.')
  expect([said.includes(`The current workspace is \`${workingDir}\``), said.includes('TOWER-WORDS')]).toEqual([
    true,
    false,
  ])
  // The notify command from tower's settings was not run.
  expect(fs.existsSync(path.join(towerHome, 'notified'))).toBe(false)
  // Takes the diff from the events of the second turn alone; b/ is how a diff marks the new side
  // of a file.
  const changed = (await turn('MORE')).find(({ type }) => type === 'turn_diff')
  expect(changed).toMatchObject({ data: { cwd: workingDir, diff: expect.stringContaining('b/more.txt') } })
})

test('a cut costs nothing, and a stop ends commands at once', { timeout: 60_000 }, async () => {
  // The long yield_time_ms keeps the last call waiting for its command, so the turn is still busy
  // with it when it is stopped.
  const { send, turn, open, cloud, tower, workingDir, model } = await begin(
    [
      { user: 'CUT', times: 1, answer: run('echo >> began; sleep 1; echo waited') },
      { toolResult: 'waited', times: 1, answer: { text: 'done' } },
      { user: 'SLOW', times: 1, answer: tool('exec_command', { cmd: LASTING, yield_time_ms: 30_000 }) },
    ],
    { permissionMode: 'bypassPermissions' },
  )
  const cut = await send('CUT')
  await until('the command', async () => fs.existsSync(path.join(workingDir, 'began')))
  // Outlasts the sleep of one second, so the command finishes while the line is down.
  cloud.deviceLink.cut(tower.device.deviceId, 1500)
  expect(readText(await cut())).toEqual(['done'])
  // A second run of the command would have left a second line break.
  expect(fs.readFileSync(path.join(workingDir, 'began'), 'utf8')).toBe('\n')

  const ended = await send('SLOW')
  await until('the command', async () => signsIn(workingDir) > 0)
  cloud.deviceLink.cut(tower.device.deviceId, 2000)
  // Awaited only after the check below, which has to happen while tower is away.
  const stopped = (await open()).abort()
  // Less than the 2000 of the cut, so the end can't be owed to tower's return.
  await until('its end', () => hasStopped(workingDir), 1900)
  await stopped
  expect((await ended()).at(-1)).toMatchObject({ type: 'done', data: { status: 'cancelled' } })
  expect(readText(await turn('AGAIN'))).toEqual(['ok'])
  expect(JSON.stringify(model.requests.at(-1)?.body)).toContain('SLOW')
})

test('who may only have words gets no command run here', { timeout: 60_000 }, async () => {
  // This mode asks about nothing, so what holds the command back can only be the rights sent with
  // the message.
  const { open, workingDir, model } = await begin([{ user: 'RUN', times: 1, answer: run('echo > made') }], {
    permissionMode: 'bypassPermissions',
  })
  const session = await open()
  await session.send({ type: 'user', content: 'RUN' }, { rights: { trust: 'others', reach: 'words' } })
  await until('the end', async () => !session.isTurnRunning())
  // One request that is answered with the command, and one that brings back its result. The turn
  // goes on after the refusal instead of breaking off.
  expect(model.requests).toHaveLength(2)
  expect(fs.readdirSync(workingDir)).toEqual([])
})
