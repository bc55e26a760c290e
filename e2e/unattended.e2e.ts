/*
 * Lets agents run into limits, loops, schedules and finished commands, and checks what the
 * conversation or the list of sessions shows afterwards. Each test prepares the model's answers,
 * opens a session and waits for words or roles on the page. The tests that use `openApp` share one
 * app, so each takes a folder of its own, and a setting changed in one has to be set back for the
 * next. The test of pinned sessions starts an app by itself, because its home must lack a settings
 * file from the start.
 */
import fs from 'node:fs'
import path from 'node:path'
import type { HostBridge } from '@marnu/maker-shared/channels'
import type { Page } from 'playwright-core'
import { expect, test } from 'vitest'
import { openSessionWith } from './support/allAgents'
import { freshHome, startApp, until } from './support/app'
import { idle, openConversation, openSession, say, transcript } from './support/conversation'
import { type Answer, modelServer } from './support/modelServer'
import { ownFolder, sharedApp } from './support/sharedApp'
import { showInRows } from './support/window'

// What goes on while nobody looks, and what the user finds of it.

const openApp = sharedApp()
/**
 * The folder for pictures of the page. Unset, `shoot` does nothing, and no check depends on a
 * picture.
 */
const SHOTS = process.env.SHOTS
const shoot = async (page: Page, name: string) => {
  if (SHOTS) await page.screenshot({ path: `${SHOTS}/${name}.png` })
}

test('a usage limit is waited out, unless the user wants to decide after each interruption', async () => {
  const model = await modelServer([
    { user: /interrupted you/, answer: { text: 'On I go.' } },
    { user: 'limited', answer: limitFor('2 seconds') },
    { user: 'stopped', answer: limitFor('2 hours') },
  ])
  const app = await openApp()
  const { page } = app
  await openSession(app, model, ownFolder(app))
  await say(page, 'limited')
  await page.getByText('On I go.').waitFor({ timeout: 60_000 })
  await idle(page)
  // The address of the conversation, kept for the way back from the settings.
  const session = await page.evaluate(() => location.hash)
  await page.evaluate(() => {
    location.hash = '#/settings/agents'
  })
  const choice = page.getByRole('switch', { name: 'Continue interrupted work by itself' })
  await choice.click()
  // The next message must not be sent before the switch is off, or the old choice could still hold
  // for it.
  await until('the choice', async () => (await choice.getAttribute('aria-checked')) === 'false')
  await shoot(page, 'resumption')
  await openConversation(page, session)
  await say(page, 'stopped')
  // The alert is waited for first because `count()` answers at once: before the limit has struck,
  // a count of 0 would prove nothing.
  await page.getByRole('alert').filter({ hasText: 'limit' }).waitFor({ timeout: 60_000 })
  expect(await page.getByRole('region', { name: 'Interrupted work' }).count()).toBe(0)
  // The app is shared, so the choice must not stay for the tests after this one. The function runs
  // in the page, where the bridge is a global that the types here don't know.
  await page.evaluate(() => (globalThis as unknown as { hostBridge: HostBridge }).hostBridge.turnResumption.reset())
  await model.close()
})

/**
 * Makes the answer of a model that is used up: `limitFor('2 seconds')` ends in “Try again in 2
 * seconds”, and the app has to read the span from that sentence. The header asks the client not to
 * retry by itself, so the failure gets through to the app. The tests above may use this constant
 * because their bodies run after the file has been read to its end.
 */
const limitFor = (span: string): Answer => ({
  status: 429,
  error: `You've hit your limit. Try again in ${span}`,
  headers: { 'x-should-retry': 'false' },
})

test('an agent that goes round in circles is stopped, and the conversation says why', async () => {
  const look = { name: 'Bash', input: { command: 'echo the same', description: 'Look' } }
  // Each request gets the same call, and the command prints the same each time, so the agent would
  // never come to an end of its own accord.
  const model = await modelServer([{ when: () => true, answer: { toolCalls: [look] } }])
  const app = await openApp()
  await openSessionWith('claude-code', app, model, {}, ownFolder(app))
  await say(app.page, 'look until it changes')
  await app.page.getByRole('alert').filter({ hasText: 'repeating the same step' }).waitFor({ timeout: 60_000 })
  await idle(app.page)
  // Counted once the app is idle and again four seconds later. An equal number shows that the
  // agent has really stopped and not only that the alert is there.
  const asked = model.requests.length
  await app.page.waitForTimeout(4000)
  expect(model.requests).toHaveLength(asked)
  await model.close()
})

