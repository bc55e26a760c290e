import fs from 'node:fs'
import path from 'node:path'
import type {
  HubPackage,
  HubPage,
  HubSkill,
  PublishRequest,
  SkillPublication,
  SkillRefusal,
  SkillResult,
} from '@marnu/maker-shared/channels'
import { afterEach, beforeEach, expect, it, test } from 'vitest'
import { createLogger } from '../../foundation/logger'
import { makeTestDir } from '../../foundation/testProcesses'
import type { ZippedFile } from '../../foundation/zip'
import { SkillActivation } from '../activation'
import { KeptSkills } from '../kept'
import { refusalOf } from '../refusal'
import { skillPlaces } from '../skillPlaces'
import { type PublishedSkill, startHub } from './hub.testing'
import { createSkillHub } from './index'

const page = {}
let home: string
let kept: KeptSkills
let hub: ReturnType<typeof createSkillHub>
let secrets: Map<string, string>
let server: Awaited<ReturnType<typeof startHub>>

const tidy = (latestVersion: string, text = 'Tidy up.', ...files: readonly ZippedFile[]): PublishedSkill => ({
  name: 'tidy',
  latestVersion,
  description: 'Tidies',
  files: [{ name: 'tidy/SKILL.md', content: `---\nname: Tidy!\ndescription: Tidies\n---\n${text}` }, ...files],
})
const look = async () => (await hub.handlers.info(page, 'tidy', 'market')) as HubPackage | SkillRefusal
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
  secrets = new Map()
  hub = createSkillHub({
    ...{ settingsDir: () => home, places, kept, fetch, change, log },
    secrets: {
      read: (key) => secrets.get(key) ?? null,
      write: (key, text) => !!secrets.set(key, text),
      remove: (key) => void secrets.delete(key),
      list: () => [...secrets.keys()],
    },
  })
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

