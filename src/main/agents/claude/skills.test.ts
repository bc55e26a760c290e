/*
 * Checks which skills and commands a conversation offers and what happens when one is called. Each
 * test writes skill files into a fresh home folder, starts a conversation against a scripted model
 * server and plays a turn. The first two then compare what the adapter lists with the files on
 * disk; the last looks at the events of the turn. The files have to be written before the session
 * starts, and the working folder lies inside that home.
 */
import fs from 'node:fs'
import path from 'node:path'
import { expect, it } from 'vitest'
import { freshHome } from '../../../../e2e/support/app'
import { modelServer } from '../../../../e2e/support/modelServer'
import { closeAfterTest, dataOf, ReadConversation } from '../testing/conversation'
import { claudeTestStart, startTestClaude } from './testing'

it('names what can be called in a conversation, and whose it is', async () => {
  const home = freshHome()
  const workingDir = path.join(home, 'work/part')
  const files = {
    '.claude/skills/tidy/SKILL.md': '---\nname: tidy\ndescription: Tidies up\n---\nx',
    'work/part/.claude/commands/team/ship.md': '---\ndescription: Ships it\n---\nShip it.',
    'work/.claude/commands/above.md': 'Look above.',
  }
  // The conversation works in work/part, so above.md lies one level higher. The .git folder makes
  // work the root of the repository, which keeps that level part of the project.
  fs.mkdirSync(path.join(home, 'work/.git'), { recursive: true })
  for (const [file, text] of Object.entries(files)) {
    fs.mkdirSync(path.dirname(path.join(home, file)), { recursive: true })
    fs.writeFileSync(path.join(home, file), text)
  }
  const server = await modelServer([])
  closeAfterTest(server.close)
  const { adapter } = startTestClaude(home, server)
  const session = await adapter.startSession(claudeTestStart(workingDir))
  await new ReadConversation(session).turn('hello')
  const skills = await adapter.listAgentSkills?.({ workingDir, sessionId: session.id })
  const named = (name: string) => skills?.find((skill) => skill.name === name)
  // A folder below commands becomes a prefix, so team/ship.md is called team:ship. A command
  // without front matter, as above.md, is described by its own text.
  expect(['tidy', 'team:ship', 'above'].map(named)).toEqual([
    { name: 'tidy', source: 'user', description: 'Tidies up' },
    { name: 'team:ship', source: 'project', description: 'Ships it' },
    { name: 'above', source: 'project', description: 'Look above.' },
  ])
  expect(named('compact')?.source).toBe('builtin')
}, 30_000)

it('uses a skill of the app by its own name, and reads its files without asking', async () => {
  // Links in the path of the home are resolved first, which leaves the one made below as the only
  // link between the two paths of the skill.
  const home = fs.realpathSync(freshHome())
  const workingDir = path.join(home, 'work')
  const plugin = path.join(home, 'plugin')
  const folder = path.join(home, 'kept/tidy')
  const files = {
    'plugin/.claude-plugin/plugin.json': '{"name": "marnu"}',
    'kept/tidy/SKILL.md': '---\nname: tidy\ndescription: Tidies up\n---\nHow to tidy.',
    'kept/tidy/notes.md': 'read me',
    '.claude/skills/off/SKILL.md': '---\ndescription: Off\n---\nx',
    'work/.claude/skills/on/SKILL.md': '---\ndescription: On\n---\nx',
  }
  for (const [file, text] of Object.entries(files)) {
    fs.mkdirSync(path.dirname(path.join(home, file)), { recursive: true })
    fs.writeFileSync(path.join(home, file), text)
  }
  fs.mkdirSync(path.join(plugin, 'skills'))
  // The plug-in reaches the skill through a link, so notes.md has two paths: one below the
  // plug-in, one in the folder itself. The model reads both, as permission for one need not cover
  // the other.
  fs.symlinkSync(folder, path.join(plugin, 'skills/tidy'))
  const read = (file: string) => ({ name: 'Read', input: { file_path: file } })
  // The rule matches the text of SKILL.md and not what the user typed, so it answers only if
  // "/tidy" was replaced by the skill. With times at 1, the request that brings the results back
  // isn't answered with the same reads again.
  const server = await modelServer([
    {
      user: 'How to tidy',
      times: 1,
      answer: { toolCalls: [read(path.join(plugin, 'skills/tidy/notes.md')), read(path.join(folder, 'notes.md'))] },
    },
  ])
  closeAfterTest(server.close)
  const { adapter } = startTestClaude(home, server, {
    findSkills: async () => ({
      skills: [{ name: 'tidy', description: 'Tidies up', folder }],
      plugin,
      // The same name elsewhere is another skill.
      switchedOff: [path.join(home, '.claude/skills/off'), path.join(home, 'other/.claude/skills/on')],
    }),
  })
  const session = await adapter.startSession(claudeTestStart(workingDir))
  const asked: unknown[] = []
  // Any question is recorded and denied, so a read that had to ask would show up twice below: in
  // the list of questions and as a result without "read me".
  session.setInteractionResolver(async (request) => {
    asked.push(request)
    return { kind: 'permission', behavior: 'deny' }
  })
  await new ReadConversation(session).turn('/tidy the desk')
  expect([asked, server.requests.at(-1)?.toolResults]).toEqual([
    [],
    [expect.stringContaining('read me'), expect.stringContaining('read me')],
  ])
  const names = (await adapter.listAgentSkills?.({ workingDir, sessionId: session.id }))?.map(({ name }) => name)
  // Skills are switched off by folder and not by name: "on" stays, since the entry that ends in
  // the same name points to another folder.
  expect(names).toEqual(expect.arrayContaining(['tidy', 'on']))
  expect(names).not.toContain('off')
}, 30_000)

it('a skill whose first command nobody has allowed ends the turn with an error that has a name', async () => {
  const home = freshHome()
  const workingDir = path.join(home, 'work')
  const skill = path.join(workingDir, '.claude/skills/tidy/SKILL.md')
  fs.mkdirSync(path.dirname(skill), { recursive: true })
  // Claude Code runs a command written as !`...` while it expands the skill, before the model sees
  // the text.
  fs.writeFileSync(skill, '---\nname: tidy\ndescription: Tidies up\n---\nMade: !`touch made`')
  const server = await modelServer([])
  closeAfterTest(server.close)
  const { adapter } = startTestClaude(home, server)
  const conversation = new ReadConversation(await adapter.startSession(claudeTestStart(workingDir)))
  const events = await conversation.turn('/tidy the desk')
  expect(events.at(-1)).toMatchObject({ type: 'error', data: { sdkError: 'skill_command_refused' } })
  expect(dataOf(events, 'text')).toEqual([])
  // The refusal ends just that turn; the same session still answers the next one.
  expect((await conversation.turn('and now')).at(-1)).toMatchObject({ type: 'done' })
}, 30_000)
