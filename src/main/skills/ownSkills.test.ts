/*
 * Runs the skill store, its on/off switches and the list given to agents against real files in a
 * temporary home folder that each test gets fresh. Skills go in as archives, folders, single
 * files, drafts or plug-in finds; the tests then look at the disk, at the refusal or at the offer
 * that comes out. Kept skills and switches share one set of places under `data`, so a rename or
 * removal in one shows in the other. Steps within a test build on each other, so their order
 * matters.
 */
import fs from 'node:fs'
import os from 'node:os'
import path from 'node:path'
import { shippedSkillText } from '@marnu/maker-shared/shippedSkills'
import { afterEach, beforeEach, expect, it } from 'vitest'
import { createLogger } from '../foundation/logger'
import { type ZippedFile, zip } from '../foundation/zip'
import { SkillActivation } from './activation'
import { KeptSkills } from './kept'
import { OwnSkills } from './own'
import { readPackage } from './package'
import { PluginSkills } from './pluginSkills'
import { SkillError } from './refusal'
import { skillPlaces } from './skillPlaces'
import type { FindPluginSkills } from './types'

/**
 * The colon inside the description is no valid plain YAML value for a strict reader. An import has
 * to cope with it and write it back in quotes.
 */
const SKILL = '---\nname: tidy\ndescription: Tidies: all of it\nlicense: MIT\n---\nTidy up.'

let home: string
let kept: KeptSkills
let activation: SkillActivation
const at = (...names: string[]) => path.join(home, ...names)
const keptText = (name: string) => fs.readFileSync(path.join(kept.folderOf(name), 'SKILL.md'), 'utf8')

function write(place: string, text: string | Buffer): string {
  fs.mkdirSync(path.dirname(at(place)), { recursive: true })
  fs.writeFileSync(at(place), text)
  return at(place)
}

/**
 * `find` is asked again whenever plug-in skills are listed, so a test can change what is installed
 * between two calls.
 */
const pluginSkills = (find: FindPluginSkills) =>
  new PluginSkills({
    ...{ find, places: skillPlaces(at('data')), log: createLogger('skills') },
    terminalFolders: async () => [at('.claude/skills')],
  })

/**
 * Gives the failure code of a refusal. Any other error is thrown on, and so is a new one when the
 * work succeeds, so neither a crash nor a missing refusal can pass for the expected code.
 */
async function failureOf(work: Promise<unknown>): Promise<string> {
  const error = await work.then(
    () => undefined,
    (reason: unknown) => reason,
  )
  if (error instanceof SkillError) return error.refusal.failure
  throw error ?? new Error('nothing was refused')
}

beforeEach(() => {
  // The temporary folder can lie behind a link, as on macOS. Without the real path, results that
  // the code has resolved would differ from those of `at`.
  home = fs.realpathSync(fs.mkdtempSync(path.join(os.tmpdir(), 'skills-')))
  const places = skillPlaces(at('data'))
  activation = new SkillActivation(places, createLogger('skills'))
  kept = new KeptSkills({
    places,
    activation,
    // Two folders, so that the tests can block one and see what happens in the other.
    terminalFolders: async () => [at('.claude/skills'), at('.agents/skills')],
    isReserved: async (name) => name === 'shipped',
  })
})
afterEach(() => fs.rmSync(home, { recursive: true, force: true }))

const skill: ZippedFile = { name: 'tidy/SKILL.md', content: SKILL }
const zeros = Buffer.alloc(8 * 1024 * 1024)

