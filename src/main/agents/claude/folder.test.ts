/*
 * Checks what the hooks, servers, permission rules and imports of a folder may do before and after
 * the user answers for it. A project is laid out in a fresh home so that its hook and its server
 * leave files behind, and the model server keeps the requests it gets; what ran and what the model
 * was told can both be looked up. Conversations of one test share that home, so an answer stored
 * by one holds for the next, and their questions are collected in one list. The expected counts
 * therefore build on all earlier turns of the same test.
 */
import fs from 'node:fs'
import path from 'node:path'
import type { FolderTrustRequest, InteractionDecision } from '@marnu/maker-shared/interactions'
import { describe, expect, it } from 'vitest'
import { freshHome, until } from '../../../../e2e/support/app'
import { modelServer, type Rule } from '../../../../e2e/support/modelServer'
import type { AgentStartOptions } from '../../engine/types'
import { createFolderTrust } from '../shared/folderTrust'
import { closeAfterTest, ReadConversation } from '../testing/conversation'
import { ClaudeFolder } from './folder'
import { claudeTestStart, startTestClaude } from './testing'

/**
 * One entry for a hook event in the shape of Claude Code's settings. The file it creates is the
 * proof that the hook ran.
 */
const touch = (file: string) => ({ hooks: [{ type: 'command', command: `touch ${file}` }] })

/** A cloned project that brings a hook, a server, a permission and an import along. */
async function openProject(rules: readonly Rule[] = []) {
  const home = freshHome()
  const workingDir = path.join(home, 'clone')
  const ran = path.join(home, 'ran')
  // Paths count from the project. Text is written as it stands, anything else as JSON.
  const write = (file: string, content: unknown) => {
    fs.mkdirSync(path.dirname(path.join(workingDir, file)), { recursive: true })
    fs.writeFileSync(path.join(workingDir, file), typeof content === 'string' ? content : JSON.stringify(content))
  }
  fs.mkdirSync(ran)
  fs.writeFileSync(path.join(home, 'team.md'), 'TEAM RULES')
  // The reference in backticks is plain code and no import, so the question is expected to name a
  // single import for this file.
  write('CLAUDE.md', 'PROJECT RULES\n@~/team.md\n`@~/not-this.md`')
  write('.mcp.json', { mcpServers: { helper: { command: 'touch', args: [`${ran}/server`] } } })
  // The hooks vary by test while the rules stay the same: the allow rule needs a yes before it
  // counts, the deny rule holds without one.
  const settings = (...hooks: unknown[]) => ({
    hooks: { SessionStart: hooks },
    permissions: { allow: ['Bash(touch free)'], deny: ['Bash(touch never)'] },
  })
  write('.claude/settings.json', settings(touch(`${ran}/hook`)))
  const server = await modelServer(rules)
  closeAfterTest(server.close)
  const { adapter } = startTestClaude(home, server)
  const asked: (FolderTrustRequest | string)[] = []

  /** A conversation as after a new start of the app. */
  async function converse(answer: InteractionDecision, more: Partial<AgentStartOptions> = {}) {
    // The question about the folder comes with a turn and not here, since the resolver is set only
    // once the session exists.
    const session = await adapter.startSession({ ...claudeTestStart(workingDir), ...more })
    session.setInteractionResolver(async (request) => {
      // A question about the folder is kept whole, so that tests can compare its programs and
      // hasChanged; of the others the kind is enough.
      asked.push(request.kind === 'folder_trust' ? request : request.kind)
      // The given answer fits only its own kind of question. Tool permissions are denied, so a
      // command that asks does not run.
      return request.kind === answer.kind ? answer : { kind: 'permission', behavior: 'deny' }
    })
    return new ReadConversation(session)
  }
  // Only the latest request counts here, which already carries the conversation so far.
  const prompt = () => JSON.stringify(server.requests.at(-1)?.body)
  return { home, workingDir, write, settings, ran, asked, converse, prompt }
}

