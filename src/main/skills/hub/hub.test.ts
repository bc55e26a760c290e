import fs from 'node:fs'
import path from 'node:path'
import type { HubPackage, HubPage, HubSkill, SkillRefusal, SkillResult } from '@marnu/maker-shared/channels'
import { afterEach, beforeEach, expect, it, test } from 'vitest'
import { createLogger } from '../../foundation/logger'
import { makeTestDir } from '../../foundation/testProcesses'
import { SkillActivation } from '../activation'
import { KeptSkills } from '../kept'
import { skillPlaces } from '../places'
import { refusalOf } from '../refusal'
import type { ZippedFile } from '../testing'
import { createSkillHub } from './index'
import { type PublishedSkill, startHub } from './testing'

const page = {}
let home: string
let kept: KeptSkills
let hub: ReturnType<typeof createSkillHub>
let server: Awaited<ReturnType<typeof startHub>>

const tidy = (latestVersion: string, text = 'Tidy up.', ...files: readonly ZippedFile[]): PublishedSkill => ({
  name: 'tidy',
  latestVersion,
  description: 'Tidies',
  files: [{ name: 'tidy/SKILL.md', content: `---\nname: Tidy!\ndescription: Tidies\n---\n${text}` }, ...files],
})
const look = async () => (await hub.handlers.info(page, 'tidy')) as HubPackage | SkillRefusal
const install = async (found: HubPackage | SkillRefusal, replaces = false): Promise<SkillResult> =>
  found.ok ? hub.handlers.install(page, found.sha256, replaces) : found
const keptText = () => fs.readFileSync(path.join(kept.folderOf('tidy'), 'SKILL.md'), 'utf8')

beforeEach(async () => {
  home = makeTestDir()
  const places = skillPlaces(home)
  const log = createLogger('skills')
  const activation = new SkillActivation(places, log)
  kept = new KeptSkills({ places, activation, terminalFolders: async () => [], isReserved: async () => false })
  const change = (name: string, work: Promise<void>) => work.then(() => ({ ok: true, name }) as const, refusalOf)
  hub = createSkillHub({ userDataDir: home, places, kept, fetch, change, log })
  server = await startHub([tidy('1.9.0')])
  hub.handlers.setAddress(page, server.url)
})
afterEach(async () => {
  server.close()
  await hub.dispose()
  fs.rmSync(home, { recursive: true, force: true })
})

test('a skill is installed as it was looked at, updated when there is a later version, and else left alone', async () => {
  const published = server.skills[0]
  // The same archive was another version before.
  server.skills[0] = tidy('1.8.0')
  await look()
  if (published) server.skills[0] = published
  const found = await look()
  expect(found).toMatchObject({ preview: { files: ['SKILL.md'], instructions: 'Tidy up.' } })
  expect(await install(found)).toEqual({ ok: true, name: 'tidy' })
  expect(await hub.handlers.sync()).toEqual([])

  server.skills[0] = tidy('1.10.0', 'Tidy well.')
  expect(await hub.handlers.sync()).toMatchObject([{ name: 'tidy', latestVersion: '1.10.0' }])
  await kept.save('tidy', { name: 'tidy', description: 'Tidies', instructions: 'My way.' })
  const later = await look()
  expect(await install(later)).toMatchObject({ failure: 'changed-here' })
  expect(keptText()).toContain('My way.')
  expect(await install(later, true)).toMatchObject({ ok: true })
  expect(keptText()).toContain('Tidy well.')
  expect(await hub.handlers.sync()).toEqual([])

  await kept.save('tidy', { name: 'order', description: 'Orders', instructions: 'Order.' })
  server.skills.push({ ...tidy('3.0.0'), name: 'order' })
  expect(await hub.handlers.sync()).toEqual([])
  await install(await look())

  // The same name at another hub is another skill.
  const other = await startHub([tidy('9.0.0', 'Something else.')])
  hub.handlers.setAddress(page, other.url)
  expect(await hub.handlers.sync()).toEqual([])
  expect(await install(await look())).toMatchObject({ failure: 'taken' })
  expect(keptText()).toContain('Tidy well.')
  other.close()
})

it.each<[what: string, failure: string, published: PublishedSkill]>([
  ['other bytes than the catalogue names', 'altered', { ...tidy('2.0.0'), sha256: '0'.repeat(64) }],
  ['a file that leads out', 'unsafe', tidy('2.0.0', '', { name: '../../x', content: '' })],
  ['a file that fills the disk', 'too-large', tidy('2.0.0', '', { name: 'tidy/x', content: Buffer.alloc(8e6) })],
  ['no skill', 'no-skill', { ...tidy('2.0.0'), files: [{ name: 'x', content: '' }] }],
])('an update with %s leaves the skill as it was', async (_, failure, published) => {
  await install(await look())
  const before = keptText()
  server.skills[0] = published
  expect(await install(await look())).toMatchObject({ failure })
  expect(keptText()).toBe(before)
  expect(fs.existsSync(path.join(home, 'x'))).toBe(false)
})

test('the list goes on where it ended, and leaves out what no agent could call', async () => {
  const many = Array.from({ length: 30 }, (_, index) => ({ ...tidy('1'), name: `skill-${index}`, category: 'order' }))
  server.skills.push({ ...tidy('1'), name: '../up' }, ...many)
  const list = async (query: object) => (await hub.handlers.list(page, query)) as HubPage
  const first = await list({ query: 'skill', category: 'order' })
  const rest = await list({ query: 'skill', category: 'order', cursor: first.nextCursor })
  const names = [...first.skills, ...rest.skills].map(({ name }: HubSkill) => name)
  expect(names).toEqual(many.map(({ name }) => name))
  expect((await list({ query: 'up' })).skills).toEqual([])
  expect(rest.nextCursor).toBeUndefined()
  server.close()
  expect(await hub.handlers.list(page, { query: '' })).toEqual({ ok: false, failure: 'unreachable' })
})

it.each([
  ['https://hub.example/skills/', 'https://hub.example/skills'],
  ['http://hub.example', undefined],
  ['https://me:secret@hub.example', undefined],
  ['file:///etc', undefined],
  [null, null],
])('the address %s is stored as %s', (given, stored) => {
  const set = () => hub.handlers.setAddress(page, given)
  if (stored === undefined) expect(set).toThrow('INVALID_PARAMS')
  else expect(set()).toBe(stored)
})
