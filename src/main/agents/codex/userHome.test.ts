/*
 * Checks how the user's own Codex folder, .codex in their home, acts on conversations that run
 * from the app's folder, data/codex-home. Each test writes settings, logins or programs into a
 * home of its own, runs turns against a scripted model server, and then looks at the requests and
 * at the files left on disk. Programs betray themselves by files: a hook or server that ran has
 * touched one, and one that had to stay quiet has left none. Such marks are removed between runs,
 * as a later check would otherwise count them.
 */
import { execFileSync } from 'node:child_process'
import { createHash } from 'node:crypto'
import fs from 'node:fs'
import path from 'node:path'
import { describe, expect, it } from 'vitest'
import { until } from '../../../../e2e/support/app'
import type { Answer } from '../../../../e2e/support/modelServer'
import { dataOf, readText } from '../testing/conversation'
import { answering, begin } from './testing'

const run = (cmd: string): Answer => ({ toolCalls: [{ name: 'exec_command', input: { cmd } }] })

/**
 * Makes missing folders on the way and overwrites what is there. The mode counts only for a new
 * file: scripts can be run by their owner, and the rest is readable to the owner alone. A script
 * that is written again stays executable.
 */
function write(folder: string, files: Readonly<Record<string, string>>): void {
  for (const [name, text] of Object.entries(files)) {
    const file = path.join(folder, name)
    fs.mkdirSync(path.dirname(file), { recursive: true })
    fs.writeFileSync(file, text, { mode: name.endsWith('.sh') ? 0o700 : 0o600 })
  }
}

/**
 * Goes through all subfolders, but names plain files only. An entry that is a symbolic link isn't
 * followed, and so is left out.
 */
const filesIn = (folder: string) =>
  fs
    .readdirSync(folder, { recursive: true, withFileTypes: true })
    .filter((entry) => entry.isFile())
    .map((entry) => path.join(entry.parentPath, entry.name))

/**
 * Pairs of path and hash. Comparing two such lists shows a changed, added or removed file, but no
 * change of mode or time.
 */
const stateOf = (folder: string) =>
  filesIn(folder).map((file) => [file, createHash('sha256').update(fs.readFileSync(file)).digest('hex')])

const role = (name: string) => `name = "${name}"\ndescription = "It helps."\ndeveloper_instructions = "Help."\n`
const skill = (name: string) => `---\nname: ${name}\ndescription: Does it.\n---\nDo it as ${name} says.\n`

