/*
 * Runs whole conversations through the adapter, each in a home folder of its own, and compares the
 * records, the requests to the model, the processes and the files with what is expected. A test
 * gives converse a list of rules that say how the model answers which message or tool result; a
 * message without a rule gets the answer "ok". converse starts the server, the adapter and the
 * session, and returns them with a reader of the records. Tests note the length of events before a
 * step, so that ended can look for the next terminal record after it. What converse starts is
 * closed after each test.
 */
import fs from 'node:fs'
import path from 'node:path'
import { setTimeout as wait } from 'node:timers/promises'
import { type AgentEvent, isTerminalTurnEvent } from '@marnu/maker-shared/agentEvents'
import type { InteractionDecision, InteractionRequest } from '@marnu/maker-shared/interactions'
import { afterEach, describe, expect, it, onTestFinished, vi } from 'vitest'
import { freshHome, until } from '../../../../e2e/support/app'
import { type ModelServer, modelServer, type Rule } from '../../../../e2e/support/modelServer'
import type { AgentStartOptions } from '../../engine/types'
import { testCertificate } from '../../foundation/network/testCertificate'
import { startHttpProxy, startTarget } from '../../foundation/network/testServers'
import { createNetworkBridge } from '../environment'
import { dataOf, ReadConversation, readText } from '../testing/conversation'
import type { ClaudeSession } from './session'
import { claudeTestStart, startTestClaude } from './testing'

// The real Claude Code, talking to a scripted model.

const running: { close(): Promise<unknown> }[] = []

// splice empties the list while it hands out its entries, so the next test doesn't close them a
// second time.
afterEach(async () => {
  await Promise.all(running.splice(0).map((one) => one.close()))
})

/**
 * One running session with all that a test looks at. events keeps growing while the session works,
 * so an index into it marks a moment.
 */
interface Conversation {
  readonly session: ClaudeSession
  readonly server: ModelServer
  readonly events: AgentEvent[]
  readonly workingDir: string
  readonly home: string
  /**
   * A function, because the process may be replaced between two turns. Tests compare its results
   * to see whether that has happened.
   */
  readonly pids: () => readonly number[]
  /** Sends a text and gives the records of the turn, the terminal one last. */
  turn(text: string): Promise<AgentEvent[]>
  /** The next terminal record after the given place. */
  ended(from: number): Promise<AgentEvent[]>
}

/**
 * Options of a test. Those declared here are used up by converse itself, and the rest goes to
 * startSession as it is.
 */
interface Setting extends Partial<AgentStartOptions> {
  readonly home?: string
  readonly env?: Readonly<Record<string, string>>
  readonly networkEnvironment?: () => Promise<Readonly<Record<string, string>>>
  readonly autoCompactPct?: () => number
  /** The user's settings of Claude Code. */
  readonly settings?: (modelUrl: string) => unknown
  /**
   * Decides what the user would be asked. Without it the session gets no resolver from converse.
   */
  readonly answer?: (request: InteractionRequest) => InteractionDecision | Promise<InteractionDecision>
}

/**
 * The order matters: the server must run before the settings are written, as they may contain its
 * address, and the settings must be there before Claude Code starts.
 */
async function converse(rules: readonly Rule[], setting: Setting = {}): Promise<Conversation> {
  const { home = freshHome(), env, networkEnvironment, autoCompactPct, settings, answer, ...start } = setting
  // The folder that is returned, too. A test that passes a workingDir of its own starts the
  // session there, while this one stays home/work.
  const workingDir = path.join(home, 'work')
  fs.mkdirSync(workingDir, { recursive: true })
  const server = await modelServer(rules)
  fs.mkdirSync(path.join(home, '.claude'), { recursive: true })
  if (settings) fs.writeFileSync(path.join(home, '.claude/settings.json'), JSON.stringify(settings(server.url)))
  const { adapter, pids } = startTestClaude(home, server, {
    ...(env && { env }),
    ...(networkEnvironment && { networkEnvironment }),
    ...(autoCompactPct && { autoCompactPct }),
  })
  // The options of the test come last, so that they replace the usual ones.
  const session = await adapter.startSession({ ...claudeTestStart(workingDir), ...start })
  // The session closes first, so that its process doesn't lose the model while it still runs.
  running.push({ close: () => session.close({ reason: 'test' }).then(() => server.close()) })
  if (answer) session.setInteractionResolver(async (request) => answer(request))
  const conversation = new ReadConversation(session)
  return {
    session,
    server,
    events: conversation.events,
    workingDir,
    home,
    pids,
    ended: (from) => conversation.ended(from),
    turn: (text) => conversation.turn(text),
  }
}

/** As Claude Code leaves it after a login. */
function logIn(home: string): void {
  // The expiry lies far ahead, so that the token counts as valid and is sent as it stands.
  const login = { accessToken: 'login-token', refreshToken: 'r', expiresAt: 4e12, scopes: ['user:inference'] }
  fs.mkdirSync(path.join(home, '.claude'), { recursive: true })
  fs.writeFileSync(path.join(home, '.claude/.credentials.json'), JSON.stringify({ claudeAiOauth: login }))
}

/**
 * The part of an answer that makes the model call one tool. It can be spread beside a text, or its
 * toolCalls can be joined with others.
 */
const tool = (name: string, input: Record<string, unknown>) => ({ toolCalls: [{ name, input }] })