// In the rows that start with `skill`, that entry is fine alone, so the refusal comes from what is
// added. The 1001 files include no SKILL.md and still have to give `too-large`, so the count must
// be checked before the search for a skill. `findPackageRoot` would take `__MACOSX` for a skill's
// folder, so the archive reader has to drop it earlier.
it.each<[what: string, failure: string, files: readonly ZippedFile[]]>([
  ['a name that leads out', 'unsafe', [skill, { name: 'tidy/../../x', content: '' }]],
  ['a name that leads out on Windows', 'unsafe', [skill, { name: '..\\x', content: '' }]],
  ['a whole path', 'unsafe', [skill, { name: '/etc/x', content: '' }]],
  ['a link', 'unsafe', [skill, { name: 'tidy/x', content: '/etc/passwd', mode: 0o120777 }]],
  ['names that are one on some systems', 'unsafe', [skill, { name: 'tidy/skill.MD', content: '' }]],
  ['a file that grows without end', 'too-large', [skill, { name: 'tidy/x', content: zeros }]],
  ['more files than any skill has', 'too-large', [...Array(1001).keys()].map((n) => ({ name: `${n}`, content: '' }))],
  ['two skills', 'several-skills', [skill, { name: 'other/SKILL.md', content: SKILL }]],
  ['no skill', 'no-skill', [{ name: '__MACOSX/SKILL.md', content: SKILL }]],
  ['no description', 'description', [{ name: 'SKILL.md', content: '---\nname: x\n---\nText' }]],
])('refuses an archive with %s', async (_, failure, files) => {
  expect(await failureOf(kept.importFrom(write('x.zip', await zip(files)), 'tidy', false))).toBe(failure)
  // A name that led out would have left an `x` here, beside the archive.
  expect(fs.readdirSync(home).toSorted()).toEqual(['data', 'x.zip'])
  expect(await kept.names()).toEqual([])
})

it('takes a skill from an archive, a folder or a file; what lies outside of the folder stays there', async () => {
  const script = { name: 'tidy/scripts/run.sh', content: 'echo', mode: 0o100755 }
  await kept.importFrom(write('x.zip', await zip([skill, script])), 'from-zip', false)
  // All three execute bits must survive: 0o755 & 0o111 is 0o111.
  expect(fs.statSync(path.join(kept.folderOf('from-zip'), 'scripts/run.sh')).mode & 0o111).toBe(0o111)
  // Strict readers take the head as well now.
  expect(keptText('from-zip')).toBe(
    '---\nname: from-zip\ndescription: "Tidies: all of it"\nlicense: MIT\n---\n\nTidy up.\n',
  )
  await kept.importFrom(write('folder/tidy.md', SKILL), 'from-file', false)
  // The lower-case file name counts as well, since `isSkillFile` ignores case.
  write('tidy/skill.md', SKILL)
  write('secret', 'secret')
  await kept.importFrom(at('tidy'), 'from-folder', false)
  // The link is added only after the import, which would otherwise be refused too. It leads to
  // `secret`, outside of the skill's folder.
  fs.symlinkSync(at('secret'), at('tidy/notes.md'))
  expect(await failureOf(readPackage(at('tidy')))).toBe('unsafe')
  expect(await failureOf(kept.importFrom(at('folder/tidy.md'), '../../x', false))).toBe('name')
  expect(await failureOf(kept.importFrom(at('folder/tidy.md'), 'shipped', false))).toBe('taken')
  expect((await kept.names()).toSorted()).toEqual(['from-file', 'from-folder', 'from-zip'])
})