describe('what the user has set up for Codex in a terminal', { timeout: 60_000 }, () => {
  it('holds for the models of the app, too, and stays as it is', async () => {
    const { converse, home, workingDir, lastRequest } = await begin([
      { toolResult: /^/, answer: { text: 'seen' } },
      { user: 'RUN', answer: run('touch other') },
    ])
    // The mark of the tool server lies beside the working directory, so that the listing of that
    // directory shows only what hooks and commands have made.
    const [own, apps, started] = [
      path.join(home, '.codex'),
      path.join(home, 'data/codex-home'),
      path.join(home, 'started'),
    ]
    // The folders market and tool match the key "tool@market" in the settings below, which turns
    // the plugin on.
    const plugin = 'plugins/cache/market/tool/local'
    // The settings name another provider and an open sandbox on purpose: the turn must still reach
    // the scripted server, and a review must still only read. Both sources of hooks hold two
    // commands, of which just the first has an entry under hooks.state. The unseen ones have none
    // and must not run.
    write(own, {
      'config.toml': [
        '# mine',
        'model = "gpt-6-sol"',
        'model_provider = "elsewhere"',
        'sandbox_mode = "danger-full-access"',
        'model_instructions_file = "instructions.md"',
        'developer_instructions = "Ada counts in knots."',
        '[model_providers.elsewhere]',
        'name = "Elsewhere"',
        'base_url = "http://127.0.0.1:9/v1"',
        '[mcp_servers.mine]',
        `command = "${home}/server.sh"`,
        'env = { TOKEN = "the-secret" }',
        '[features]',
        'goals = false',
        'memories = true',
        '[plugins."tool@market"]',
        'enabled = true',
        `[hooks.state."${own}/hooks.json:session_start:0:0"]`,
        'trusted_hash = "sha256:4790bafc507864bcb6ec43a7d5cc4d9be218e5c2141abdbdfe5dd95690ef1934"',
        `[hooks.state."${own}/config.toml:session_start:0:0"]`,
        'trusted_hash = "sha256:0fd5e2133de72d4a066c5cc360e89ae2586071c8475a0d049a60767a213cf3a5"',
        '[[hooks.SessionStart]]',
        'matcher = "startup"',
        'hooks = [{ type = "command", command = "touch hooked2" }, { type = "command", command = "touch unseen2" }]',
      ].join('\n'),
      'instructions.md': 'You work for Ada.',
      'AGENTS.md': 'Speak like a pirate.',
      'memories/memory_summary.md': 'Ada docks at Delft.',
      'hooks.json': JSON.stringify({
        hooks: {
          SessionStart: ['touch hooked', 'touch unseen'].map((command) => ({ hooks: [{ type: 'command', command }] })),
        },
      }),
      'agents/looker.toml': role('looker'),
      'skills/sail/SKILL.md': skill('sail'),
      [`${plugin}/.codex-plugin/plugin.json`]: JSON.stringify({ name: 'tool', version: '1', skills: './skills/' }),
      [`${plugin}/skills/moor/SKILL.md`]: skill('moor'),
    })
    // The server writes the TOKEN it was given into the mark, which proves that env of the
    // settings reaches it. Then cat keeps it running until its input closes.
    write(home, { 'server.sh': `#!/bin/sh\necho "$TOKEN" > ${started}\ncat\n` })
    const before = stateOf(own)

    const conversation = await converse({ userPrompt: 'You are the mate.' })
    const asked = answering(conversation)
    await conversation.turn('$sail to the harbour')
    const told = lastRequest()
    // One phrase for each source: instructions.md, AGENTS.md, developer_instructions, the summary
    // of memories, and the prompt that the app adds. Losing a single source fails the test.
    const instructions = ['for Ada', 'like a pirate', 'in knots', 'at Delft', 'the mate']
    for (const text of [...instructions, 'as sail says', 'tool:moor', 'looker']) expect(told).toContain(text)
    // The turn can be over before the server has written its mark, so this waits instead of
    // looking once.
    await until('the server of tools', async () => fs.existsSync(started))
    expect(fs.readFileSync(started, 'utf8')).toBe('the-secret\n')
    // Both hooks with an entry have run, and neither unseen one has. No question came up for the
    // user either.
    expect(fs.readdirSync(workingDir)).toEqual(['hooked', 'hooked2'])
    expect(asked).toEqual([])

    // A review only reads, whatever the user allows elsewhere.
    for (const file of [started, ...filesIn(workingDir)]) fs.rmSync(file)
    // Neither the server, nor a hook, nor the model's own "touch other" may leave a file now,
    // though the same settings let the first two run a moment ago.
    await (await converse({ sessionId: 'review', reviewMode: true })).turn('RUN')
    expect([fs.existsSync(started), fs.readdirSync(workingDir)]).toEqual([false, []])

    expect(stateOf(own)).toEqual(before)
    // The token stands in the user's settings and went to the server, but no plain file in the
    // app's folder may hold it.
    expect(filesIn(apps).filter((file) => fs.readFileSync(file).includes('the-secret'))).toEqual([])

    // What the app's home had before is nobody's copy.
    write(apps, { 'agents/other.toml': role('other') })
    // What the user removes must be gone from the next conversation too, and not live on in the
    // app's folder.
    for (const name of ['AGENTS.md', 'agents', 'skills', 'plugins'])
      fs.rmSync(path.join(own, name), { recursive: true })
    const next = await converse({ sessionId: 'next' })
    await next.turn('hello')
    for (const text of ['like a pirate', 'sail', 'moor']) expect(lastRequest()).not.toContain(text)
    // The role that only the app's folder had survives, while looker.toml has gone with the user's
    // folder of roles.
    expect(fs.readdirSync(path.join(apps, 'agents'))).toEqual(['other.toml'])
  })

  it('holds for their own login as well, when their home is a link, and where a review only reads', async () => {
    const { converse, home, workingDir } = await begin([
      { toolResult: /^/, answer: { text: 'seen' } },
      { user: 'RUN', answer: run('touch made') },
    ])
    const own = path.join(home, '.codex')
    fs.mkdirSync(path.join(home, 'dotfiles'))
    // The relative target is resolved from the folder of the link, so .codex leads to dotfiles in
    // the same home. The keys under hooks.state below still use the path of the link.
    fs.symlinkSync('dotfiles', own)
    write(own, {
      'auth.json': JSON.stringify({ auth_mode: 'apikey', OPENAI_API_KEY: 'dummy-key' }),
      'config.toml': [
        '[mcp_servers."my.server"]',
        `command = "${home}/server.sh"`,
        `[hooks.state."${own}/hooks.json:session_start:0:0"]`,
        'trusted_hash = "sha256:4790bafc507864bcb6ec43a7d5cc4d9be218e5c2141abdbdfe5dd95690ef1934"',
      ].join('\n'),
      'hooks.json': JSON.stringify({
        hooks: { SessionStart: [{ hooks: [{ type: 'command', command: 'touch hooked' }] }] },
      }),
      'rules/default.rules': 'prefix_rule(pattern=["touch", "made"], decision="allow")\n',
    })
    // Each run gets a mark of its own, so a file tells which version of the server wrote it.
    const serve = (mark: string) => write(home, { 'server.sh': `#!/bin/sh\ntouch '${workingDir}/${mark}'\ncat\n` })
    for (const providerId of ['own-login', 'scripted']) {
      serve('served')
      const conversation = await converse({ sessionId: providerId, providerId })
      const asked = answering(conversation)
      await conversation.turn('RUN')
      await until('the server of tools', async () => fs.existsSync(path.join(workingDir, 'served')))
      // The hook, the command and the server have each left their file without a question. "touch
      // made" is let through by the prefix rule in default.rules.
      expect([fs.readdirSync(workingDir), asked], providerId).toEqual([['hooked', 'made', 'served'], []])
      await conversation.session.close({ reason: 'test' })
      // The review that follows has to begin with an empty directory, or these files would be
      // taken for its own.
      for (const file of filesIn(workingDir)) fs.rmSync(file)

      // From here on the server would write another name, so one that the review starts can't hide
      // behind a late "served".
      serve('served-review')
      await (await converse({ sessionId: `${providerId}-review`, providerId, reviewMode: true })).turn('RUN')
      // One that was just starting may still write.
      expect(
        fs.readdirSync(workingDir).filter((name) => name !== 'served'),
        providerId,
      ).toEqual([])
      // The late file may or may not exist, which force allows for. It must not count in the round
      // of the next provider.
      fs.rmSync(path.join(workingDir, 'served'), { force: true })
    }
  })

  it('a sign-in with a tool server counts in both homes, and a server that does not start is named', async () => {
    const { converse, home } = await begin([])
    const own = path.join(home, '.codex')
    write(own, { 'config.toml': '[mcp_servers.missing]\ncommand = "/nothing/there"\n', '.credentials.json': '{}' })
    const conversation = await converse()
    await conversation.turn('hello')
    const notices = () => dataOf(conversation.events, 'error')
    await until('the notice', async () => notices().length)
    // The list must have exactly one notice. The turn before it went through although the command
    // doesn't exist.
    expect(notices()).toMatchObject([{ reason: 'tool_server_failed', message: expect.stringContaining('"missing"') }])
    // Whoever renews it writes into the file.
    const shared = path.join(home, 'data/codex-home/.credentials.json')
    // Written through the app's path and read through the user's: a renewed sign-in has to arrive
    // in both, which a mere copy wouldn't do.
    fs.writeFileSync(shared, '{"renewed":1}')
    expect(fs.readFileSync(path.join(own, '.credentials.json'), 'utf8')).toBe('{"renewed":1}')
    fs.rmSync(path.join(own, '.credentials.json'))
    // A key without a value is not valid TOML, so the next conversation must fail with a message
    // about the settings instead of starting without them.
    write(own, { 'config.toml': 'model = ' })
    await expect(converse({ sessionId: 'next' })).rejects.toThrow(/settings of Codex in .*can't be read/)
    await until('the end of the sign-ins', async () => !fs.existsSync(shared))
  })

  it('is no program of a folder that lies around it', async () => {
    const { converse, home } = await begin([])
    write(path.join(home, '.codex'), { 'config.toml': '[mcp_servers.mine]\ncommand = "true"\n' })
    // With the home as working directory, .codex lies just where a project would keep its
    // settings. It is still the user's own, so nobody may be asked about it.
    const conversation = await converse({ workingDir: home })
    const asked = answering(conversation)
    expect(readText(await conversation.turn('hello'))).toEqual(['ok'])
    expect(asked).toEqual([])
  })

  it('a new login counts from the next turn on, and a turn that runs keeps the old one', async () => {
    // Sixty delayed pieces keep this turn running while the login changes under it.
    const { converse, home, server, pids } = await begin([
      { user: 'SLOW', answer: { text: Array.from({ length: 60 }, (_, index) => `${index} `), delayMs: 50 } },
    ])
    const logIn = (key: string) =>
      write(home, { '.codex/auth.json': JSON.stringify({ auth_mode: 'apikey', OPENAI_API_KEY: key }) })
    // The key that a process works with shows in the header of its request, so the latest request
    // tells which login was used.
    const lastKey = () => server.requests.at(-1)?.headers.authorization
    const settings = '# mine\nmodel = "gpt-6-sol"\n'
    write(home, { '.codex/config.toml': settings })
    logIn('first-key')
    const [slow, other] = [
      await converse({ providerId: 'own-login' }),
      await converse({ providerId: 'own-login', sessionId: 'other' }),
    ]
    await other.turn('the word is apple')
    // Two conversations with the same login share one process.
    expect([lastKey(), pids().length]).toEqual(['Bearer first-key', 1])
    await slow.session.send({ type: 'user', content: 'SLOW' })
    // The order matters: the slow turn has been sent before the key changes, and the other
    // conversation begins its next turn after that.
    logIn('second-key')
    expect(readText(await other.turn('which word?'))).toEqual(['ok'])
    // The new key needs a process of its own, and the old one has to stay for the slow turn. That
    // makes two.
    expect([lastKey(), pids().length]).toEqual(['Bearer second-key', 2])
    // The thread has moved to the new process with its history, as the word from the first turn is
    // sent again.
    expect(JSON.stringify(server.requests.at(-1)?.body)).toContain('apple')
    expect((await slow.ended(0)).at(-1)?.type).toBe('done')
    await slow.turn('and now')
    expect(lastKey()).toBe('Bearer second-key')
    // Once the slow conversation has moved over as well, nothing needs the old process.
    await until('the old process to end', async () => pids().length === 1)
    expect(fs.readFileSync(path.join(home, '.codex/config.toml'), 'utf8')).toBe(settings)
    // The login is looked at anew for each turn, so a conversation that is already open fails too.
    fs.rmSync(path.join(home, '.codex/auth.json'))
    await expect(slow.turn('and now')).rejects.toThrow('Codex is not logged in.')
  })

  it('starts nothing of a folder that the user does not trust, also where a conversation is copied', async () => {
    const { converse, adapter, home, workingDir } = await begin([])
    const started = path.join(home, 'started')
    // Codex writes this by itself when another program lets it work there.
    const settings = `[projects."${workingDir}"]\ntrust_level = "trusted"\n`
    write(home, {
      '.codex/config.toml': settings,
      '.codex/auth.json': JSON.stringify({ auth_mode: 'apikey', OPENAI_API_KEY: 'dummy-key' }),
      'server.sh': `#!/bin/sh\ntouch ${started}\n`,
    })
    execFileSync('git', ['init', '--quiet', workingDir])
    // The project brings a tool server of its own. The user's settings call the folder trusted,
    // but the answer given below is no, and that must win.
    write(workingDir, { '.codex/config.toml': `[mcp_servers.theirs]\ncommand = "${home}/server.sh"\n` })
    const providerId = 'own-login'
    const conversation = await converse({ providerId, permissionMode: 'acceptEdits' })
    answering(conversation, { kind: 'folder_trust', behavior: 'deny' })
    await conversation.turn('hello')
    const sdkSessionId = conversation.session.requestSessionId ?? ''
    // Copying opens the thread again by another way than a turn, which must not start the server
    // either.
    await adapter.forkConversation?.({ sdkSessionId, workingDir, model: 'scripted-model', providerId })
    // There is no event to wait for when nothing should happen, so a server that was wrongly
    // started gets half a second to leave its mark.
    await new Promise((resolve) => setTimeout(resolve, 500))
    expect(fs.existsSync(started)).toBe(false)
    // The refusal is not written into the user's settings, and the entry that trusts the folder
    // stays.
    expect(fs.readFileSync(path.join(home, '.codex/config.toml'), 'utf8')).toBe(settings)
  })

  it('a thread is archived where it lies, and comes back when it goes on', async () => {
    const { converse, adapter, home, lastRequest } = await begin([])
    const conversation = await converse()
    await conversation.turn('the word is apple')
    const sdkSessionId = conversation.session.requestSessionId ?? ''
    await conversation.session.close({ reason: 'test' })
    expect(await adapter.archiveConversation({ sdkSessionId, isArchived: true })).toBe(true)
    const archive = path.join(home, 'data/codex-home/archived_sessions')
    // The name of the archived file contains the id of the thread, and nothing else lies there.
    expect(fs.readdirSync(archive)).toEqual([expect.stringContaining(sdkSessionId)])
    // An id that no thread has gives false and no error.
    expect(await adapter.archiveConversation({ sdkSessionId: crypto.randomUUID(), isArchived: true })).toBe(false)
    await (await converse({ resumeSessionId: sdkSessionId })).turn('which word?')
    expect(lastRequest()).toContain('apple')
    // Resuming has taken the file out of the archive, and the word in the request shows that the
    // history came along.
    expect(fs.readdirSync(archive)).toEqual([])
  })
})
