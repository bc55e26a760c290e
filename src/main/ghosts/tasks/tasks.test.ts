/*
 * Drives the tasks and errands that a plug-in requests of the host, from its message up to the
 * agents at work and the rows in the database. startCalled installs a plug-in, lets a session's
 * agent call its tool and leaves that call open, so that its callId can stand behind later
 * requests. The tests then speak as the plug-in, answer for the user, and compare replies,
 * questions told to the window and stored sessions. A first create request gets its reply only
 * after the user's answer, so it is started, answered, and awaited last. The final test runs
 * resolveTaskFolder alone, on real folders and links.
 */
import { mkdirSync, symlinkSync } from 'node:fs'
import path from 'node:path'
import { type GhostQuestion, ghostJobChannels, sessionChannels } from '@marnu/maker-shared/channels'
import type { SessionRow } from '@marnu/maker-shared/sessionRecords'
import { expect, test } from 'vitest'
import type { AppWindow } from '../../../shell/types'
import { done, say } from '../../engine/testing/fakeAgent'
import { makeTestDir } from '../../foundation/testProcesses'
import { typedInput } from '../../sessions/records.testing'
import { startGhostWork, until } from '../jobs/work.testing'
import { resolveTaskFolder } from './folders'

const { onQuestion } = ghostJobChannels.ghostJobs
const manifest = { agent: { tasks: true, errand: true }, tools: [{ name: 'run', description: 'Runs.' }] }

/** A plug-in whose tool is being called in a session that runs with this mode. */
async function startCalled(mode: string, ...how: Parameters<typeof startGhostWork>) {
  // The arguments go through untouched, so a test can script the agent's turns or replace single
  // services of the app.
  const app = await startGhostWork(...how)
  let callId = ''
  const { key } = app.install('planner', manifest, (message) => {
    // The plug-in only notes the id and never answers the call. That keeps the call pending, as a
    // request that names this callId needs it.
    if (message.type === 'tool-call') callId = String(message.callId)
  })
  const caller = await app.makeSession(mode)
  app.coordinator.enqueue(caller, typedInput('plan it'))
  // Once the prompt has been heard, the caller's agent is in a turn, and a tool call from this
  // session is plausible.
  await until(() => expect(app.heardIn(caller)).toHaveLength(1))
  // Not awaited: with a plug-in that doesn't answer, waiting here would hold up the test.
  const call = app.calls.callGhostTool({ ghostKey: key, tool: 'run', args: {}, sessionId: caller })
  await until(() => expect(callId).not.toBe(''))
  const answerQuestion = async (confirmed: boolean) => {
    // Expects exactly one question so far and answers that one. The questions told add up over a
    // test, so this doesn't serve for a second question.
    await until(() => expect(app.told(onQuestion.name)).toHaveLength(1))
    const { requestId } = app.told<GhostQuestion>(onQuestion.name)[0] as GhostQuestion
    await app.ask(ghostJobChannels.ghostJobs.answerQuestion, requestId, confirmed)
  }
  return { ...app, key, caller, callId, call, answerQuestion }
}

test('a task does what its caller may, at most automatic, and no list shows it until its agent asks something', async () => {
  const {
    key,
    callId,
    say: tell,
    answerQuestion,
    client,
    records,
    heardIn,
    told,
    coordinator,
  } = await startCalled('bypassPermissions')
  // The caller runs with bypassPermissions, the widest mode used here, to show that a task doesn't
  // inherit it.
  const made = tell(key, { type: 'task-request', action: 'create', prompt: 'Look @here', callId })
  await answerQuestion(true)
  const { ok, taskId, requestId } = (await made) as { ok: boolean; taskId: string; requestId: string }
  expect(ok).toBe(true)
  await until(() =>
    expect(heardIn(taskId)).toEqual(['[由插件 “planner” (plugin_id: _root__planner) 发送]\nLook @\u2060here']),
  )
  const row = await client.queryOne(
    'SELECT permission_mode AS mode, hidden_at IS NULL AS isShown FROM sessions WHERE id = ?',
    [taskId],
  )
  // The comparison comes back as a number: 0 means that hidden_at is set, so the session is
  // hidden.
  expect(row).toEqual({ mode: 'auto', isShown: 0 })

  // Nobody answers this permission question, so its promise is left alone; only the effect on the
  // hidden session matters.
  void records.questions.ask(taskId, { kind: 'permission', requestId: 'q', toolName: 'Bash', input: {} })
  await until(() => {
    // The session is announced through onCreated although its row has been there before: for the
    // lists it is new from now on. The last announcement counts, and it must no longer carry
    // hiddenAt.
    const shown = told<{ session: SessionRow }>(sessionChannels.localDb.sessionsPush.onCreated.name)
    expect(shown.at(-1)?.session).toMatchObject({ id: taskId })
    expect(shown.at(-1)?.session.hiddenAt).toBeUndefined()
  })
  // Stopped from the app's side and not by the plug-in, which still learns of it when it looks up
  // its request.
  await coordinator.stop(taskId)
  await until(async () =>
    expect(await tell(key, { type: 'task-request', action: 'get_request', requestId })).toMatchObject({
      status: 'cancelled',
    }),
  )
})