test('a quiet run in a conversation shows only what its agent has for the user', async () => {
  const notify = { name: 'mcp__marnu_scheduler__call_tool', input: { name: 'schedule_notify_current_run', args: {} } }
  const look = { name: 'Bash', input: { command: 'echo green', description: 'Look' } }
  // “watch the build” has two answers: the first serves one time, for the run with nothing to
  // report, and the next serves the run that calls the notifying tool. The results `green` and
  // `"ok":true` then lead to different last words. The pattern `/./` fits any text and so stands
  // last.
  const model = await modelServer([
    { toolResult: 'green', answer: { text: 'All is well.' } },
    { toolResult: /"ok":true/, answer: { text: 'The build is red.' } },
    { user: 'watch the build', times: 1, answer: { text: 'I look.', toolCalls: [look] } },
    { user: 'watch the build', answer: { text: 'I look again.', toolCalls: [notify] } },
    { user: /./, answer: { text: 'Understood.' } },
  ])
  const app = await openApp()
  const { page } = app
  await openSessionWith('claude-code', app, model, {}, ownFolder(app))
  await say(page, 'keep an eye on the build')
  await page.getByText('Understood.').waitFor()
  await idle(page)
  // Starts one run of the schedule and returns its status and its text. All of it happens inside
  // the page, so only plain values come back.
  const run = () =>
    page.evaluate(async () => {
      const { schedules } = (globalThis as unknown as { hostBridge: HostBridge }).hostBridge
      // The first call finds no schedule and makes one; the second takes up the same one. Whatever
      // schedule is first in the list gets used, so another one made earlier in the shared app
      // would be mistaken for it.
      const [known] = await schedules.list()
      // The spread objects only group the fields. The fields that matter here are
      // `silentWhenIdle`, the manual trigger, which leaves the start to `runNow`, and
      // `targetSessionId`, the last part of the page's address, which puts the runs into the open
      // conversation.
      const { id } =
        known ??
        (await schedules.create({
          ...{ name: 'Build', prompt: 'watch the build', trigger: { kind: 'manual' }, timezone: 'UTC' },
          ...{
            recurring: true,
            notifyDesktop: true,
            notifyFeishu: false,
            notifyWecomGroup: false,
            silentWhenIdle: true,
            persistentSession: false,
          },
          ...{ agentKind: 'claude-code', model: null, providerId: null, effort: null, fastMode: false },
          ...{ workspaceKind: 'dialogue', workingDir: null, useWorktree: false, preRunHook: null },
          ...{ executionMode: 'agent', scriptConfig: null, targetSessionId: location.hash.split('/').at(-1) ?? '' },
        }))
      // The number of runs before the start tells the new run from earlier ones. Without it the
      // second call could return at once with the finished first run.
      const before = (await schedules.listRuns(id)).length
      await schedules.runNow(id)
      for (;;) {
        const runs = await schedules.listRuns(id)
        const [latest] = runs
        // The newest run is taken from the head of the list, and `running` is the one status that
        // keeps the loop going, so a failed run is returned as well and shows up in the
        // comparison.
        if (runs.length > before && latest?.status !== 'running') return [latest?.status, latest?.resultText]
        await new Promise((resolve) => setTimeout(resolve, 100))
      }
    })
  expect(await run()).toEqual(['success', null])
  expect(await run()).toEqual(['success', 'The build is red.'])
  await page.getByText('The build is red.').waitFor()
  await shoot(page, 'quiet')
  expect(await transcript(page)).toMatchObject([
    { role: 'user' },
    { content: 'Understood.' },
    { role: 'user' },
    { role: 'user' },
    { content: 'The build is red.' },
  ])
  await model.close()
})

test('pinned sessions say where they stand', async () => {
  const home = freshHome()
  // Without this file the app asks a model for titles and summaries, which the first two answers
  // below serve.
  fs.rmSync(path.join(home, 'data/auxiliary-model-settings.json'))
  const model = await modelServer([
    { user: 'Generate a concise title', answer: { text: 'Login' } },
    { user: 'where the work in the conversation below stands', answer: { text: 'The login works; its tests wait.' } },
    { user: /./, answer: { text: 'Mended.' } },
  ])
  const app = await startApp({ home })
  const { page } = app
  await openSession(app, model)
  await say(page, 'mend the login')
  await page.getByText('Mended.').waitFor()
  await idle(page)
  // The row is found by the title that the model gave, not by the words said, so the right click
  // also waits for the title to arrive.
  const session = page.getByRole('treeitem', { name: 'Login' })
  await session.click({ button: 'right' })
  await page.getByRole('menuitem', { name: /^Pin/ }).click()
  await showInRows(page, 'Summary, of pinned sessions')
  await page.keyboard.press('Escape')
  await session.getByText('The login works; its tests wait.').waitFor()
  await shoot(page, 'summary')
  await model.close()
})

