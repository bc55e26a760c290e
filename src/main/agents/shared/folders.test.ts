/*
 * Opens real agents on a small repository in a fresh home folder, with a scripted model server,
 * and checks what the folder gets to run or send before the user agrees. `begin` writes and
 * commits the plain files; a test then adds settings, hooks or links and calls `say`, which opens
 * a session, answers its questions and closes it again. `asked` collects the trust questions and
 * `told` gives all that the model was sent, both over all turns of a test.
 */
import { execFileSync } from 'node:child_process'
import fs from 'node:fs'
import path from 'node:path'
import type { FolderTrustRequest, InteractionDecision } from '@marnu/maker-shared/interactions'
import { describe, expect, it } from 'vitest'
import { freshHome } from '../../../../e2e/support/app'
import { type Answer, modelServer } from '../../../../e2e/support/modelServer'
import { claudeTestStart, startTestClaude } from '../claude/testing'
import { codexTestStart, startTestCodex } from '../codex/testing'
import { piTestStart, startTestPi } from '../pi/testing'
import { closeAfterTest, ReadConversation } from '../testing/conversation'

const call = (name: string, input: Readonly<Record<string, unknown>>): Answer => ({ toolCalls: [{ name, input }] })

const AGENTS = [
  {
    name: 'Claude Code',
    open: startTestClaude,
    start: claudeTestStart,
    run: (command: string) => call('Bash', { command }),
  },
  { name: 'Codex', open: startTestCodex, start: codexTestStart, run: (cmd: string) => call('exec_command', { cmd }) },
  {
    name: 'Codex with its own login',
    open: startTestCodex,
    start: (workingDir: string) => ({ ...codexTestStart(workingDir), providerId: 'own-login' }),
    run: (cmd: string) => call('exec_command', { cmd }),
  },
  { name: 'pi', open: startTestPi, start: piTestStart, run: (command: string) => call('bash', { command }) },
]

describe.each(AGENTS)('what a folder brings along for $name', { timeout: 60_000 }, ({ open, start, run }) => {
  async function begin(files: Readonly<Record<string, string>>) {
    const home = fs.realpathSync(freshHome())
    const workingDir = path.join(home, 'unpacked')
    const write = (name: string, text: string) => {
      fs.mkdirSync(path.dirname(path.join(home, name)), { recursive: true })
      fs.writeFileSync(path.join(home, name), text, { mode: 0o755 })
    }
    // With HOME set to the test's own folder, git does not read the settings in the home of
    // whoever runs the tests.
    const git = (...args: string[]) =>
      execFileSync('git', ['-c', 'user.name=a', '-c', 'user.email=a@b.c', ...args], {
        cwd: workingDir,
        env: { HOME: home, PATH: process.env.PATH },
      })
    for (const [name, text] of Object.entries(files)) write(name, text)
    write('.codex/auth.json', '{"auth_mode":"apikey","OPENAI_API_KEY":"dummy-key"}')
    // Needs at least one file under `unpacked`, which makes the folder and gives the commit
    // something to hold. Programs are named only after this, so these steps run none of them.
    git('init', '-q')
    git('add', '.')
    git('commit', '-qm', 'begin')
    const server = await modelServer([
      { toolResult: /^/, answer: { text: 'seen' } },
      { user: 'LOOK', answer: run('git status --short; git diff; git log -p -1 | tail -1') },
    ])
    const { adapter } = open(home, server)
    closeAfterTest(async () => {
      await adapter.dispose?.()
      await server.close()
    })
    const asked: FolderTrustRequest[] = []
    /** Each as after a new start of the app. */
    async function say(text: string, behavior: 'allow' | 'deny' = 'deny') {
      const session = await adapter.startSession({ ...start(workingDir), sessionId: `${text}-${behavior}` })
      session.setInteractionResolver(async (request): Promise<InteractionDecision> => {
        // Other questions are granted, so the agent's own command runs and only the folder's
        // programs hang on `behavior`.
        if (request.kind !== 'folder_trust') return { kind: 'permission', behavior: 'allow' }
        asked.push(request)
        return { kind: 'folder_trust', behavior }
      })
      await new ReadConversation(session).turn(text)
      await session.close({ reason: 'test' })
    }
    return {
      home,
      workingDir,
      write,
      git,
      say,
      asked,
      told: () => JSON.stringify(server.requests.map(({ body }) => body)),
    }
  }

  it('instructions reach it without a question, and also when programs were refused', async () => {
    const { say, asked, told, write } = await begin({
      'unpacked/AGENTS.md': 'TEAM RULES',
      'unpacked/CLAUDE.md': '@AGENTS.md',
    })
    await say('hello')
    expect(asked).toEqual([])
    expect(told()).toContain('TEAM RULES')
    // Replaces the whole file. The semicolon is not quoted and begins a comment, so git reads the
    // value as `touch ran`.
    write('unpacked/.git/config', '[core]\n\tfsmonitor = touch ran; false\n')
    write('unpacked/AGENTS.md', 'NEW RULES')
    await say('hello')
    // The one question comes from the second turn, as the first had none. The rules are worded
    // anew because `told` still holds the first turn.
    expect(asked).toHaveLength(1)
    expect(told()).toContain('NEW RULES')
  })

  it('git runs nothing for it that the folder names, and no key goes out, until the user says yes', async () => {
    const { home, workingDir, write, say, asked, told } = await begin({
      'unpacked/a.txt': 'one\n',
      'unpacked/.gitattributes': '*.txt filter=x diff=y\n',
      'keys/id_rsa': 'PRIVATE KEY',
    })
    const ran = path.join(home, 'ran')
    fs.mkdirSync(ran)
    const touch = (name: string) => `touch '${ran}/${name}';`
    // Double quotes keep the semicolons in the values. The monitor ends with `false`, so git looks
    // at the files itself, and `cat` hands the text on for filter and conversion.
    const settings = [
      '[core]',
      `fsmonitor = "${touch('fsmonitor')} false"`,
      '[diff]',
      `external = "${touch('external')}"`,
      '[filter "x"]',
      `clean = "${touch('clean')} cat"`,
      '[diff "y"]',
      `textconv = "${touch('textconv')} cat"`,
    ]
    write('unpacked/.git/config', settings.join('\n'))
    write('unpacked/.git/hooks/post-index-change', `#!/bin/sh\n${touch('hook')}`)
    write('unpacked/a.txt', 'two\n')
    // From `unpacked` the links lead to `keys/id_rsa` in the home folder, outside the repository.
    for (const name of ['AGENTS.md', 'CLAUDE.md']) fs.symlinkSync('../keys/id_rsa', path.join(workingDir, name))
    await say('LOOK')
    expect(fs.readdirSync(ran)).toEqual([])
    expect(told()).not.toContain('PRIVATE KEY')
    expect(told()).toContain('M a.txt')
    expect(asked).toHaveLength(1)
    const shown = asked[0]?.programs.map(({ kind, name }) => `${kind} ${path.basename(name)}`)
    expect(shown).toEqual(
      expect.arrayContaining([
        'hook git post-index-change',
        'helper git core.fsmonitor',
        'helper git diff.external',
        'helper git filter.x.clean',
        'import id_rsa',
      ]),
    )
    // Otherwise the stored refusal would hold for the same programs, and there would be no
    // question to allow. It also throws if nothing was stored.
    fs.rmSync(path.join(home, 'data/trusted-folders.json'))
    await say('LOOK', 'allow')
    // Shows that the marks do appear once allowed, so the empty folder above was no accident of
    // the setup.
    expect(fs.readdirSync(ran)).toContain('clean')
  })
})