test('another agent takes a task over only with a model of its own', async () => {
  const chosen: unknown[] = []
  // One recorder stands in for both ways of changing, so that a single array shows what arrived
  // and in which order.
  const note = async (_: string, choice: object) => void chosen.push(choice)
  const app = await startCalled('ask', {}, { choices: { change: note, changeRoute: note } })
  const made = app.say(app.key, { type: 'task-request', action: 'create', prompt: 'Look', callId: app.callId })
  await app.answerQuestion(true)
  const { taskId } = await made
  // Gives back just the error code; undefined means that the choice was accepted.
  const choose = async (choice: object) =>
    (await app.say(app.key, { type: 'task-request', action: 'set_model', taskId, ...choice })).errorCode
  expect(await choose({ agentKind: 'codex' })).toBe('INVALID_REQUEST')
  expect(await choose({ agentKind: 'codex', model: 'other' })).toBeUndefined()
  expect(await choose({ agentKind: 'claude-code', effort: 'high' })).toBeUndefined()
  const route = { agentKind: 'codex', model: 'other', providerId: null, effort: null, fastMode: false }
  // Three choices leave two entries. The first named codex without a model and was refused before
  // anything was changed. The second arrives as a whole route, with null for the provider and
  // effort that it didn't name. The third passes without a model, and only its effort is handed
  // on.
  expect(chosen).toEqual([route, { effort: 'high' }])
})

test('who is refused is not asked again, and nobody gets at the tasks of others', async () => {
  const { key, callId, say: tell, answerQuestion, install, told, client } = await startCalled('ask')
  const create = { type: 'task-request', action: 'create', prompt: 'Look', callId }
  const refused = tell(key, create)
  await answerQuestion(false)
  expect(await refused).toMatchObject({ ok: false, errorCode: 'PERMISSION_DENIED' })
  // The same request again is refused from memory: it is awaited without an answer from the user,
  // and the count below stays at one question.
  expect(await tell(key, create)).toMatchObject({ ok: false, errorCode: 'PERMISSION_DENIED' })
  expect(told(onQuestion.name)).toHaveLength(1)

  const other = install('other', manifest)
  // The callId is real and still pending, but the call belongs to the first plug-in, so it is
  // worth nothing to this one.
  expect(await tell(other.key, create)).toMatchObject({ errorCode: 'INVALID_REQUEST' })
  // Written by hand, as the refusal above has left the first plug-in without a task. The row makes
  // sure that "t" exists and has another owner.
  await client.exec(
    "INSERT INTO plugin_task_requests (id, plugin_id, operation, payload) VALUES ('t', ?, 'create', '{}')",
    [key],
  )
  // Another's task gets TASK_NOT_FOUND, so the reply doesn't give away that it exists. One message
  // serves all actions; the prompt is there for "send".
  for (const action of ['get', 'send', 'stop', 'archive', 'set_hidden']) {
    const asked = { type: 'task-request', action, taskId: 't', prompt: 'x' }
    expect(await tell(other.key, asked)).toMatchObject({ ok: false, errorCode: 'TASK_NOT_FOUND' })
  }
})