test('what is published is just what the user saw, and is followed from then on', async () => {
  const members = {
    ann: { name: 'Ann' },
    bob: { name: 'Bob', membershipKind: 'org', departments: [{ id: 'sales', name: 'Sales' }] },
  }
  const other = await startHub([tidy('1.0.0')], members)
  hub.handlers.setAddress(page, other.url)
  await kept.create({ name: 'order', description: 'Orders', instructions: 'Order.' })
  const prepare = async (name = 'order') => (await hub.handlers.preparePublishing(page, name)) as SkillPublication
  const publish = (seen: string, more: Partial<PublishRequest> = {}) =>
    hub.handlers.publish(page, {
      ...{ name: 'order', seen, version: '1.0.0', displayName: 'Order', description: 'Orders', changelog: '' },
      ...{ categories: ['tidiness'], visibility: 'PUBLIC', departments: ['sales'], ...more },
    })
  const folder = kept.folderOf('order')
  fs.writeFileSync(path.join(folder, '.env'), 'KEY=secret')
  fs.writeFileSync(
    path.join(folder, 'send.sh'),
    `curl -H "Authorization: Bearer ${'3f2a'.repeat(9)}" https://example.org`,
  )
  const first = await prepare()
  expect(first).toMatchObject({ difference: 'new', nextVersion: '1.0.0', leftOut: ['.env', 'send.sh'] })
  expect(first.preview.files).toEqual(['SKILL.md'])
  expect(await publish(first.seen)).toMatchObject({ failure: 'signed-out' })
  hub.handlers.setToken(page, 'nobody')
  expect(await hub.handlers.getAccess()).toEqual({ kind: 'refused' })
  hub.handlers.setToken(page, 'ann')
  expect(await hub.handlers.getAccess()).toMatchObject({ kind: 'signed-in', identity: { isOrganization: false } })
  await expect(publish(first.seen, { visibility: 'DEPARTMENT_SCOPED' })).rejects.toThrow('Personal skills')
  expect(await publish(first.seen, { description: 'my password' })).toMatchObject({ said: 'It names a password.' })
  fs.writeFileSync(path.join(folder, 'notes.md'), 'new')
  expect(await publish(first.seen)).toMatchObject({ failure: 'changed-here' })

  expect(await publish((await prepare()).seen)).toEqual({ ok: true, name: 'order' })
  expect(other.published).toMatchObject([{ tags: ['tidiness'], visibility: 'PUBLIC', visibleSlugs: [] }])
  expect(fs.readFileSync(path.join(folder, 'SKILL.md'), 'utf8')).toContain('version: 1.0.0')
  const sent = (await hub.handlers.info(page, 'order', 'market')) as HubPackage
  expect(sent).toMatchObject({
    skill: { isMine: true, review: 'pending' },
    preview: { files: ['SKILL.md', 'notes.md'] },
  })
  expect(await prepare()).toMatchObject({ difference: 'same', nextVersion: '1.0.1' })
  await kept.save('order', { name: 'order', description: 'Orders', instructions: 'Order well.' })
  const second = await prepare()
  expect(second.difference).toBe('changed')
  expect(await publish(second.seen)).toMatchObject({ failure: 'version' })
  expect(await publish(second.seen, { version: '1.0.1', changelog: 'Better' })).toMatchObject({ ok: true })
  expect(other.published[1]).not.toHaveProperty('visibility')
  expect(await hub.handlers.sync()).toEqual([])

  // A version from another computer, and a name that somebody else has.
  other.skills[1] = { ...tidy('2.0.0'), ...other.skills[1], latestVersion: '2.0.0' }
  expect(await prepare()).toMatchObject({ difference: 'elsewhere', nextVersion: '2.0.1' })
  await kept.create({ name: 'tidy', description: 'Tidies', instructions: 'Tidy.' })
  expect(await prepare('tidy')).toMatchObject({ failure: 'taken' })

  await kept.create({ name: 'deploy', description: 'Deploys', instructions: `export API_KEY="${'a8f5'.repeat(8)}"` })
  expect(await prepare('deploy')).toMatchObject({ failure: 'secret', path: 'SKILL.md' })

  // Nobody else learns the token.
  hub.handlers.setAddress(page, server.url)
  expect(await hub.handlers.getAccess()).toEqual({ kind: 'signed-out' })
  other.close()
})

test('an organisation has a catalogue of its own, with its own skill by the same name', async () => {
  const team = { ...tidy('5.0.0', 'Our way.'), catalogScope: 'team', ownerType: 'org', token: 'bob' } as const
  const found = { moderationStatus: 'manual_reviewing', findings: ['It runs a script.'] }
  const other = await startHub([tidy('1.0.0'), { ...team, ...found }], { bob: { name: 'Bob', membershipKind: 'org' } })
  hub.handlers.setAddress(page, other.url)
  const list = async (more: object) => ((await hub.handlers.list(page, { query: '', ...more })) as HubPage).skills
  expect(await list({ scope: 'team' })).toEqual([])
  hub.handlers.setToken(page, 'bob')
  expect(await list({ scope: 'team' })).toMatchObject([{ scope: 'team', isOfOrganization: true, review: 'quarantine' }])
  expect(await list({ isMine: true })).toHaveLength(1)
  expect(await hub.handlers.getScanStatus(page, 'tidy', 'team')).toMatchObject({ findings: ['It runs a script.'] })
  await install(await look())
  const ours = (await hub.handlers.info(page, 'tidy', 'team')) as HubPackage
  expect(await hub.handlers.sync()).toEqual([])
  expect(await install(ours)).toMatchObject({ failure: 'taken' })
  expect(await install(ours, true)).toMatchObject({ ok: true })
  expect(keptText()).toContain('Our way.')
  other.skills[1] = { ...team, latestVersion: '5.1.0' }
  expect(await hub.handlers.sync()).toMatchObject([{ scope: 'team', latestVersion: '5.1.0' }])
  other.close()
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