it('leaves the skill as it was when an update fails, and replaces changes only when told to', async () => {
  const source = write('tidy/SKILL.md', SKILL)
  await kept.importFrom(at('tidy'), 'tidy', false)
  // The bracket is never closed, so the head can't be parsed and `readPackage` refuses before the
  // kept files are touched.
  fs.writeFileSync(source, '---\n: [\n---\n')
  expect(await failureOf(kept.update('tidy', false))).toBe('damaged')
  expect(keptText('tidy')).toContain('Tidy up.')

  fs.writeFileSync(source, SKILL.replace('Tidy up.', 'Tidy well.'))
  await kept.update('tidy', false)
  expect(keptText('tidy')).toContain('Tidy well.')
  // From here on the kept text differs from what was imported, so an update without force is
  // refused.
  await kept.save('tidy', { name: 'tidy', description: 'Tidies', instructions: 'My way.' })
  expect(await failureOf(kept.update('tidy', false))).toBe('changed-here')
  expect(keptText('tidy')).toContain('My way.')
  await kept.update('tidy', true)
  expect(keptText('tidy')).toContain('Tidy well.')

  // The app was killed between the two steps that put a new state in place of the old one.
  fs.renameSync(kept.folderOf('tidy'), kept.folderOf('.old-tidy'))
  // A new state that was never put in place. `repair` has to drop it and give `.old-tidy` its name
  // back.
  fs.mkdirSync(kept.folderOf('.new-1'))
  await kept.repair()
  expect(keptText('tidy')).toContain('Tidy well.')
  expect(fs.readdirSync(path.dirname(kept.folderOf('tidy')))).toEqual(['tidy'])
})

it('takes away the links that it has made, and no others', async () => {
  const draft = { name: 'tidy', description: 'Tidies', instructions: 'Tidy up.' }
  await kept.create(draft)
  const mine = write('.agents/skills/tidy/SKILL.md', SKILL)
  expect(await failureOf(kept.setInTerminals('tidy', true))).toBe('in-the-way')
  // The second folder was blocked, so the first must have no link either: it is both or none.
  expect([fs.existsSync(at('.claude/skills/tidy')), fs.existsSync(mine)]).toEqual([false, true])

  fs.rmSync(at('.agents/skills/tidy'), { recursive: true })
  await kept.setInTerminals('tidy', true)
  write('.agents/skills/look/SKILL.md', SKILL)
  // A new name needs new links, and the user's own `look` is in their way. The whole rename is
  // refused, so the skill keeps its old name.
  expect(await failureOf(kept.save('tidy', { ...draft, name: 'look' }))).toBe('in-the-way')
  expect(await kept.names()).toEqual(['tidy'])
  fs.rmSync(at('.agents/skills/look'), { recursive: true })
  await kept.save('tidy', { ...draft, name: 'order' })
  expect(fs.readFileSync(at('.claude/skills/order/SKILL.md'), 'utf8')).toContain('Tidy up.')
  expect(fs.readdirSync(at('.agents/skills'))).toEqual(['order'])

  // The user has put another one there since.
  fs.unlinkSync(at('.agents/skills/order'))
  // `secret` doesn't exist in this test, so the link leads nowhere. That is why it is checked with
  // `readlinkSync`, which doesn't follow it.
  fs.symlinkSync(at('secret'), at('.agents/skills/order'))
  await kept.remove('order')
  expect(fs.readdirSync(at('.claude/skills'))).toEqual([])
  expect(fs.readlinkSync(at('.agents/skills/order'))).toBe(at('secret'))
})

it('switches a skill off by whatever way it is found, also after it got another name', async () => {
  write('.agents/skills/look/SKILL.md', SKILL)
  fs.mkdirSync(at('.claude/skills'), { recursive: true })
  const link = at('.claude/skills/look')
  fs.symlinkSync(at('.agents/skills/look'), link)
  // The last argument names both ways to the skill, and both are recorded as off.
  await activation.setEnabled(link, false, [link, at('.agents/skills/look')])
  expect(activation.switchedOff()).toEqual([at('.agents/skills/look'), link])
  // The link leads to another skill now.
  fs.unlinkSync(link)
  fs.symlinkSync(at('.agents'), link)
  // The record for the link no longer counts, as it was made for another target. The real folder
  // stays off.
  expect(activation.switchedOff()).toEqual([at('.agents/skills/look')])

  const draft = { name: 'tidy', description: 'Tidies', instructions: 'Tidy up.' }
  await kept.create(draft)
  await activation.setEnabled(kept.folderOf('tidy'), false)
  await kept.save('tidy', { ...draft, name: 'order' })
  expect(activation.reader()(kept.folderOf('order'))).toBe(false)
  await kept.remove('order')
  await kept.create({ ...draft, name: 'order' })
  // Removal also forgets the switch, so a new skill of the same name starts enabled.
  expect(activation.reader()(kept.folderOf('order'))).toBe(true)
})