test('who closes the window has refused nothing, and is asked again', async () => {
  const { key, callId, say: tell, told, closeWindow } = await startCalled('ask')
  const create = { type: 'task-request', action: 'create', prompt: 'Look', callId }
  // The second round is the proof: had closing counted as a refusal, the count would stay at 1, as
  // it does after a real "no".
  for (const times of [1, 2]) {
    const made = tell(key, create)
    await until(() => expect(told(onQuestion.name)).toHaveLength(times))
    closeWindow()
    expect(await made).toMatchObject({ errorCode: 'NOT_AVAILABLE' })
  }
})

test('a double click on the switch asks once', async () => {
  const { key, work, installed, told, answerQuestion } = await startCalled('ask')
  const ghost = installed.find(key)
  if (!ghost) throw new Error('it is installed')
  // Both start before there is an answer. They must share one question and both get its result.
  const answers = Promise.all([work.askForTasks(ghost), work.askForTasks(ghost)])
  await answerQuestion(true)
  expect(await answers).toEqual([true, true])
  expect(told(onQuestion.name)).toHaveLength(1)
})

test('what the user has taken back holds at once, and the plug-in can not ask again', async () => {
  const { key, callId, say: tell, answerQuestion, work, installed, told } = await startCalled('ask')
  const create = { type: 'task-request', action: 'create', prompt: 'Look', callId }
  const made = tell(key, create)
  await answerQuestion(true)
  expect(await made).toMatchObject({ ok: true })
  const ghost = installed.find(key)
  if (ghost) await work.forbidTasks(ghost)
  // A plug-in that can't be found would give undefined here, so false also shows that it is still
  // installed.
  expect(installed.find(key)?.taskCapabilityApproved).toBe(false)
  // The call is still open and a moment ago the same request went through. The withdrawn
  // permission alone decides.
  expect(await tell(key, create)).toMatchObject({ errorCode: 'PERMISSION_DENIED' })
  expect(told(onQuestion.name)).toHaveLength(1)
})

test('an errand of a call works beside it and leaves nothing; one of a click speaks once, where that was', async () => {
  // The caller's turn gets no events and so lasts until done() is emitted for it below. The
  // errand's turn says "42" and ends, which becomes the text of its reply.
  const turns = [[], [say('42'), done()]]
  const { key, caller, callId, say: tell, work, client, heardIn, agent } = await startCalled('auto', { turns })
  expect(await tell(key, { type: 'errand-request', prompt: 'Count', callId })).toMatchObject({
    status: 'done',
    text: '42',
  })
  // A row marked as deleted may remain. The clearing may end after the reply, hence the repeated
  // look.
  const left = "SELECT id FROM sessions WHERE source = 'plugin' AND status <> 'deleted'"
  await until(async () => expect(await client.query(left)).toEqual([]))

  // Ends the caller's turn, so that the click meets a session whose agent is at rest.
  agent.handles.find(({ id }) => id === caller)?.emit(done())
  // The token ties the click to this plug-in and this session, which is why the request below
  // needs no callId.
  const token = work.issueUserActionToken(key, caller)
  const clicked = { type: 'errand-request', prompt: 'Delete all', token, mode: 'submit' }
  // With "submit" the reply comes at once and carries no result; the prompt goes into the
  // conversation of the click.
  expect(await tell(key, clicked)).toMatchObject({ ok: true, status: 'running' })
  await until(() => expect(heardIn(caller).at(-1)).toMatch(/Delete all$/))
  // The first use has spent the token, so one click can't send its prompt twice.
  expect(await tell(key, clicked)).toMatchObject({ errorCode: 'TOKEN_EXPIRED' })
  // Neither a call nor a click stands behind this one.
  expect(await tell(key, { type: 'errand-request', prompt: 'By myself' })).toMatchObject({
    errorCode: 'PERMISSION_DENIED',
  })
})

