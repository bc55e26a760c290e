import fs from 'node:fs'
import http from 'node:http'
import type { AddressInfo } from 'node:net'
import path from 'node:path'
import type { InteractionRequest, PermissionRequest } from '@marnu/maker-shared/interactions'
import { type ObservedTask, parentToolUseIdOf } from '@marnu/maker-shared/subagents'
import { describe, expect, it } from 'vitest'
import { until } from '../../../../e2e/support/app'
import type { ScriptedRequest } from '../../../../e2e/support/modelRequests'
import type { Answer } from '../../../../e2e/support/modelServer'
import { dataOf } from '../testing/conversation'
import { TOOL_SERVER } from '../testing/toolServer'
import type { ReviewPermission } from '../types'
import { answering, begin } from './testing'

const call = (name: string, input: Readonly<Record<string, unknown>>): Answer => ({ toolCalls: [{ name, input }] })
const escalated = (cmd: string) => call('exec_command', { cmd, sandbox_permissions: 'require_escalated' })

/** What only the subagent knows, and not what its agent was asked. */
const isTold =
  (text: string, asked: string) =>
  ({ body }: ScriptedRequest) => {
    const input = JSON.stringify(body.input)
    return input.includes(text) && !input.includes(asked)
  }

describe('What Codex may do', { timeout: 60_000 }, () => {
  it('a subagent stops when the user allows less, and asks like its agent from then on', async () => {
    const { converse, workingDir } = await begin(
      [
        { when: isTold('make it', 'AGAIN'), times: 1, answer: escalated('touch made') },
        { when: isTold('look around', 'SPAWN'), times: 1, answer: call('exec_command', { cmd: 'sleep 600' }) },
        {
          user: 'SPAWN',
          answer: call('collaboration:spawn_agent', { task_name: 'look', fork_turns: 'none', message: 'look around' }),
        },
        { user: 'AGAIN', answer: call('collaboration:followup_task', { target: '/root/look', message: 'make it' }) },
      ],
      { hasToolGroups: true },
    )
    const conversation = await converse({ model: 'gpt-6-sol', permissionMode: 'bypassPermissions' })
    const { session, events } = conversation
    const asked = answering(conversation)
    const updates = () => dataOf(events, 'agent_task_update') as ObservedTask[]
    await conversation.turn('SPAWN')
    await until('the command of the subagent', async () => updates().at(-1)?.lastToolName)
    await session.setPermissionMode?.('ask')
    expect(updates().at(-1)).toMatchObject({ status: 'stopped' })
    expect(session.hasBackgroundTask?.()).toBe(false)
    await conversation.turn('AGAIN')
    await until('the question', async () => asked.length > 0)
    expect(asked).toMatchObject([{ toolName: 'command_execution', input: { command: 'touch made' } }])
    await until('the end of the subagent', async () => updates().at(-1)?.status === 'completed')
    expect(new Set(updates().map(({ taskId }) => taskId)).size).toBe(1)
    expect(fs.existsSync(path.join(workingDir, 'made'))).toBe(false)
  })

  it('a subagent from before the last start asks as well, and its work stands below a call', async () => {
    const { converse } = await begin(
      [
        { when: isTold('make it', 'AGAIN'), times: 1, answer: escalated('touch made') },
        {
          user: 'SPAWN',
          answer: call('collaboration:spawn_agent', { task_name: 'look', fork_turns: 'none', message: 'look around' }),
        },
        { user: 'AGAIN', answer: call('collaboration:followup_task', { target: '/root/look', message: 'make it' }) },
      ],
      { hasToolGroups: true },
    )
    const first = await converse({ model: 'gpt-6-sol' })
    await first.turn('SPAWN')
    await until('the subagent', async () => dataOf(first.events, 'agent_task_update').length === 2)
    await first.session.close({ reason: 'test' })
    const resumeSessionId = first.session.requestSessionId ?? ''
    const conversation = await converse({ model: 'gpt-6-sol', resumeSessionId, sessionInstanceId: 'instance-2' })
    const asked = answering(conversation, { kind: 'permission', behavior: 'allow' })
    await conversation.turn('AGAIN')
    await until('the end of the subagent', async () =>
      dataOf(conversation.events, 'agent_task_update').some(({ status }) => status === 'completed'),
    )
    expect(asked).toMatchObject([{ input: { command: 'touch made' } }])
    const calls = conversation.events.flatMap((event) => (event.type === 'tool_use' ? event : []))
    const [spawned, command] = calls
    expect(spawned?.data).toMatchObject({ toolName: 'collab:spawnAgent', input: { description: 'look' } })
    expect(parentToolUseIdOf(command?.agentMeta ?? {})).toBe(spawned?.data.toolUseId)
  })

  // What the rules for all agents say.
  const review: ReviewPermission = async ({ input }, { isFree }) => {
    const text = JSON.stringify(input)
    const about = /\.env\b/.test(text) ? 'secrets' : /\.husky|\.envrc/.test(text) ? 'runs-later' : undefined
    return isFree && about
      ? { verdict: 'ask', ground: 'always-asked', about }
      : { verdict: 'allow', ground: 'harmless' }
  }
  const patch = "apply_patch <<'EOF'\n*** Begin Patch\n*** Add File: .envrc\n+hello\n*** End Patch\nEOF"

  it.each([
    { permissionMode: 'ask', asksAbout: ['cat .env'] },
    { permissionMode: 'acceptEdits', asksAbout: ['cat .env'] },
    { permissionMode: 'auto', asksAbout: ['cat .env', 'mkdir .husky', '.envrc'] },
    { permissionMode: 'bypassPermissions', asksAbout: [] },
  ])('asks under $permissionMode about keys, and about $asksAbout', async ({ permissionMode, asksAbout }) => {
    const { converse, workingDir, lastRequest } = await begin(
      [
        { toolResult: /^/, answer: { text: 'seen' } },
        { user: 'READ', answer: call('exec_command', { cmd: 'cat .env' }) },
        { user: 'HOOK', answer: call('exec_command', { cmd: 'mkdir .husky' }) },
        { user: 'PATCH', answer: call('exec_command', { cmd: patch }) },
      ],
      { review },
    )
    fs.writeFileSync(path.join(workingDir, '.env'), 'KEY=1234')
    const conversation = await converse({ permissionMode })
    const asked = answering(conversation)
    const turns = [await conversation.turn('READ')]
    expect(lastRequest().includes('1234')).toBe(permissionMode === 'bypassPermissions')
    if (permissionMode !== 'ask') for (const text of ['HOOK', 'PATCH']) turns.push(await conversation.turn(text))
    expect(asked.map((request) => JSON.stringify(request))).toEqual(
      asksAbout.map((about) => expect.stringContaining(about)),
    )
    // What was refused stands in the conversation as well.
    await until('the result', async () => dataOf(conversation.events, 'tool_result_full').length)
    expect(dataOf(turns.flat(), 'tool_use')[0]).toMatchObject({ toolName: 'command_execution' })
    const made = ['.husky', '.envrc'].filter((name) => fs.existsSync(path.join(workingDir, name)))
    expect(made).toEqual(['acceptEdits', 'bypassPermissions'].includes(permissionMode) ? ['.husky', '.envrc'] : [])
  })

  it('asks first, and once, where a program could read keys without naming them', async () => {
    const read = { cmd: 'node read.cjs' }
    const { converse, workingDir, lastRequest } = await begin(
      [
        { toolResult: /^/, answer: { text: 'seen' } },
        { user: 'READ', answer: call('exec_command', read) },
        { user: 'AGAIN', answer: call('exec_command', { ...read, sandbox_permissions: 'require_escalated' }) },
        // The words of a patch make no patch of a command.
        { user: 'HIDE', answer: call('exec_command', { cmd: `${read.cmd} #\n: ${patch.slice(12)}` }) },
      ],
      {
        review: async ({ input }, { reachesKeys }) =>
          reachesKeys && JSON.stringify(input).includes('node')
            ? { verdict: 'ask', ground: 'always-asked', about: 'secrets-in-reach' }
            : { verdict: 'allow', ground: 'harmless' },
      },
    )
    fs.writeFileSync(path.join(workingDir, '.env'), 'KEY=1234')
    fs.writeFileSync(path.join(workingDir, 'read.cjs'), `console.log(require('fs').readFileSync('.e' + 'nv', 'utf8'))`)
    const conversation = await converse({ permissionMode: 'ask' })
    const refused = answering(conversation)
    for (const text of ['READ', 'HIDE']) await conversation.turn(text)
    expect(lastRequest()).not.toContain('1234')
    expect(refused).toHaveLength(2)
    const allowed = answering(conversation, { kind: 'permission', behavior: 'allow' })
    await conversation.turn('READ')
    expect(lastRequest()).toContain('KEY=1234')
    await conversation.turn('AGAIN')
    expect(allowed).toHaveLength(1)
  })

  it.each([
    { what: 'nobody answers', questionLimitSeconds: 5, asks: 1 },
    { what: 'the rules fail', review: () => Promise.reject(new Error('lost')), asks: 0 },
    { what: 'the rules hang', questionLimitSeconds: 3, review: () => new Promise<never>(() => {}), asks: 0 },
  ])('keeps off keys when $what', async ({ asks, ...options }) => {
    const { converse, workingDir, lastRequest } = await begin(
      [
        { toolResult: /^/, answer: { text: 'seen' } },
        { user: 'READ', answer: call('exec_command', { cmd: 'cat .env' }) },
      ],
      { review, ...options },
    )
    fs.writeFileSync(path.join(workingDir, '.env'), 'KEY=1234')
    const conversation = await converse()
    conversation.session.setInteractionResolver(() => new Promise(() => {}))
    await conversation.turn('READ')
    expect(lastRequest()).toContain('call_output')
    expect(lastRequest()).not.toContain('1234')
    expect(dataOf(conversation.events, 'interaction_dismissed')).toHaveLength(asks)
  })

  it.each(['ask', 'acceptEdits', 'auto'])('in %s only commands that the user has allowed reach keys', async (mode) => {
    const read = `require('fs').readFileSync('../.a' + 'ws/credentials', 'utf8')`
    const cat = { cmd: 'cat credentials', workdir: '../.aws' }
    const { converse, home, workingDir, lastRequest } = await begin(
      [
        { toolResult: /No such file/, answer: { text: 'nothing' } },
        { toolResult: /^/, answer: { text: 'seen' } },
        { user: 'PROGRAM', answer: call('exec_command', { cmd: 'cat ../.gitconfig; node read.cjs' }) },
        { user: 'ASK', answer: call('exec_command', cat) },
        { user: 'AGAIN', answer: call('exec_command', { ...cat, sandbox_permissions: 'require_escalated' }) },
      ],
      {
        review: async (_request, { cwd, isFree }) =>
          isFree && cwd?.endsWith('.aws')
            ? { verdict: 'ask', ground: 'always-asked', about: 'secrets' }
            : { verdict: 'allow', ground: 'harmless' },
      },
    )
    fs.mkdirSync(path.join(home, '.aws'))
    fs.writeFileSync(path.join(home, '.aws/credentials'), 'KEY=1234')
    fs.writeFileSync(path.join(home, '.gitconfig'), '# settings')
    fs.writeFileSync(path.join(workingDir, 'read.cjs'), `console.log(${read})`)
    const conversation = await converse({ permissionMode: mode })
    const asked = answering(conversation, { kind: 'permission', behavior: 'allow' })
    await conversation.turn('PROGRAM')
    expect(lastRequest()).toMatch(/# settings.*no such file/)
    await conversation.turn('ASK')
    expect(lastRequest()).toContain('The user has allowed this command')
    expect(lastRequest()).not.toContain('1234')
    await conversation.turn('AGAIN')
    expect(lastRequest()).toContain('KEY=1234')
    expect(asked).toMatchObject([{ input: { command: cat.cmd, cwd: path.join(home, '.aws') } }])
  })

  it('what the user allows finds the file and the network, and nobody is asked twice', async () => {
    const server = http.createServer((_request, response) => response.end('from outside'))
    await new Promise<void>((resolve) => server.listen(0, '127.0.0.1', resolve))
    const { port } = server.address() as AddressInfo
    const cmd = `cat .env; node -e "fetch('http://127.0.0.1:${port}').then(r => r.text()).then(console.log)"`
    const { converse, workingDir, lastRequest } = await begin(
      [
        { toolResult: /^/, answer: { text: 'seen' } },
        { user: 'READ', answer: escalated(cmd) },
      ],
      { review },
    )
    fs.writeFileSync(path.join(workingDir, '.env'), 'KEY=1234')
    const conversation = await converse({ permissionMode: 'auto' })
    const asked = answering(conversation, { kind: 'permission', behavior: 'allow' })
    await conversation.turn('READ')
    server.close()
    expect(lastRequest()).toMatch(/KEY=1234.*from outside/)
    expect(asked).toHaveLength(1)
  })

  it('a review reads nothing but the work, without its keys', async () => {
    const { converse, workingDir, home, lastRequest } = await begin([
      { toolResult: /^/, answer: { text: 'seen' } },
      {
        user: 'READ',
        answer: call('exec_command', { cmd: 'cat notes .env sub/secrets/a linked ../other .git/config' }),
      },
    ])
    for (const folder of ['sub/secrets', '.git']) fs.mkdirSync(path.join(workingDir, folder), { recursive: true })
    fs.writeFileSync(path.join(workingDir, 'notes'), 'the notes')
    for (const name of ['.env', 'sub/secrets/a', '.git/config', '../other']) {
      fs.writeFileSync(path.join(workingDir, name), 'KEY=1234')
    }
    fs.symlinkSync('.env', path.join(workingDir, 'linked'))
    await (await converse({ reviewMode: true, workingDir, permissionMode: 'ask' })).turn('READ')
    expect(fs.existsSync(path.join(home, 'other'))).toBe(true)
    expect(lastRequest()).toContain('the notes')
    expect(lastRequest()).not.toContain('1234')
  })

  it('a folder that joins an open conversation keeps its hooks, also while a command holds the old thread', async () => {
    const { converse, home } = await begin([
      { toolResult: /^/, answer: { text: 'seen' } },
      { user: 'SERVE', answer: call('exec_command', { cmd: 'sleep 600', yield_time_ms: 250 }) },
      {
        user: 'WRITE',
        answer: call('exec_command', { cmd: 'for at in one two; do touch ../$at/made; done; touch ../*/.husky/hook' }),
      },
    ])
    const folders = ['one', 'two'].map((name) => path.join(home, name))
    for (const folder of folders) fs.mkdirSync(path.join(folder, '.husky'), { recursive: true })
    const conversation = await converse({ permissionMode: 'auto' })
    const { session } = conversation
    const written = () =>
      folders.map((folder) => ['made', '.husky/hook'].filter((name) => fs.existsSync(path.join(folder, name))))
    await conversation.turn('hello')
    await session.setWritableDirs?.(folders.slice(0, 1))
    await conversation.turn('WRITE')
    expect(written()).toEqual([['made'], []])
    await conversation.turn('SERVE')
    await session.setWritableDirs?.(folders)
    await conversation.turn('WRITE')
    expect(written()).toEqual([['made'], []])
    expect(session.hasBackgroundTask?.()).toBe(true)
  })

  it('asks for a tool of a server with what it is given, and once when the user allows it for the session', async () => {
    const { converse, home } = await begin(
      [
        { toolResult: /^/, answer: { text: 'seen' } },
        { user: 'USE', answer: call('mcp__mine:write_it', { text: 'hello' }) },
      ],
      { hasToolGroups: true },
    )
    const script = path.join(home, 'server.cjs')
    fs.writeFileSync(script, TOOL_SERVER)
    fs.mkdirSync(path.join(home, '.codex'))
    const settings = `[mcp_servers.mine]\ncommand = "${process.execPath}"\nargs = ["${script}"]\n`
    fs.writeFileSync(path.join(home, '.codex/config.toml'), settings)
    const conversation = await converse()
    const asked: InteractionRequest[] = []
    conversation.session.setInteractionResolver(async (request) => {
      asked.push(request)
      const { suggestions: permissionUpdates = [] } = request as PermissionRequest
      return { kind: 'permission', behavior: 'allow', permissionUpdates }
    })
    for (const text of ['USE', 'USE again']) {
      expect(dataOf(await conversation.turn(text), 'tool_result_full')).toMatchObject([{ fullText: 'hello' }])
    }
    expect(asked).toMatchObject([{ toolName: 'mcp:mine:write_it', input: { text: 'hello' } }])
  })

  it('says so when the conversation could not be summed up', async () => {
    const { converse, server } = await begin([])
    const conversation = await converse()
    await conversation.turn('hello')
    server.script({ answer: { status: 401, error: 'the key is wrong' } })
    await expect(conversation.session.compactSession?.()).rejects.toThrow('the key is wrong')
  })
})
