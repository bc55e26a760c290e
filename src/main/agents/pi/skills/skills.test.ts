/*
 * Runs pi through the adapter against a scripted model server and checks which skills a session
 * offers. Two sessions share one project: the first sees plain skill folders, the second starts
 * after links out of the project have been added and has to offer the same list. The first also
 * shows that a skill's folder can be read without asking the user.
 */
import fs from 'node:fs'
import path from 'node:path'
import type { InteractionRequest } from '@marnu/maker-shared/interactions'
import { expect, it } from 'vitest'
import { freshHome } from '../../../../../e2e/support/app'
import { modelServer } from '../../../../../e2e/support/modelServer'
import { createFolderTrust } from '../../shared/folderTrust'
import { closeAfterTest, ReadConversation } from '../../testing/conversation'
import { readProjectPrograms } from '../folder'
import { piTestStart, startTestPi } from '../testing'

it('gives pi the skills of all agents, and none to which a link leads out of the project', async () => {
  const home = fs.realpathSync(freshHome())
  const folder = path.join(home, 'work')
  fs.mkdirSync(path.join(folder, '.git'), { recursive: true })
  const places = {
    own: '.pi/agent/skills/own',
    tidy: '.claude/skills/tidy',
    look: '.codex/skills/look',
    shared: '.agents/skills/shared',
    deploy: 'work/.claude/skills/deploy',
    build: 'work/.agents/skills/build',
    outside: 'elsewhere/outside',
  }
  // "outside" gets a proper SKILL.md as well. If it is absent from the list later, that is because
  // of where it lies and not because the file is missing.
  for (const [name, place] of Object.entries(places)) {
    fs.mkdirSync(path.join(home, place), { recursive: true })
    fs.writeFileSync(
      path.join(home, place, 'SKILL.md'),
      `---\nname: ${name}\ndescription: Does it\n---\nHow to ${name}.`,
    )
  }
  // It lies beside a skill in the home, outside the working folder, where a read could otherwise
  // need permission.
  const notes = path.join(home, places.tidy, 'notes.md')
  fs.writeFileSync(notes, 'read me')
  const server = await modelServer([
    { user: 'How to tidy', times: 1, answer: { toolCalls: [{ name: 'read', input: { path: notes } }] } },
  ])
  closeAfterTest(server.close)
  const { adapter } = startTestPi(home, server)
  const asked: InteractionRequest[] = []
  const begin = async (sessionId: string) => {
    const session = await adapter.startSession({ ...piTestStart(folder), sessionId })
    // Each request is noted and denied, so an unexpected question shows in "asked" and the read
    // brings no "read me".
    session.setInteractionResolver(async (request) => {
      asked.push(request)
      return { kind: 'permission', behavior: 'deny' }
    })
    const skills = (await adapter.listAgentSkills?.({ workingDir: folder, sessionId })) ?? []
    const found = skills.map(({ name, source }) => `${source} ${name}`).toSorted()
    return { conversation: new ReadConversation(session), found }
  }
  const all = ['project build', 'project deploy', 'user look', 'user own', 'user shared', 'user tidy']
  const { conversation, found } = await begin('session-1')
  expect(found).toEqual(all)
  await conversation.turn('/Tidy the desk')
  expect([server.requests.at(-1)?.toolResults, asked]).toEqual([['read me'], []])

  // Two ways out: a linked folder among the shared skills, and a real folder whose SKILL.md is a
  // link. The second lies where pi looks by itself.
  fs.symlinkSync(path.join(home, places.outside), path.join(folder, '.agents/skills/outside'))
  fs.mkdirSync(path.join(folder, '.pi/skills/sly'), { recursive: true })
  fs.symlinkSync(path.join(home, places.outside, 'SKILL.md'), path.join(folder, '.pi/skills/sly/SKILL.md'))
  // Skills of a project that is not trusted are withheld altogether. Without this, "build" and
  // "deploy" would be missing and the comparison would say nothing about the links. It comes after
  // the links, so that it covers the folder as the session finds it.
  createFolderTrust(path.join(home, 'data')).allow(path.join(folder, '.pi'), readProjectPrograms(folder))
  expect((await begin('session-2')).found).toEqual(all)
})
