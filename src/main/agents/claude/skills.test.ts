import fs from 'node:fs'
import path from 'node:path'
import { expect, it } from 'vitest'
import { freshHome } from '../../../../e2e/support/app'
import { modelServer } from '../../../../e2e/support/modelServer'
import { closeAfterTest, ReadConversation } from '../testing/conversation'
import { claudeTestStart, startTestClaude } from './testing'

it('names what can be called, before a conversation and in it', async () => {
  const home = freshHome()
  const workingDir = path.join(home, 'work')
  const files = {
    '.claude/skills/tidy/SKILL.md': '---\nname: tidy\ndescription: Tidies up\n---\nx',
    'work/.claude/commands/ship.md': '---\ndescription: Ships it\n---\nShip it.',
  }
  for (const [file, text] of Object.entries(files)) {
    fs.mkdirSync(path.dirname(path.join(home, file)), { recursive: true })
    fs.writeFileSync(path.join(home, file), text)
  }
  const server = await modelServer([])
  closeAfterTest(server.close)
  const { adapter } = startTestClaude(home, server)
  const own = [
    {
      name: 'ship',
      source: 'project',
      description: 'Ships it',
      path: path.join(workingDir, '.claude/commands/ship.md'),
    },
    { name: 'tidy', source: 'user', description: 'Tidies up' },
  ]
  expect(await adapter.listAgentSkills?.({ workingDir })).toMatchObject(own)

  const session = await adapter.startSession(claudeTestStart(workingDir))
  await new ReadConversation(session).turn('hello')
  const skills = await adapter.listAgentSkills?.({ workingDir, sessionId: session.id })
  const named = (name: string) => skills?.find((skill) => skill.name === name)
  expect([named('compact')?.source, named('tidy')?.source, named('ship')?.source]).toEqual([
    'builtin',
    'user',
    'project',
  ])
}, 30_000)