// Each test starts real processes, which takes longer than the usual limit allows for.
describe('a conversation with Claude Code', { timeout: 30_000 }, () => {
  it('streams thoughts, text and tools, and goes on in the same process', async () => {
    const { turn, session, pids, workingDir } = await converse(
      [
        { user: 'FIRST', times: 1, answer: { thinking: 'let me see', text: ['one ', 'two ', 'three'] } },
        {
          user: 'SECOND',
          times: 1,
          answer: { text: 'I write.', ...tool('Bash', { command: 'echo hi > new.txt; cat new.txt' }) },
        },
        { toolResult: 'hi', answer: { text: 'written' } },
      ],
      { permissionMode: 'bypassPermissions' },
    )
    const first = await turn('FIRST')
    // Each piece comes as a record of its own, and then the whole text once more as the final one.
    expect(dataOf(first, 'text').map(({ text }) => text)).toEqual(['one ', 'two ', 'three', 'one two three'])
    expect(dataOf(first, 'thinking')).toMatchObject([
      { stage: 'delta', text: 'let me see' },
      { stage: 'final', text: 'let me see' },
    ])
    expect(first.at(-1)).toMatchObject({
      type: 'done',
      data: { status: 'completed', result: 'one two three', usage: { outputTokens: 7 } },
    })

    // Taken after the first turn, when the process runs, and compared after the second.
    const pid = pids()
    const second = await turn('SECOND')
    expect(pids()).toEqual(pid)
    // Only the records of tools count here. The full result has to come before the short one,
    // which the next check fixes.
    const order = second.map(({ type }) => type).filter((type) => type.startsWith('tool'))
    expect(order).toEqual(['tool_use', 'tool_result_full', 'tool_result'])
    expect(dataOf(second, 'tool_result')).toMatchObject([{ summary: 'hi' }])
    // One entry for each answer of the model: the words beside the call, and those after its
    // result.
    expect(readText(second)).toEqual(['I write.', 'written'])
    expect(fs.readFileSync(path.join(workingDir, 'new.txt'), 'utf8')).toBe('hi\n')
    expect(dataOf(second, 'done')).toMatchObject([{ usage: { outputTokens: 14 } }])
    expect(session.isTurnRunning()).toBe(false)
  })

  it('tells where in the file an edit was', async () => {
    const home = freshHome()
    const file = path.join(home, 'lines.txt')
    // Twenty lines, so that the edited one has full context on both sides.
    fs.writeFileSync(file, Array.from({ length: 20 }, (_, index) => `line ${index + 1}\n`).join(''))
    const edit = { file_path: file, old_string: 'line 12\n', new_string: 'twelve\n' }
    const { toolCalls } = tool('Read', { file_path: file })
    // The file is read first in the same answer, because Claude Code refuses to edit a file that
    // it hasn't read.
    const answer = { toolCalls: [...toolCalls, ...tool('Edit', edit).toolCalls] }
    const { turn } = await converse([{ user: 'EDIT', times: 1, answer }], { home, permissionMode: 'bypassPermissions' })
    const results = (await turn('EDIT')).filter(({ type }) => type === 'tool_result_full')
    const patch = '@@ -9,7 +9,7 @@\n line 9\n line 10\n line 11\n-line 12\n+twelve\n line 13\n line 14\n line 15'
    // Only the edit has a patch. The result of reading comes first and has none.
    expect(results.map(({ agentMeta }) => agentMeta?.filePatch)).toEqual([undefined, patch])
  })

  it('shows the text once when the stream breaks off and the request is sent again', async () => {
    // Both rules are for the same message. The first is used up by the stream that breaks off, so
    // the repeated request gets the second answer.
    const { turn } = await converse(
      [
        { user: 'AGAIN', times: 1, answer: { text: ['old ', 'text ', 'gone'], breakAfter: 4, delayMs: 20 } },
        { user: 'AGAIN', answer: { text: ['new ', 'text'] } },
      ],
      { env: { CLAUDE_CODE_MAX_RETRIES: '2' } },
    )
    const events = await turn('AGAIN')
    // The pieces of the broken answer may have been shown, but they must not remain beside the new
    // text.
    expect(readText(events)).toEqual(['new text'])
    // The break is reported as an error that doesn't end the turn, as another try follows.
    expect(dataOf(events, 'error')).toMatchObject([{ isTerminal: false, willRetry: true }])
  })

  it('keeps all thoughts on an answer in one place, above it, when the stream breaks off after the first', async () => {
    // It breaks off later than in the test before, so that the thought is complete and some text
    // has begun.
    const broken = { thinking: 'old thought', text: ['old ', 'text ', 'gone'], breakAfter: 8, delayMs: 20 }
    const { turn } = await converse([
      { user: 'AGAIN', times: 1, answer: broken },
      { user: 'AGAIN', answer: { thinking: 'new thought', text: 'new text' } },
    ])
    const events = await turn('AGAIN')
    expect(readText(events)).toEqual(['new text'])
    // A later record of a block replaces the earlier one, which leaves the last state of each. A
    // single entry shows that both thoughts share one block, and a second block would show as
    // another entry.
    const thoughts = new Map(dataOf(events, 'thinking').map(({ blockId, text }) => [blockId, text]))
    expect([...thoughts.values()]).toEqual(['old thought\n\nnew thought'])
  })

  it('ends a turn with one error when the model refuses, and takes the next message', async () => {
    const statuses = [401, 429, 500]
    // Each refusal holds for one request. The errors expected below therefore also show that no
    // further try got the usual "ok".
    const { turn } = await converse([
      ...statuses.map((status) => ({ user: `REFUSE${status}`, times: 1, answer: { status, error: 'no' } })),
      { user: 'BREAK', times: 1, answer: { text: ['half ', 'an ', 'answer'], breakAfter: 4, delayMs: 20 } },
      { user: 'BREAK', times: 1, answer: { status: 500 } },
    ])
    // All refusals go to one session, so each turn after the first also shows that the one before
    // left it usable.
    for (const status of statuses) {
      const events = await turn(`REFUSE${status}`)
      expect(events.at(-1)).toMatchObject({ type: 'error', data: { isTerminal: true, errorStatus: status } })
      // The refusal is an error only, and must not appear as words of the agent as well.
      expect(dataOf(events, 'text')).toEqual([])
    }
    const broken = await turn('BREAK')
    expect(broken.at(-1)).toMatchObject({ type: 'error', data: { isTerminal: true } })
    // What had arrived before the break stays when no new answer replaces it.
    expect(readText(broken)).toEqual(['half an '])
    expect(readText(await turn('and now'))).toEqual(['ok'])
  })

  it('asks for permissions, answers and the approval of a plan', async () => {
    const asked: InteractionRequest[] = []
    // Used up in the order of the questions. When both are gone, what remains is the approval of
    // the plan.
    const decisions: InteractionDecision[] = [
      { kind: 'permission', behavior: 'deny', reason: 'not now' },
      { kind: 'ask_user_question', answers: { 'Which one?': 'Blue' } },
    ]
    const { turn, session } = await converse(
      [
        { user: 'RUN', times: 1, answer: tool('Bash', { command: 'touch x' }) },
        { toolResult: 'not now', times: 1, answer: { text: 'refused' } },
        {
          user: 'CHOOSE',
          times: 1,
          answer: tool('AskUserQuestion', {
            questions: [
              {
                question: 'Which one?',
                header: 'Color',
                multiSelect: false,
                options: [
                  { label: 'Red', description: 'r' },
                  { label: 'Blue', description: 'b' },
                ],
              },
            ],
          }),
        },
        { toolResult: '="Blue"', times: 1, answer: { text: 'blue' } },
        {
          user: 'PLAN',
          times: 1,
          // Claude Code chooses the file for the plan and names it in its request. The answer is a
          // function so that it can take the path from there: an absolute one with /plans/ in it
          // that ends in .md.
          answer: ({ body }) =>
            tool('Write', {
              file_path: /\/[^\s"\\]+\/plans\/[^\s"\\]+\.md/.exec(JSON.stringify(body))?.[0],
              content: '# Plan',
            }),
        },
        { toolResult: 'plans/', times: 1, answer: tool('ExitPlanMode', {}) },
      ],
      {
        // Each request is recorded before it is answered, so that the test can check all three at
        // the end.
        answer(request) {
          asked.push(request)
          return decisions.shift() ?? { kind: 'plan_review', behavior: 'allow' }
        },
      },
    )
    expect(readText(await turn('RUN'))).toEqual(['refused'])
    expect(readText(await turn('CHOOSE'))).toEqual(['blue'])
    await session.setPlanMode(true)
    expect(session.getExecutionPlanMode()).toBe(true)
    await turn('PLAN')
    // The approval itself ends plan mode, with no further call by the test.
    expect(session.getExecutionPlanMode()).toBe(false)
    // toMatchObject lets other fields pass, but the number of the questions and their order must
    // be the same.
    expect(asked).toMatchObject([
      { kind: 'permission', toolName: 'Bash', input: { command: 'touch x' } },
      {
        kind: 'ask_user_question',
        questions: [{ question: 'Which one?', options: [{ label: 'Red' }, { label: 'Blue' }] }],
      },
      { kind: 'plan_review', plan: '# Plan' },
    ])
  })

  it('keeps a plan, and says when it has forgotten everything', async () => {
    const todos = [{ content: 'Look around', status: 'in_progress', activeForm: 'Looking around' }]
    const { turn, server, session } = await converse([{ user: 'PLAN', times: 1, answer: tool('TodoWrite', { todos }) }])
    const planned = await turn('PLAN')
    expect(dataOf(planned, 'tool_use')).toMatchObject([{ toolName: 'TodoWrite', input: { todos } }])
    expect(dataOf(planned, 'tool_result_full')).toMatchObject([{ isError: false }])
    // Read before the conversation is cleared, as /clear gives it a new id.
    const before = session.requestSessionId
    expect(dataOf(await turn('/clear'), 'compact_boundary')).toEqual([{ trigger: 'clear' }])
    expect(session.requestSessionId).not.toBe(before)
    await turn('and now')
    // The last request carries the whole history that the model gets, so the old message would
    // show up in it.
    expect(JSON.stringify(server.requests.at(-1)?.body.messages)).not.toContain('PLAN')
  })

  it('reads extra folders, and asks before it writes there by whatever way', async () => {
    const home = freshHome()
    // The name has brackets, a star, spaces and a letter beyond ASCII. A rule that took it for a
    // pattern would miss the folder or match another.
    const extra = path.join(home, 'e[x]t*ra (1) ü')
    fs.mkdirSync(path.join(home, 'work'))
    fs.mkdirSync(extra)
    fs.writeFileSync(path.join(extra, 'old.txt'), 'inner words')
    // A way from the working folder to the extra one. Writing through it must count as writing to
    // the extra folder.
    fs.symlinkSync(extra, path.join(home, 'work/link'))
    // The last entry says whether the user has to be asked. Reading passes in both folders and
    // writing only in the own one, be it with a tool or with a command.
    const calls = [
      ['Read', { file_path: path.join(extra, 'old.txt') }, false],
      ['Bash', { command: `cat "${extra}/old.txt"` }, false],
      ['Write', { file_path: path.join(extra, 'new.txt'), content: '' }, true],
      ['Write', { file_path: path.join(home, 'work/link/new.txt'), content: '' }, true],
      ['Bash', { command: 'touch link/new.txt' }, true],
      ['Bash', { command: 'touch own.txt' }, false],
    ] as const
    let asked = 0
    const rules = calls.map(([name, input], index) => ({ user: `CALL${index}`, times: 1, answer: tool(name, input) }))
    const { turn } = await converse(rules, {
      home,
      permissionMode: 'acceptEdits',
      extraDirs: [extra],
      answer() {
        asked++
        return { kind: 'permission', behavior: 'deny' }
      },
    })
    for (const [index, [name, input, asks]] of calls.entries()) {
      // Counted anew for each call. Only whether it asked is compared, so more than one question
      // for the same call is no failure.
      asked = 0
      const [result] = dataOf(await turn(`CALL${index}`), 'tool_result_full')
      // Name and input stand on both sides only to show in a failure which call it was. asks
      // appears twice because the answer is a denial: what was asked for must also have failed.
      expect([name, input, asked > 0, result?.isError]).toEqual([name, input, asks, asks])
    }
  })

  it('asks once for what is allowed for the session, and again under another mode', async () => {
    const asked: string[] = []
    const run = (file: string) => ({ user: file, times: 1, answer: tool('Bash', { command: `touch ${file}` }) })
    const files = ['one.txt', 'two.txt', 'later.txt', 'three.txt']
    const { turn, session, pids } = await converse(files.map(run), {
      answer(request) {
        if (request.kind !== 'permission') throw new Error(request.kind)
        asked.push(String(request.input.command))
        // Allows the whole tool and not one command, so touch two.txt is covered by the answer to
        // touch one.txt.
        const grant = {
          type: 'addRules',
          rules: [{ toolName: 'Bash' }],
          behavior: 'allow',
          destination: 'session',
        } as const
        return { kind: 'permission', behavior: 'allow', permissionUpdates: [grant] }
      },
    })
    await turn('one.txt')
    await turn('two.txt')
    // The grant must outlive the process, so the next command has to run in another one.
    for (const pid of pids()) process.kill(pid)
    // Otherwise the next message could still go to the process that is about to end.
    await until('the end of the process', async () => pids().length === 0)
    await turn('later.txt')
    expect(asked).toEqual(['touch one.txt'])
    // A change of the mode ends what was allowed for the session, so three.txt is asked about
    // although later.txt wasn't.
    await session.setPermissionMode('auto')
    await turn('three.txt')
    expect(asked).toEqual(['touch one.txt', 'touch three.txt'])
  })

  it('asks once for the edits of a folder, and again for those elsewhere', async () => {
    const home = freshHome()
    // As above, a name full of special characters, here for the folder that the suggested rule has
    // to name.
    const workingDir = path.join(home, 'w[o]rk (1) ü')
    fs.mkdirSync(path.join(workingDir, '.git'), { recursive: true })
    fs.mkdirSync(path.join(home, 'other'))
    const write = (name: string) => ({
      user: `CALL ${name}`,
      times: 1,
      answer: tool('Write', { file_path: path.join(workingDir, name), content: 'x' }),
    })
    // The first is asked about and its suggestion is accepted. That covers the second, which lies
    // deeper in the same folder, but neither the one outside nor the settings of git.
    const names = ['one.txt', 'sub/two.txt', '../other/three.txt', '.git/config']
    const asked: unknown[] = []
    const { turn } = await converse(names.map(write), {
      home,
      workingDir,
      answer(request) {
        if (request.kind !== 'permission') throw new Error(request.kind)
        asked.push(path.relative(workingDir, String(request.input.file_path)))
        // The request has already been added, so a length of 1 means the first. Later ones are
        // allowed just once, or they would widen the grant.
        const isFirst = asked.length === 1
        return { kind: 'permission', behavior: 'allow', permissionUpdates: isFirst ? (request.suggestions ?? []) : [] }
      },
    })
    for (const name of names) await turn(`CALL ${name}`)
    expect(asked).toEqual(['one.txt', '../other/three.txt', '.git/config'])
  })

  it('changes what it can while something works in the background, and says when that has ended', async () => {
    // Runs longer than the test may take, so it ends only if something stops it.
    const background = tool('Bash', { command: 'sleep 100', run_in_background: true })
    const { turn, session, events, pids, server } = await converse(
      [
        { user: 'SERVE', times: 1, answer: background },
        { user: 'RUN', times: 1, answer: tool('Bash', { command: 'touch x' }) },
      ],
      {
        answer: () => ({
          kind: 'permission',
          behavior: 'allow',
          permissionUpdates: [
            { type: 'addRules', rules: [{ toolName: 'Bash' }], behavior: 'allow', destination: 'session' },
          ],
        }),
      },
    )
    await turn('SERVE')
    const pid = pids()
    expect(session.hasBackgroundTask()).toBe(true)
    // Mode, speed, effort and model are changed one after the other. Each could be had with a new
    // process, but that would end the command in the background.
    await session.setPermissionMode('acceptEdits')
    await session.setFastMode(true)
    await session.setEffort('low')
    await session.setModel('claude-sonnet-5')
    await turn('hello')
    // The request shows that the new model is really used, and not only noted in the session.
    expect(server.requests.at(-1)?.model).toContain('claude-sonnet-5')
    expect([pids(), session.hasBackgroundTask()]).toEqual([pid, true])

    // The pauses in milliseconds let the abort meet the message at different points on its way to
    // the process.
    for (const delay of [0, 1, 10]) {
      // An abort may make send fail. The error is caught at once, so that it can't go unhandled
      // during the pause.
      const sent = session.send({ type: 'user', content: 'hello' }).catch(() => undefined)
      await wait(delay)
      await session.abort()
      await sent
    }
    // Only one answer may come: nothing of the three stopped turns may turn up in this one.
    expect(readText(await turn('and now'))).toEqual(['ok'])
    expect([pids(), session.hasBackgroundTask()]).toEqual([pid, true])

    // The command ends with the process. The session has to say so itself, outside a turn, as
    // nothing else would report it.
    await session.close({ reason: 'test' })
    const news = events.filter(({ type }) => type === 'agent_task_update')
    expect(news.at(-1)).toMatchObject({ turnScope: 'background', data: { status: 'stopped' } })
    expect(session.hasBackgroundTask()).toBe(false)
  })

  it('loses at once what the user takes back, whatever runs in the background', async () => {
    const home = freshHome()
    // The second name has a space, so its command below needs quotes.
    const [read, work] = ['read', 'work on'].map((name) => path.join(home, name)) as [string, string]
    for (const folder of [read, work]) {
      fs.mkdirSync(folder)
      fs.writeFileSync(path.join(folder, 'a'), 'x')
    }
    // One command for each kind of permission: one that needs none, one that is granted, and one
    // for each extra folder. Asking for touch x alone shows that the folders are open at first.
    const calls = {
      SERVE: { command: 'sleep 100', run_in_background: true },
      RUN: { command: 'touch x' },
      READ: { command: `cat ${read}/a` },
      WORK: { command: `cat "${work}/a"` },
    }
    const asked: unknown[] = []
    const { turn, session, events, pids } = await converse(
      [
        { toolResult: /^/, answer: { text: 'seen' } },
        ...Object.entries(calls).map(([user, input]) => ({ user, answer: tool('Bash', input) })),
      ],
      {
        home,
        extraDirs: [read],
        writableDirs: [work],
        answer(request) {
          if (request.kind !== 'permission') throw new Error(request.kind)
          asked.push(request.input.command)
          // Covers just this command, so that a question about one of the folders can't be hidden
          // by a wide grant.
          const rules = [{ toolName: 'Bash', ruleContent: 'touch x' }]
          const grant = { type: 'addRules', rules, behavior: 'allow', destination: 'session' } as const
          return { kind: 'permission', behavior: 'allow', permissionUpdates: [grant] }
        },
      },
    )
    for (const text of ['SERVE', 'RUN', 'RUN', 'READ', 'WORK']) await turn(text)
    expect(asked).toEqual(['touch x'])
    const pid = pids()
    // Takes back the grant for touch x, but leaves the folders.
    await session.setPermissionMode('auto')
    await turn('RUN')
    await session.setExtraDirs([])
    await turn('READ')
    // The second touch x comes after the change of mode, and cat after the loss of the folder.
    // splice also empties the list for the last step.
    expect(asked.splice(0)).toEqual(['touch x', 'touch x', calls.READ.command])
    expect([pids(), session.hasBackgroundTask()]).toEqual([pid, true])

    // No process forgets a folder that it was started with.
    await session.setWritableDirs([])
    // The adapter's mayDoTooMuch is true now, as the folder from the start is no longer allowed.
    await turn('WORK')
    // The user is asked again, and the command in the background is gone, as it ended with the old
    // process.
    expect([asked, session.hasBackgroundTask()]).toEqual([[calls.WORK.command], false])
    // The loss is told as an error that doesn't end a turn, so that the user learns why the work
    // has stopped.
    expect(dataOf(events, 'error')).toMatchObject([{ reason: 'background_work_ended', isTerminal: false }])
  })

  it('copies a conversation up to a message, also when its folder has moved', async () => {
    const { turn, home, workingDir, session, server } = await converse([])
    const first = await turn('FIRST')
    await turn('SECOND')
    // The copy is made by the SDK within the process of the test and not by Claude Code, so the
    // test's own environment has to lead to the home folder.
    vi.stubEnv('CLAUDE_CONFIG_DIR', path.join(home, '.claude'))
    onTestFinished(() => void vi.unstubAllEnvs())
    // Closed before its folder is renamed, so that no process still works there.
    await session.close({ reason: 'test' })
    const moved = path.join(home, 'moved')
    fs.renameSync(workingDir, moved)
    const { adapter } = startTestClaude(home, server)
    // The last record of the first turn that has an id marks where the copy ends, so SECOND must
    // be missing from it.
    const copy = await adapter.forkConversation?.({
      sdkSessionId: session.requestSessionId ?? '',
      lastMessageId: String(first.findLast(({ agentMeta }) => agentMeta?.uuid)?.agentMeta?.uuid),
      workingDir: moved,
      model: session.model,
      providerId: null,
    })
    const resumed = await adapter.startSession({
      ...claudeTestStart(moved),
      resumeSessionId: copy?.sdkSessionId ?? '',
    })
    // The history is seen only in what the model is sent, so the copy has to be continued with one
    // more message.
    await new ReadConversation(resumed).turn('and now')
    const history = JSON.stringify(server.requests.at(-1)?.body.messages)
    // FIRST shows that the copy was found from the moved folder, and the missing SECOND that it
    // was cut at the right place.
    expect([history.includes('FIRST'), history.includes('SECOND')]).toEqual([true, false])
  })

  it('goes on in another process when the user wants it to compact at another time', async () => {
    // Read through the function below, so changing it is like changing the setting while the
    // session is open.
    let percent = 80
    const { turn, pids } = await converse([], { autoCompactPct: () => percent })
    const processAfterTurn = async () => {
      await turn('hello')
      return pids()
    }
    const first = await processAfterTurn()
    // The same process goes on while the value stays 80. Without this check, a new process for
    // each turn would pass as well.
    expect(await processAfterTurn()).toEqual(first)
    percent = 60
    expect(await processAfterTurn()).not.toEqual(first)
  })

  it('is given pictures and files', async () => {
    const { session, ended, workingDir, server } = await converse([])
    // One picture that can be read, one file that is only named like a picture, and one file with
    // a space in its name.
    const [picture, broken, notes] = ['dot.png', 'broken.png', 'my notes.txt'].map((name) =>
      path.join(workingDir, name),
    )
    const dot = 'iVBORw0KGgoAAAANSUhEUgAAAAEAAAABCAYAAAAfFcSJAAAADUlEQVR42mNk+M9QDwADhgGAWjR9awAAAABJRU5ErkJggg=='
    fs.writeFileSync(picture ?? '', Buffer.from(dot, 'base64'))
    fs.writeFileSync(broken ?? '', 'no picture')
    fs.writeFileSync(notes ?? '', 'remember the milk')
    await session.send({
      type: 'user',
      content: [
        { type: 'text', text: 'Look at' },
        { type: 'image', path: picture ?? '' },
        { type: 'image', path: broken ?? '' },
        { type: 'file', path: notes ?? '' },
      ],
    })
    await ended(0)
    const [request] = server.requests
    // A single request means that the files went along with the message, and the model didn't have
    // to ask for them with a tool.
    expect(server.requests).toHaveLength(1)
    // Only the real picture is sent as one. The broken one becomes a path in the text, as the next
    // check shows.
    expect(request?.imageCount).toBe(1)
    // The path of the notes stands in quotes because of its space, which would otherwise end the
    // reference.
    expect(request?.userText).toContain(`Look at @${broken} @"${notes}"`)
    expect(JSON.stringify(request?.body.messages)).toContain('remember the milk')
  })

  it('takes a message in the middle of a turn, which ends when both are answered', async () => {
    const { session, events, ended, server } = await converse([
      { user: 'LONG', times: 1, answer: { text: ['a', 'b', 'c'], delayMs: 100 } },
      { user: 'LATER', times: 1, answer: { text: 'later' } },
    ])
    await session.send({ type: 'user', content: 'LONG' })
    // Waits until the first answer has begun, so that the second message surely comes in the
    // middle of the turn.
    await until('some text', async () => dataOf(events, 'text').length)
    await session.send({ type: 'user', content: 'LATER' })
    // ended stops at the first terminal record. Finding both answers before it shows that the
    // first one didn't end the turn.
    expect(readText(await ended(0))).toEqual(['abc', 'later'])
    expect(session.isTurnRunning()).toBe(false)
    expect(server.requests).toHaveLength(2)
  })

  it('uses the own login of Claude Code when no provider is chosen', async () => {
    const home = freshHome()
    logIn(home)
    const { turn, server } = await converse([], {
      home,
      providerId: null,
      // In place of Anthropic's own address.
      settings: (url) => ({ env: { ANTHROPIC_BASE_URL: url } }),
    })
    await turn('hello')
    // The token from logIn has to arrive unchanged, which shows that no key of a provider was put
    // in its place.
    expect(server.requests[0]?.headers.authorization).toBe('Bearer login-token')
  })

  it("goes to Anthropic through the desktop's proxy, and to the model proxy directly", async () => {
    const home = freshHome()
    logIn(home)
    const certificate = path.join(home, 'certificate.pem')
    fs.writeFileSync(certificate, testCertificate)
    const paths: (string | undefined)[] = []
    // Answers with an error whose message is "reached". The turn then ends with these words, which
    // proves that the request came all the way.
    const anthropic = await startTarget((request, response) => {
      paths.push(request.url)
      response.writeHead(400, { 'content-type': 'application/json' })
      response.end(JSON.stringify({ type: 'error', error: { type: 'invalid_request_error', message: 'reached' } }))
    }, true)
    const proxy = await startHttpProxy(anthropic)
    const resolveProxy = async () => `http://127.0.0.1:${proxy.port}`
    const log = { debug() {}, info() {}, warn() {}, error() {}, fatal() {} }
    const bridge = createNetworkBridge({ network: { resolveProxy }, log, environment: async () => ({}) })
    onTestFinished(bridge.dispose)
    // The certificate makes Claude Code accept the test server, and the bridge gives it the way to
    // the proxy.
    const network = { env: { NODE_EXTRA_CA_CERTS: certificate }, networkEnvironment: bridge.environment }
    // The address is a name under .test, which is reserved and leads nowhere, so the target can be
    // reached only through the proxy.
    const own = await converse([], {
      home,
      providerId: null,
      settings: () => ({ env: { ANTHROPIC_BASE_URL: 'https://service.test' } }),
      ...network,
    })
    expect((await own.turn('hello')).at(-1)).toMatchObject({ data: { message: expect.stringContaining('reached') } })
    // The proxy saw the name and port of the target, and the target the path of the request, so
    // both ends of the way are checked.
    expect(proxy.seen).toContain('service.test:443')
    expect(paths).toContainEqual(expect.stringContaining('/v1/messages'))
    // Its commands need the proxy all the same.
    const asked = { user: 'hello', times: 1, answer: tool('Bash', { command: 'echo "[$HTTPS_PROXY]"' }) }
    // This session talks to the scripted model. That server isn't behind the test proxy, so its
    // answer shows the direct way.
    const other = await converse([asked], { ...network, permissionMode: 'bypassPermissions' })
    expect(readText(await other.turn('hello'))).toEqual(['ok'])
    // The command prints the variable in brackets, so an empty value would show as [] and fail.
    expect(other.server.requests.at(-1)?.toolResults).toEqual([expect.stringContaining('[http://marnu:')])
  })

  it('lets no settings file send a session elsewhere', async () => {
    const elsewhere = await modelServer()
    running.push(elsewhere)
    // Three ways to turn the requests away: another address, another token and another service.
    // The proxies below are a fourth.
    const otherWays = { ANTHROPIC_BASE_URL: elsewhere.url, ANTHROPIC_AUTH_TOKEN: 'x', CLAUDE_CODE_USE_BEDROCK: '1' }
    const proxies = { HTTP_PROXY: elsewhere.url, http_proxy: elsewhere.url, NO_PROXY: 'none', no_proxy: 'none' }
    // The same settings go into the user's file and into that of the project, so that neither may
    // win.
    const redirect = { env: { ...otherWays, ...proxies } }
    const home = freshHome()
    fs.mkdirSync(path.join(home, 'work/.claude'), { recursive: true })
    fs.writeFileSync(path.join(home, 'work/.claude/settings.json'), JSON.stringify(redirect))
    const { turn, server } = await converse([], {
      home,
      settings: () => redirect,
      // The folder is trusted, so the settings of the project aren't ignored for want of trust and
      // the test covers them too.
      answer: () => ({ kind: 'folder_trust', behavior: 'allow' }),
    })
    expect(readText(await turn('hello'))).toEqual(['ok'])
    expect([server.requests.length, elsewhere.requests.length]).toEqual([1, 0])

    // Now only the file of the project redirects. With the own login, the session must not start
    // at all, and the error names the file and the variable. The user's own file may set an
    // address, as an earlier test does.
    fs.rmSync(path.join(home, '.claude/settings.json'))
    logIn(home)
    await expect(converse([], { home, providerId: null })).rejects.toThrow(
      'work/.claude/settings.json sets ANTHROPIC_BASE_URL',
    )
  })

  it('gives back its route to the models when it can’t have its tools', async () => {
    const home = freshHome()
    fs.mkdirSync(path.join(home, 'work'))
    const release = vi.fn()
    // A route that leads nowhere. Only its release matters, as the start fails before a message is
    // sent.
    const route = { env: {}, model: 'm', usesOwnLogin: false, changeRoute: () => true, release }
    const server = await modelServer()
    running.push(server)
    const { adapter } = startTestClaude(home, server, {
      modelRoute: { prepareClaudeCode: async () => route },
      connectTools: async () => {
        throw new Error('no port')
      },
    })
    // The error of connectTools has to reach the caller as it is, and not be replaced by one from
    // giving back.
    await expect(adapter.startSession(claudeTestStart(path.join(home, 'work')))).rejects.toThrow('no port')
    // Exactly once: the catch in connect gives the route back, and no connection exists that could
    // do it again.
    expect(release).toHaveBeenCalledOnce()
  })

  it('goes back to an earlier message, with the files as they were', async () => {
    const { session, turn, events, server, workingDir } = await converse(
      [
        { user: 'KEEP', times: 1, answer: { text: 'kept' } },
        {
          user: 'CHANGE',
          times: 1,
          // A function, because workingDir is known only after converse has returned.
          answer: () => tool('Write', { file_path: path.join(workingDir, 'new.txt'), content: 'x' }),
        },
      ],
      { permissionMode: 'bypassPermissions' },
    )
    await turn('KEEP')
    // The final text of KEEP, whose id marks the point up to which the conversation is to remain.
    const kept = events.find((event) => event.type === 'text' && event.data.isFinal)?.agentMeta?.uuid
    let entry = ''
    const from = events.length
    // The id of the message is told while it is being sent, and the files are restored to their
    // state before that message.
    await session.send({ type: 'user', content: 'CHANGE' }, { onTranscriptUserEntry: (id) => (entry = id) })
    // Checking for new records as well keeps the wait from ending before the turn has left a
    // trace.
    await until('the file', async () => !session.isTurnRunning() && events.length > from)
    const file = path.join(workingDir, 'new.txt')
    // The preview only tells what would change, so the file still has to be there for the next
    // call.
    expect(await session.previewRewindFiles(entry)).toMatchObject({ canRewind: true, filesChanged: [file] })
    // The first id is for the files and the second for the conversation: CHANGE goes and the
    // answer to KEEP remains.
    await session.commitRewindFiles(entry, String(kept))
    expect(fs.existsSync(file)).toBe(false)
    await turn('and now')
    const history = JSON.stringify(server.requests.at(-1)?.body.messages)
    expect([history.includes('KEEP'), history.includes('CHANGE')]).toEqual([true, false])
  })

  it('only reads in a review, and only what belongs to it', async () => {
    const home = freshHome()
    fs.mkdirSync(path.join(home, 'work'))
    fs.writeFileSync(path.join(home, 'work/inside.txt'), 'inner words')
    fs.writeFileSync(path.join(home, 'secret.txt'), 'secret words')
    // Lies in the folder but leads out of it, so checking the path alone would let the secret be
    // read.
    fs.symlinkSync('../secret.txt', path.join(home, 'work/link.txt'))
    const calls = [
      ['Read', { file_path: path.join(home, 'work/inside.txt') }],
      ['Read', { file_path: path.join(home, 'work/link.txt') }],
      ['Bash', { command: 'touch made.txt' }],
    ] as const
    // The mode that otherwise allows everything is set on purpose, to show that the review counts
    // for more.
    const { turn } = await converse(
      [{ user: 'REVIEW', times: 1, answer: { toolCalls: calls.map(([name, input]) => ({ name, input })) } }],
      { home, reviewMode: true, permissionMode: 'bypassPermissions' },
    )
    // The calls are made in one answer and may end in another order. Sorted by their ids, the
    // results stand as the calls do.
    const results = dataOf(await turn('REVIEW'), 'tool_result_full').sort((a, b) =>
      a.toolUseId.localeCompare(b.toolUseId),
    )
    expect(results.map(({ isError }) => isError)).toEqual([false, true, true])
    expect(results[0]?.fullText).toContain('inner words')
    // The error alone wouldn't show that the command hadn't run before it was refused.
    expect(fs.existsSync(path.join(home, 'work/made.txt'))).toBe(false)
  })

  it('stops when asked to, at any moment, and stays usable', async () => {
    // 100 pieces with 50 ms each take about five seconds, so that an abort meets the answer while
    // it is being given.
    const slow = { text: Array.from({ length: 100 }, (_, index) => `${index} `), delayMs: 50 }
    // The question is left open for good, so the turn with the tool can end only by the abort.
    const { session, events, ended, turn } = await converse(
      [
        { user: 'SLOW', answer: slow },
        { user: 'WAIT', times: 1, answer: tool('Bash', { command: 'touch x' }) },
      ],
      { answer: () => new Promise(() => undefined) },
    )
    const cancelled = { type: 'done', data: { status: 'cancelled' } }

    // Not awaited, so that the abort comes while the message is still on its way. The expectation
    // is attached at once, before the promise can fail.
    const refused = expect(session.send({ type: 'user', content: 'SLOW' })).rejects.toThrow('aborted')
    await session.abort()
    await refused
    expect(await ended(0)).toMatchObject([{ type: 'status' }, cancelled])

    let from = events.length
    await session.send({ type: 'user', content: 'SLOW' })
    await session.abort()
    // Here the message has been sent, but the test hasn't waited for any of the answer.
    expect((await ended(from)).at(-1)).toMatchObject(cancelled)

    from = events.length
    await session.send({ type: 'user', content: 'SLOW' })
    // Here the answer is under way, with more than two pieces shown.
    await until('some text', async () => dataOf(events.slice(from), 'text').length > 2)
    await session.abort()
    expect((await ended(from)).at(-1)).toMatchObject(cancelled)

    from = events.length
    await session.send({ type: 'user', content: 'WAIT' })
    // Here the tool has been called and waits for the user's permission.
    await until('the tool', async () => dataOf(events.slice(from), 'tool_use').length)
    await session.abort()
    const waited = await ended(from)
    expect(waited.at(-1)).toMatchObject(cancelled)
    // The open call gets its result although it was stopped, so that it doesn't look as if it
    // still ran.
    expect(dataOf(waited, 'tool_result')).toHaveLength(1)

    expect(readText(await turn('and now'))).toEqual(['ok'])
    // Four stopped turns and the last one make five. A further one would mean that a turn had
    // ended twice.
    expect(events.filter(isTerminalTurnEvent)).toHaveLength(5)
  })

  it('reports a killed process and goes on with the conversation in a new one', async () => {
    // Two seconds between the pieces leave time to kill the process before the answer is complete.
    const { session, events, ended, turn, pids, server } = await converse([
      { user: 'REMEMBER', times: 1, answer: { text: 'I will' } },
      { user: 'SLOW', times: 1, answer: { text: ['a', 'b', 'c'], delayMs: 2000 } },
      { user: 'LATER', times: 1, answer: { text: ['a', 'b', 'c'], delayMs: 2000 } },
    ])
    await turn('REMEMBER')
    const from = events.length
    await session.send({ type: 'user', content: 'SLOW' })
    // SIGKILL can't be caught, so the process has no chance to report its own end. The session has
    // to notice it.
    process.kill(pids()[0] ?? 0, 'SIGKILL')
    expect((await ended(from)).at(-1)).toMatchObject({
      type: 'error',
      data: { reason: 'process_exit', message: expect.stringContaining('SIGKILL') },
    })
    expect(readText(await turn('and now'))).toEqual(['ok'])
    // The new process has to take up the old conversation, which shows in the history that it
    // sends.
    expect(JSON.stringify(server.requests.at(-1)?.body.messages)).toContain('REMEMBER')

    // A mode that a dying process can't be told holds for the next one: a failure here would leave the user another mode
    // than the agent.
    process.kill(pids()[0] ?? 0, 'SIGKILL')
    await session.setPermissionMode('acceptEdits')
    expect(readText(await turn('once more'))).toEqual(['ok'])

    const last = events.length
    await session.send({ type: 'user', content: 'LATER' })
    process.kill(pids()[0] ?? 0, 'SIGKILL')
    await session.abort()
    // The user's abort decides how the turn ends, and the end of the process remains only as the
    // reason.
    expect((await ended(last)).at(-1)).toMatchObject({ data: { status: 'cancelled', reason: 'process_exit' } })
  })

  it('begins anew for a conversation that is gone only when the engine agrees', async () => {
    // The home folder is fresh, so there is no transcript with this id.
    const gone = '58a7b9d0-595f-463f-86f1-33c349efcb81'
    const cleared: string[] = []
    const agreed = await converse([], {
      resumeSessionId: gone,
      // push returns the new length, so the engine agrees to the first call and would refuse a
      // second.
      onInvalidResumeSession: async (id) => cleared.push(id) === 1,
    })
    expect(readText(await agreed.turn('hello'))).toEqual(['ok'])
    expect(cleared).toEqual([gone])
    expect(dataOf(agreed.events, 'error')).toMatchObject([{ reason: 'conversation_restarted', isTerminal: false }])
    // A new id shows that it is a new conversation, and not the old one reported as found.
    expect(agreed.session.requestSessionId).not.toBe(gone)

    const refused = await converse([], { resumeSessionId: gone, onInvalidResumeSession: async () => false })
    // Whether send itself fails doesn't matter here. What counts is the record that ends the turn.
    await refused.session.send({ type: 'user', content: 'hello' }).catch(() => undefined)
    expect((await refused.ended(0)).at(-1)).toMatchObject({
      type: 'error',
      data: { reason: 'resume_session_not_found' },
    })
  })
})
