import fs from 'node:fs'
import path from 'node:path'
import { expect, test } from 'vitest'
import { makeTestDir } from '../../foundation/testProcesses'
import { createGhostInstallations } from '../installed'
import { openGhostFolder } from '../packages'
import { createGhostSkills } from '.'

test('agents get the skills of plug-ins that are on, as the user has agreed to them', async () => {
  const [folder, ownerDir] = [makeTestDir(), makeTestDir()]
  const skill = { dir: 'skills/look', name: 'look', description: 'Looks' }
  const manifest = { schemaVersion: 3, id: 'eyes', name: 'Eyes', version: '1.0.0', skill: { items: [skill] } }
  fs.mkdirSync(path.join(folder, skill.dir), { recursive: true })
  fs.writeFileSync(path.join(folder, 'ghost.json'), JSON.stringify(manifest))
  fs.writeFileSync(path.join(folder, skill.dir, 'SKILL.md'), '---\nname: look\ndescription: Looks\n---\nLook.')
  const ghosts = await createGhostInstallations({
    ...{ ownerDir, language: () => 'en', stop: async () => {}, removeData: async () => {} },
    log: { debug() {}, info() {}, warn() {}, error() {} } as never,
  })
  const { key } = await ghosts.install(await openGhostFolder(folder), {
    ...{ consent: { mode: 'exempt' }, origin: 'local-file', enable: true },
  })
  const find = createGhostSkills({ ghosts, isUsable: (_, workingDir) => workingDir !== '/off' })
  const [found] = await find('/on')
  expect(found).toMatchObject({ key, plugin: 'Eyes', name: 'look' })
  // Reads through the returned source, which shows that it leads to an actual copy of the skill.
  expect(fs.readFileSync(path.join(found?.source ?? '', 'SKILL.md'), 'utf8')).toContain('Look.')
  // Without a folder the rule isn't asked, so the skill is found.
  expect([await find('/off'), (await find()).length]).toEqual([[], 1])
  // Switching it off is enough: the skill goes although the plug-in is still installed.
  await ghosts.setEnabled(key, false)
  expect(await find()).toEqual([])
  for (const dir of [folder, ownerDir]) fs.rmSync(dir, { recursive: true })
})