test('what a command has made is there to hear and to turn', async () => {
  // Both names stand in the command, one behind a redirection and one as the target of a copy.
  // `pyramid.glb` is written within the script and is there only to be copied.
  const command = 'node make.cjs > tone.wav && cp pyramid.glb model.glb'
  const model = await modelServer([
    { user: 'make something', answer: { toolCalls: [{ name: 'Bash', input: { command, description: 'Make' } }] } },
    { toolResult: /./, answer: { text: 'Here it is.' } },
  ])
  const app = await openApp()
  const { page } = app
  const folder = await openSessionWith('claude-code', app, model, {}, ownFolder(app))
  // The sizes in the script depend on one another. The sound has 44 bytes of header and 8000
  // samples of one byte at 8000 a second, which is one second. The model has 20 bytes of head, 900
  // of padded JSON, 8 before the data and 96 of data (5 points of 12 bytes, 18 indices of 2),
  // together the 1024 that its head states. JSON longer than 900 bytes would make these lengths
  // wrong.
  fs.writeFileSync(path.join(folder, 'make.cjs'), MAKE_FILES)
  await say(page, 'make something')
  await page.getByText('Here it is.').waitFor()
  // The files are listed inside the entry of the command, which has to be opened first.
  await page.getByRole('button', { name: /^Ran node/ }).click()
  const files = page.getByRole('list', { name: 'Files written' })
  await files.locator('audio').waitFor()
  await files.getByRole('img', { name: '3-D model model.glb' }).waitFor()
  await shoot(page, 'made')
  await model.close()
})

/** A second of sound on the standard output, and a pyramid. */
const MAKE_FILES = `
const rate = 8000; const wav = Buffer.alloc(44 + rate);
wav.write('RIFF'); wav.writeUInt32LE(36 + rate, 4); wav.write('WAVEfmt ', 8); wav.writeUInt32LE(16, 16);
wav.writeUInt16LE(1, 20); wav.writeUInt16LE(1, 22); wav.writeUInt32LE(rate, 24); wav.writeUInt32LE(rate, 28);
wav.writeUInt16LE(1, 32); wav.writeUInt16LE(8, 34); wav.write('data', 36); wav.writeUInt32LE(rate, 40);
for (let at = 0; at < rate; at++) wav[44 + at] = 128 + 60 * Math.sin(at / 3);
process.stdout.write(wav);
const p = new Float32Array([-1,0,-1, 1,0,-1, 1,0,1, -1,0,1, 0,1.6,0]);
const i = new Uint16Array([0,4,1, 1,4,2, 2,4,3, 3,4,0, 0,1,2, 0,2,3]);
const json = Buffer.from(JSON.stringify({ asset: { version: '2.0' }, scene: 0, scenes: [{ nodes: [0] }], nodes: [{ mesh: 0 }],
meshes: [{ primitives: [{ attributes: { POSITION: 0 }, indices: 1, material: 0 }] }],
materials: [{ pbrMetallicRoughness: { baseColorFactor: [0.9, 0.5, 0.2, 1] } }],
accessors: [{ bufferView: 0, componentType: 5126, count: 5, type: 'VEC3' }, { bufferView: 1, componentType: 5123, count: 18, type: 'SCALAR' }],
bufferViews: [{ buffer: 0, byteLength: 60 }, { buffer: 0, byteOffset: 60, byteLength: 36 }], buffers: [{ byteLength: 96 }] }).padEnd(900));
const head = Buffer.alloc(20); head.writeUInt32LE(0x46546c67, 0); head.writeUInt32LE(2, 4); head.writeUInt32LE(1024, 8);
head.writeUInt32LE(900, 12); head.writeUInt32LE(0x4e4f534a, 16);
const bin = Buffer.alloc(8); bin.writeUInt32LE(96, 0); bin.writeUInt32LE(0x004e4942, 4);
require('fs').writeFileSync('pyramid.glb', Buffer.concat([head, json, bin, Buffer.from(p.buffer), Buffer.from(i.buffer)]));`