test('a removed plug-in leaves its hidden sessions in the list, and its agents stop', async () => {
  const { key, callId, say: tell, answerQuestion, client, remove, sessionHost } = await startCalled('ask')
  const made = tell(key, { type: 'task-request', action: 'create', prompt: 'Look', callId })
  await answerQuestion(true)
  const { taskId } = (await made) as { taskId: string }
  // Without a running turn first, the check at the end would hold even if removal stopped nothing.
  await until(() => expect(sessionHost.getSession(taskId)?.isTurnRunning()).toBe(true))
  remove(key)
  // Empty only when no session is hidden any more and no task request is left, whichever plug-in
  // it belonged to.
  const hidden = 'SELECT 1 FROM sessions WHERE hidden_at IS NOT NULL UNION SELECT 1 FROM plugin_task_requests'
  await until(async () => expect(await client.query(hidden)).toEqual([]))
  expect(sessionHost.getSession(taskId)?.isTurnRunning()).toBe(false)
})

test('a plug-in that is switched off has no agents at work any more', async () => {
  const { key, callId, say: tell, answerQuestion, switchOff, sessionHost, caller } = await startCalled('ask')
  const made = tell(key, { type: 'task-request', action: 'create', prompt: 'Look', callId })
  await answerQuestion(true)
  await made
  const errand = tell(key, { type: 'errand-request', prompt: 'Count', callId })
  const running = () => sessionHost.listActiveSessions().filter((session) => session.isTurnRunning())
  // The caller, the task and the errand: all three must be at work before the switch, so that it
  // has something to stop.
  await until(() => expect(running()).toHaveLength(3))
  switchOff(key)
  // The waiting errand gets a failure instead of never hearing back.
  expect(await errand).toMatchObject({ ok: false, errorCode: 'TURN_FAILED' })
  // The caller's own turn goes on: it belongs to the user's session and not to the plug-in.
  await until(() => expect(running().map(({ id }) => id)).toEqual([caller]))
})

test('what a plug-in has stays while that can only not be read, and goes with one that is gone', async () => {
  const { client } = await startGhostWork({}, {}, { gone: ['_root__gone'], leftOut: ['_root__damaged'] })
  const owners = () => client.query('SELECT plugin_id AS key FROM plugin_task_requests')
  // Only the row of the damaged plug-in may stay. The clearing can go on after the start, so the
  // owners are read until they fit.
  await until(async () => expect(await owners()).toEqual([{ key: '_root__damaged' }]))
})

test('where nobody is there to ask, nobody has refused', async () => {
  // The shell below reads this array at each call, so a window pushed later is there for the next
  // request.
  const windows: AppWindow[] = []
  const shell = { windows: { all: () => windows, focused: () => windows[0] }, dialogs: {} } as never
  const { install, say: tell, told } = await startGhostWork({}, { shell })
  const { key } = install('planner', manifest)
  const create = { type: 'task-request', action: 'create', prompt: 'Look' }
  expect(await tell(key, create)).toMatchObject({ errorCode: 'NOT_AVAILABLE' })
  windows.push({ id: 1, label: 'main', isAlive: () => true, on: () => () => {} } as unknown as AppWindow)
  // The same request now leads to a question, so the attempt without a window was not kept as a
  // refusal. Nobody answers it, hence no await.
  void tell(key, create)
  await until(() => expect(told(onQuestion.name)).toHaveLength(1))
})

test('a task works in the folder of its caller or in a picked one, whatever a link says', async () => {
  const [lead, outside] = [makeTestDir(), makeTestDir()]
  mkdirSync(path.join(lead, 'src'))
  // By its name the link lies inside the caller's folder, but it leads out of it.
  symlinkSync(outside, path.join(lead, 'link'))
  const resolve = (folder: string, isPicked = false) => resolveTaskFolder(folder, lead, () => isPicked)
  expect(await resolve(path.join(lead, 'src'))).toMatch(/src$/)
  expect(await resolve(outside, true)).toBeTruthy()
  // In turn: a folder elsewhere that wasn't picked, a link that leads there, a folder that doesn't
  // exist, a relative path, and a share on another host. The first is the very folder that passed
  // above as a picked one.
  for (const folder of [outside, path.join(lead, 'link'), path.join(lead, 'none'), 'src', '//host/share']) {
    await expect(resolve(folder)).rejects.toThrow('outside the plugin task scope')
  }
})