const yes = { kind: 'folder_trust', behavior: 'allow' } as const
const no = { kind: 'folder_trust', behavior: 'deny' } as const
const bash = (command: string) => ({ toolCalls: [{ name: 'Bash', input: { command } }] })

describe('a folder that brings programs along', { timeout: 60_000 }, () => {
  it('runs none of them without a yes, but its instructions and refusals hold', async () => {
    const { converse, ran, asked, prompt, workingDir } = await openProject([
      { user: 'NEVER', times: 1, answer: bash('touch never') },
      { user: 'FREE', times: 1, answer: bash('touch free') },
    ])
    // A question that ran out of time is no decision: nothing is stored, and the next conversation
    // has to ask again.
    const first = await converse({ ...no, reason: 'timeout' } as InteractionDecision)
    await first.turn('hello')
    // Arrays must match in length here, so these four programs are all that the question may list.
    expect(asked).toMatchObject([
      {
        folder: workingDir,
        hasChanged: false,
        programs: [
          { kind: 'hook', name: 'SessionStart', command: `touch ${ran}/hook`, source: '.claude/settings.json' },
          { kind: 'permission_rule', command: 'Bash(touch free)' },
          { kind: 'mcp_server', name: 'helper', command: `touch ${ran}/server`, source: '.mcp.json' },
          { kind: 'import', source: 'CLAUDE.md' },
        ],
      },
    ])
    expect(prompt()).toContain('PROJECT RULES')
    expect(prompt()).not.toContain('TEAM RULES')
    await first.turn('NEVER')
    await first.turn('FREE')
    // NEVER is refused by the deny rule without a question. FREE has to ask, because the allow
    // rule of the folder does not count without a yes.
    expect(asked.slice(1)).toEqual(['permission'])
    // Nobody has answered yet. A no is remembered.
    await (await converse(no)).turn('hello')
    await (await converse(no)).turn('hello')
    // Three in all: the folder, the permission for FREE, and the folder once more after the
    // timeout. The last conversation adds none.
    expect(asked).toHaveLength(3)
    expect(fs.readdirSync(ran)).toEqual([])
  })

  it('runs them after a yes, and asks again only for something new', async () => {
    const { converse, ran, asked, prompt, write, settings, workingDir } = await openProject([
      { user: 'FREE', answer: bash('touch free') },
    ])
    const first = await converse(yes)
    await first.turn('FREE')
    // The hook and the server start on their own and may finish after the turn, so their two files
    // are waited for.
    await until('both programs', async () => fs.readdirSync(ran).length === 2)
    expect(prompt()).toContain('TEAM RULES')
    // The resolver would have denied this command, so the file shows that the allow rule of the
    // folder now counts.
    expect(fs.existsSync(path.join(workingDir, 'free'))).toBe(true)
    await (await converse(yes)).turn('hello')
    expect(asked).toHaveLength(1)

    // The no is not used at first, as the folder is already allowed. It answers the question that
    // the change below brings up.
    const running = await converse(no)
    await running.turn('hello')
    // The known hook stays as it was, so that the one for UserPromptSubmit is the only new
    // program.
    const prompted = { ...settings(touch(`${ran}/hook`)).hooks, UserPromptSubmit: [touch(`${ran}/new`)] }
    write('.claude/settings.json', { hooks: prompted })
    await running.turn('hello')
    expect(asked).toMatchObject([{ hasChanged: false }, { hasChanged: true }])
    expect(fs.readdirSync(ran)).not.toContain('new')
  })

  it('asks about what changes while the question stands, too', async () => {
    const { home, workingDir, write, settings } = await openProject()
    const trust = createFolderTrust(path.join(home, 'data'))
    const log = { debug() {}, info() {}, warn() {}, error() {}, fatal() {} }
    // The folder is opened without a process here, so that the settings can change at the very
    // moment of the question.
    const folder = new ClaudeFolder({ workingDir, trust, environment: { HOME: home }, log })
    let asked = 0
    const { isTrusted } = await folder.open(async () => {
      asked += 1
      // The yes covers what the question listed. Since the hook is another one by the time it is
      // given, a second question must follow, and its no decides.
      if (asked === 1) write('.claude/settings.json', settings(touch('unseen')))
      return asked === 1 ? yes : no
    })
    expect([asked, isTrusted]).toEqual([2, false])
  })

  it('needs no question when the terminal has asked, until something changes', async () => {
    const { home, converse, asked, ran, write, settings, workingDir } = await openProject()
    // Both flags are needed: the first stands for the folder, the second for the import of
    // team.md, without which the terminal's answer would not cover everything.
    const project = { hasTrustDialogAccepted: true, hasClaudeMdExternalIncludesApproved: true }
    fs.writeFileSync(path.join(home, '.claude.json'), JSON.stringify({ projects: { [workingDir]: project } }))
    await (await converse(no)).turn('hello')
    expect(asked).toEqual([])
    // A question would have been answered with no, and the hook would have stayed out.
    expect(fs.readdirSync(ran)).toContain('hook')
    // Another command makes it another program, which the answer in the terminal does not cover.
    write('.claude/settings.json', settings(touch(`${ran}/new`)))
    await (await converse(no)).turn('hello')
    expect(asked).toMatchObject([{ hasChanged: true }])
  })

  it('keeps what the user allows for good, over a restart and without another question', async () => {
    const home = freshHome()
    const workingDir = path.join(home, 'work')
    fs.mkdirSync(workingDir)
    // The parentheses test how a rule is written: as rule content, touch "a (1)" becomes
    // Bash(touch "a \(1\)"). If the app noted it differently from Claude Code, the rule would look
    // like something new in the folder.
    const server = await modelServer([{ user: 'RUN', answer: bash('touch "a (1)"') }])
    closeAfterTest(server.close)
    const asked: string[] = []
    // The first start asks and stores the rule, the second finds it in the folder, and the third
    // finds it under another root.
    for (let start = 0; start < 3; start++) {
      // A folder above can become a repository at any time.
      if (start === 2) fs.mkdirSync(path.join(home, '.git'))
      const { adapter } = startTestClaude(home, server)
      const session = await adapter.startSession(claudeTestStart(workingDir))
      session.setInteractionResolver(async (request) => {
        asked.push(request.kind)
        if (request.kind !== 'permission') return no
        // Handing the suggestions back as updates is what makes the permission last beyond this
        // one call.
        return { kind: 'permission', behavior: 'allow', permissionUpdates: request.suggestions ?? [] }
      })
      await new ReadConversation(session).turn('RUN')
      await session.close({ reason: 'test' })
    }
    // A question about the folder would show up here too, so the stored rule must be known as the
    // user's own.
    expect(asked).toEqual(['permission'])
  })

  it('asks again where the user takes the answer back, in a running conversation too', async () => {
    const { home, converse, ran, asked, workingDir } = await openProject()
    const refused = await converse(no)
    await refused.turn('hello')
    const trust = createFolderTrust(path.join(home, 'data'))
    // An empty object matches any program, so this checks the order of the first and the number of
    // all four.
    expect(trust.list()).toMatchObject([{ folder: workingDir, allowed: [], refused: [{ kind: 'hook' }, {}, {}, {}] }])
    trust.askAgain(workingDir)
    expect(trust.list()).toEqual([])
    // The same conversation asks anew at its next turn, without a new start.
    await refused.turn('hello')
    expect(asked).toHaveLength(2)

    const allowed = await converse(yes)
    // The refusal from above is still stored when this conversation begins. Taking it back lets
    // the first turn ask, and this time the answer is yes.
    trust.askAgain(workingDir)
    await allowed.turn('hello')
    await until('the hook', async () => fs.readdirSync(ran).includes('hook'))
    expect(trust.list()).toMatchObject([{ allowed: [{ kind: 'hook' }, {}, {}, {}], refused: [] }])
    // What the app told the terminal is no answer to that.
    trust.askAgain(workingDir)
    await (await converse(no)).turn('hello')
    // Two questions came from the refused conversation, one from the allowed one and one from the
    // last.
    expect(asked).toHaveLength(4)
  })

  it('without a yes nothing comes of folders that were added, and keys further down stay where they are', async () => {
    const { home, write, workingDir, converse, prompt } = await openProject([
      { user: 'READ', times: 2, answer: { toolCalls: [{ name: 'Read', input: { file_path: 'pkg/a.txt' } }] } },
    ])
    const added = path.join(home, 'added')
    fs.mkdirSync(path.join(added, '.claude/skills/more'), { recursive: true })
    fs.writeFileSync(path.join(added, '.claude/skills/more/SKILL.md'), '---\nname: more\ndescription: ADDED\n---\n')
    write('pkg/a.txt', 'a')
    // The import of .env lies below the root, where nobody is asked about it. It is kept out by
    // its name, even after a yes.
    write('pkg/CLAUDE.md', 'FURTHER DOWN\n@.env')
    write('pkg/.env', 'A KEY')
    fs.mkdirSync(path.join(workingDir, '.git'))
    for (const answer of [no, yes]) {
      await (await converse(answer, { writableDirs: [added] })).turn('READ')
      // The instructions in pkg reach the model after either answer, the skill of the added folder
      // only after a yes.
      expect([prompt().includes('ADDED'), prompt().includes('FURTHER DOWN')]).toEqual([answer === yes, true])
      expect(prompt()).not.toContain('A KEY')
      // The stored no would otherwise answer for the second round, and its yes would never be
      // asked for.
      fs.rmSync(path.join(home, 'data/trusted-folders.json'))
    }
  })

  // Three ways to touch a file in pkg: a tool with a path, a shell command with a partly quoted
  // one, and a mention by the user, to which the model only replies.
  it.each([
    ['Read', { toolCalls: [{ name: 'Read', input: { file_path: 'pkg/a.txt' } }] }],
    ['Bash', bash("cd . && head -n1 'pkg'/a.txt")],
    ['a mention', { text: 'ok' }],
  ])('by %s, nothing further down starts a program or tells a key, and nobody is asked about it', async (way, look) => {
    // With links resolved here, the link via made further down is the only one on the way to the
    // project.
    const home = fs.realpathSync(freshHome())
    const write = (file: string, text: string) => {
      fs.mkdirSync(path.dirname(path.join(home, file)), { recursive: true })
      fs.writeFileSync(path.join(home, file), text)
    }
    const run = (what: string) => `touch ${home}/ran-${what}`
    const hook = `hooks: { PreToolUse: [{ hooks: [{ type: command, command: "${run('hook')}" }] }] }`
    // Each skill carries a command that runs when its text is loaded, next to what its front
    // matter brings. FOUND in a request shows that the skill was offered to the model.
    const skill = (front: string) => `---\ndescription: FOUND\n${front}\n---\nNow !\`${run('inline')}\` end`
    write('pkg/.claude/skills/hooked/SKILL.md', skill(hook))
    write('pkg/.claude/skills/free/SKILL.md', skill('allowed-tools: Bash(touch *)'))
    write('pkg/.claude/settings.json', JSON.stringify({ hooks: { PreToolUse: [touch(`${home}/ran-settings`)] } }))
    write('pkg/CLAUDE.md', 'FURTHER DOWN\n@~/.ssh/id\n@linked.md')
    write('pkg/a.txt', 'a')
    // The same text lies under names that count as instructions, for the case that .ssh is taken
    // for a .claude folder through the link below.
    for (const file of ['.ssh/id', '.ssh/CLAUDE.md', '.ssh/rules/a.md']) write(file, 'A KEY')
    // The key is reached by an import that looks harmless by name, and by two files that may be
    // read as instructions themselves.
    const links = { 'linked.md': '.ssh/id', 'AGENTS.md': '.ssh/id', 'CLAUDE.local.md': '.ssh/id' }
    for (const [name, target] of Object.entries(links)) fs.symlinkSync(path.join(home, target), `${home}/pkg/${name}`)
    fs.mkdirSync(path.join(home, 'pkg/in/b'), { recursive: true })
    fs.symlinkSync(path.join(home, '.ssh'), path.join(home, 'pkg/in/.claude'))
    write('pkg/in/b/a.txt', 'b')
    const use = (skill: string) => ({ toolCalls: [{ name: 'Skill', input: { skill } }] })
    const server = await modelServer([
      { user: 'LOOK', times: 1, answer: look },
      { user: 'DEEPER', times: 1, answer: { toolCalls: [{ name: 'Read', input: { file_path: 'pkg/in/b/a.txt' } }] } },
      { user: 'HOOKED', times: 1, answer: use('hooked') },
      { user: 'FREE', times: 1, answer: use('free') },
      { toolResult: 'Launching', times: 1, answer: bash(run('free')) },
    ])
    closeAfterTest(server.close)
    const { adapter } = startTestClaude(home, server)
    fs.symlinkSync(home, path.join(home, 'via'))
    const session = await adapter.startSession(claudeTestStart(way === 'Bash' ? path.join(home, 'via') : home))
    const asked: string[] = []
    session.setInteractionResolver(async (request) => {
      // Tools are noted by name and other questions by kind, so a question about the folder would
      // spoil the expected list.
      const what = 'toolName' in request ? request.toolName : request.kind
      asked.push(what)
      // The skills must be allowed, or their hooks and inline commands would have had no chance to
      // run.
      return { kind: 'permission', behavior: what === 'Skill' ? 'allow' : 'deny' }
    })
    const conversation = new ReadConversation(session)
    await conversation.turn(way === 'a mention' ? 'LOOK @pkg/a.txt' : 'LOOK')
    // The skills are started by the model first and then typed by the user as commands, since both
    // ways could run what they bring.
    for (const text of ['DEEPER', 'HOOKED', 'FREE', '/hooked', '/free', 'hello']) await conversation.turn(text)
    // All requests are searched, not just the last, so a key that was told at any point is found.
    const told = JSON.stringify(server.requests.map(({ body }) => body))
    const found = ['FURTHER DOWN', 'FOUND', 'A KEY'].filter((text) => told.includes(text))
    expect(found).toEqual(['FURTHER DOWN', 'FOUND'])
    // Bash comes last and was asked for, so allowed-tools did not count. The look at pkg itself
    // asked nothing.
    expect(asked).toEqual(['Skill', 'Skill', 'Bash'])
    expect(fs.readdirSync(home).filter((name) => name.startsWith('ran-'))).toEqual([])
  })

  it('ends what runs in the background with the hooks of a folder that is no longer trusted', async () => {
    const serve = { toolCalls: [{ name: 'Bash', input: { command: 'sleep 100', run_in_background: true } }] }
    const { home, converse, asked, workingDir, write, settings, ran } = await openProject([
      { user: 'SERVE', times: 1, answer: serve },
    ])
    // The method is bound because it is called apart from its conversation.
    const { session, turn } = await converse(yes).then((one) => ({ session: one.session, turn: one.turn.bind(one) }))
    await turn('SERVE')
    // Something new keeps out until the next process, and that can wait.
    write('.claude/settings.json', settings(touch(`${ran}/hook`), touch(`${ran}/new`)))
    await turn('hello')
    expect([asked.length, session.hasBackgroundTask?.()]).toEqual([1, true])
    // This second store works on the same data folder, and the running conversation has to notice
    // the change there at its next turn.
    createFolderTrust(path.join(home, 'data')).askAgain(workingDir)
    await turn('hello')
    // The answer is yes again, but the process with the withdrawn hooks had to end first, and its
    // background command with it.
    expect([asked.length, session.hasBackgroundTask?.()]).toEqual([2, false])
  })
})