it('keeps a skill of a project switched off in the worktrees of the project, and in no other', async () => {
  const worktree = at('app/.marnu-worktrees/one')
  // The same skill stands in the project and in its worktree, but only the project's copy is
  // switched off below.
  for (const root of [at('app'), worktree]) write(path.relative(home, `${root}/.agents/skills/look/SKILL.md`), SKILL)
  await activation.setEnabled(at('app/.agents/skills/look'), false)
  const hubAddress = () => null
  const own = new OwnSkills({
    kept,
    ofPlugins: pluginSkills(async () => []),
    activation,
    builtIn: [],
    plugin: at('plugin'),
    hubAddress,
    log: createLogger('skills'),
  })
  const off = at('app/.agents/skills/look')
  // The path relative to `app`, `.agents/skills/look`, is put below the worktree's root. A
  // worktree of `other` gets no such copy, because the folder isn't within its project.
  expect((await own.offer(worktree)).switchedOff).toEqual([off, `${worktree}/.agents/skills/look`])
  expect((await own.offer(at('other/.marnu-worktrees/one'))).switchedOff).toEqual([off])
})

it('keeps the skills of a plug-in in one place for all its versions, and takes all back once it is gone', async () => {
  // Both versions share the key and differ only in `source`, as after an update of the plug-in.
  const version = (name: string, text: string) => {
    write(`${name}/skills/look/SKILL.md`, `---\nname: look\ndescription: Looks\n---\n${text}`)
    return { key: '_root__eyes--x', plugin: 'Eyes', name: 'look', source: at(name, 'skills/look') }
  }
  let installed = [version('one', 'First')]
  const ofPlugins = pluginSkills(async () => installed)
  const own = new OwnSkills({
    ...{ kept, ofPlugins, activation, builtIn: [], plugin: at('plugin'), log: createLogger('skills') },
    hubAddress: () => null,
  })
  const read = (folder = '') => fs.readFileSync(path.join(folder, 'SKILL.md'), 'utf8')
  const [first] = (await own.offer()).skills
  expect(first).toMatchObject({ name: 'look', description: 'Looks', plugin: 'Eyes' })
  await activation.setEnabled(first?.folder ?? '', false)

  installed = [version('two', 'Second')]
  // The switch belongs to the folder, which stays the same across versions, so the new version is
  // still off.
  expect((await own.offer()).skills).toEqual([])
  await activation.setEnabled(first?.folder ?? '', true)
  const [second] = (await own.offer()).skills
  expect(second?.folder).toBe(first?.folder)
  expect(read(second?.folder)).toContain('Second')

  // A terminal has it where the user wants that, and the agents of the app find it there, too.
  await ofPlugins.setInTerminals(second?.folder ?? '', true)
  expect(read(at('.claude/skills/look'))).toContain('Second')
  expect((await own.offer()).skills).toEqual([])
  await kept.create({ name: 'look', description: 'Mine', instructions: 'Mine' })
  // The user's own skill takes the name: `list` passes the names in use to the plug-in skills, and
  // the one from the plug-in drops out.
  expect((await own.list()).map(({ origin }) => origin)).toEqual(['app'])

  installed = []
  // Called for its effect: listing is when the plug-in skills notice that nothing is installed and
  // clear their folder and link.
  await own.list()
  expect(fs.existsSync(at('.claude/skills/look'))).toBe(false)
  expect(fs.existsSync(second?.folder ?? '')).toBe(false)
})

it('tells users in their language what the skills of the app do', () => {
  const names = fs.readdirSync(path.resolve(import.meta.dirname, '../../../resources/skills'))
  // Compares the names left over, not a count, so a failure shows which skills lack a text.
  expect(names.filter((name) => !shippedSkillText(name))).toEqual([])
})
