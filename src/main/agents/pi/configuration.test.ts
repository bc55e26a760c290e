/*
 * Exercises how pi is set up for a run: the settings text built for it, the user's own
 * instructions, the configuration home made for a process, and the trust that a project folder
 * needs. The tests work on real files under one temporary root, since links, owner files and
 * changes on disk are what they are about. The trust tests follow one cycle: write something, see
 * whether mustAsk notices it, answer through open, then look at mustAsk and isTrusted again. Each
 * of them keeps its trust data in a folder of its own, so that no answer carries over to another
 * test.
 */
import { randomUUID } from 'node:crypto'
import fs from 'node:fs'
import os from 'node:os'
import path from 'node:path'
import { setTimeout as wait } from 'node:timers/promises'
import { afterAll, describe, expect, it } from 'vitest'
import { until } from '../../../../e2e/support/app'
import { createFolderTrust, type FolderTrust } from '../shared/folderTrust'
import {
  createLocalConfigHome,
  readLocalConfigHomeOwner,
  registerLocalConfigHome,
  scheduleStaleLocalConfigHomeSweep,
} from './configHome'
import { PiFolder } from './folder'
import { readPiGlobalContext } from './globalContext'
import { buildPiSettingsJsonContent, mergePiUserSettingsPassthrough } from './settingsFile'

const root = fs.mkdtempSync(path.join(os.tmpdir(), 'marnu-pi-'))
afterAll(() => fs.rmSync(root, { recursive: true }))
const log = { debug: () => undefined }

describe('the settings of a run', () => {
  // Leaves out what is undefined, so that the builder sees a missing key. The result is undefined
  // when the settings have no compaction part.
  const reserveOf = (contextWindow: number, thresholdPct?: number, workingContextWindow?: number) =>
    JSON.parse(
      buildPiSettingsJsonContent({
        contextWindow,
        ...(thresholdPct !== undefined && { thresholdPct }),
        ...(workingContextWindow !== undefined && { workingContextWindow }),
      }),
    ).compaction?.reserveTokens

  // With 80 percent of 200,000 tokens to be used, 40,000 stay free. Held to 100,000 without a
  // percentage, 110,000 stay free, so compaction begins at 90,000, below the held size. At 100
  // percent one token is still kept, not zero. A working size of 900,000 can't widen a window of
  // 100,000: the result is the plain 20 percent. An unknown window of 0 gets a reserve only when a
  // percentage is given.
  it.each([
    [200_000, 80, undefined, 40_000],
    [200_000, undefined, 100_000, 110_000],
    [0, 50, undefined, 64_000],
    [0, undefined, undefined, undefined],
    [200_000, 100, undefined, 1],
    [100_000, 80, 900_000, 20_000],
  ])('in a window of %s, at %s percent, held to %s, keep %s tokens free', (window, pct, working, reserve) => {
    expect(reserveOf(window, pct, working)).toBe(reserve)
  })

  it("take over the user's own, but nothing that the app has set", () => {
    const ours = buildPiSettingsJsonContent({ contextWindow: 0 })
    // The texts are looked through in order, key by key: npmCommand comes from the first, while
    // its blank shellPath is passed over and the third supplies one. The text that isn't JSON is
    // skipped without an error, and neither theme nor transport gets through.
    const passed = mergePiUserSettingsPassthrough(
      ours,
      '{"npmCommand":["pnpm"],"shellPath":" ","theme":"dark","transport":"websocket"}',
      'no json',
      '{"npmCommand":["bun",1],"shellPath":"/bin/zsh"}',
    )
    expect(JSON.parse(passed)).toEqual({ ...JSON.parse(ours), npmCommand: ['pnpm'], shellPath: '/bin/zsh' })
    // An empty command counts as none, and with nothing to add the text comes back exactly as it
    // was.
    expect(mergePiUserSettingsPassthrough(ours, '{"npmCommand":[]}')).toBe(ours)
  })
})

it("goes on without those of the user's instructions that can't be read", async () => {
  const home = fs.mkdtempSync(path.join(root, 'user-'))
  // Each link points to its own name, so reading it fails with a loop error. Unlike a file without
  // read permission, this also fails for a superuser.
  for (const name of ['AGENTS.md', 'SYSTEM.md']) fs.symlinkSync(name, path.join(home, name))
  fs.writeFileSync(path.join(home, 'CLAUDE.md'), 'Be kind.')
  const unread: unknown[] = []
  const texts = await readPiGlobalContext(home, { warn: (_, details) => unread.push(details) })
  expect(texts).toEqual({ 'CLAUDE.md': 'Be kind.' })
  // Each unreadable file is reported once; files that are simply missing would give no texts
  // either, but this count shows that the two were tried.
  expect(unread).toHaveLength(2)
})

describe('the configuration home of a process', () => {
  it('belongs to one session and is gone with it', async () => {
    const home = await createLocalConfigHome(root, 'session', { 'a.json': '{}' }, log)
    expect(readLocalConfigHomeOwner(home.path)).toMatchObject({ ownerPid: process.pid })
    // The right name but a second session: the owner file exists already and must not be
    // overwritten.
    await expect(registerLocalConfigHome(home.path, 'other', path.basename(home.path))).rejects.toThrow('EEXIST')
    // Here the name doesn't match the folder, which is refused before the existing owner file
    // comes into play.
    await expect(registerLocalConfigHome(home.path, 'other', 'pi-other')).rejects.toThrow('runtime identity')
    const owner = path.join(home.path, '.marnu-owner.json')
    // Trailing spaces leave the JSON valid, so only the length of 1025 can make the owner
    // unreadable. An owner file beyond the limit counts as none.
    fs.writeFileSync(owner, fs.readFileSync(owner, 'utf8').padEnd(1025))
    expect(readLocalConfigHomeOwner(home.path)).toBeUndefined()
    await home.remove()
    expect(fs.existsSync(home.path)).toBe(false)
  })

  it('is removed later when its app has crashed, and only then', async () => {
    const live = await createLocalConfigHome(root, 'live', {}, log)
    const directoryName = `pi-${randomUUID()}`
    // The sweep looks where real homes are made, so the abandoned one is put beside the live one
    // and named in the same way.
    const left = path.join(path.dirname(live.path), directoryName)
    fs.mkdirSync(left)
    // One above 4,194,304, the highest limit for process ids on Linux, so no running process can
    // be mistaken for the owner.
    const nobody = 2 ** 22 + 1
    const owner = { version: 1, ownerPid: nobody, createdAt: 1, directoryName }
    fs.writeFileSync(path.join(left, '.marnu-owner.json'), JSON.stringify(owner))
    scheduleStaleLocalConfigHomeSweep(root, log)
    // The sweep is only scheduled by the call above, so its effect has to be waited for.
    await until('the sweep', async () => !fs.existsSync(left))
    // Its owner is this very process, which still runs.
    expect(fs.existsSync(live.path)).toBe(true)
    await live.remove()
  })
})

/**
 * Both homes lie under the temporary root, so that the real configuration of whoever runs the
 * tests has no influence.
 */
const openFolder = (workingDir: string, trust: FolderTrust) =>
  new PiFolder({ workingDir, trust, homes: { user: root, pi: path.join(root, 'pi-home') } })

it('a project asks for its programs again when one of them has changed, however it is written', async () => {
  const folder = path.join(root, 'project')
  fs.mkdirSync(path.join(folder, '.pi'), { recursive: true })
  const trust = createFolderTrust(path.join(root, 'data'))
  const project = openFolder(folder, trust)
  expect(project.mustAsk()).toBe(false)
  // The order matters, as files stay in place for the entries after them. Settings first name a
  // package or a path, then the files behind it are written and changed: "../tools" is taken from
  // .pi and so means the project's own tools folder. The package "needed" is named nowhere, yet
  // counts because it lies among the installed ones. A string in place of a list is read letter by
  // letter, so "xy" makes y/index.js count.
  const changes: [string, string][] = [
    ['extensions/tool/index.ts', 'export default () => {}'],
    ['extensions/tool/helper.js', '1'],
    ['extensions/tool/helper.js', '2'],
    ['extensions/tool/node_modules/left/run.sh', 'echo 1'],
    ['extensions/tool/node_modules/left/run.sh', 'echo 2'],
    ['mcp.json', '\uFEFF{"mcpServers":{"files":{"command":"npx","args":["files"]}}}'],
    ['settings.json', '{"packages":["npm:pi-thing",{"source":"../tools"}]}'],
    ['../tools/index.js', '1'],
    ['../tools/index.js', '2'],
    ['npm/node_modules/pi-thing/index.js', '1'],
    ['npm/node_modules/pi-thing/index.js', '2'],
    ['npm/node_modules/needed/lib/index.js', '1'],
    ['npm/node_modules/needed/lib/index.js', '2'],
    ['settings.json', '{"extensions":[" file://FOLDER/late.js"],"packages":["git:host.org/me/tool"]}'],
    ['../late.js', '1'],
    ['git/host.org/me/tool/index.js', '1'],
    ['settings.json', '{"packages":"xy"}'],
    ['y/index.js', '1'],
    ['settings.json', '{"skills":{"customDirectories":["../skills"]}}'],
  ]
  for (const [name, content] of changes) {
    const file = path.join(folder, '.pi', name)
    fs.mkdirSync(path.dirname(file), { recursive: true })
    // As Git does it, and not in the same moment as the last change.
    await wait(10)
    fs.rmSync(file, { force: true })
    // Only the entry with a file URL contains FOLDER; it needs the absolute path, which isn't
    // known before the run.
    fs.writeFileSync(file, content.replace('FOLDER', folder))
    // The name is compared along with the result, so that a failure tells which change went
    // unnoticed.
    expect([name, project.mustAsk()]).toEqual([name, true])
    const { isTrusted } = await project.open(async () => ({ kind: 'folder_trust', behavior: 'allow' }))
    expect(isTrusted).toBe(true)
    // Must be settled again here, or the next entry would find a question that was left over from
    // this one.
    expect([project.mustAsk(), project.isTrusted()]).toEqual([false, true])
  }
})

it('what changes while the question stands is asked about, too', async () => {
  const folder = path.join(root, 'changing')
  const write = (content: string) => fs.writeFileSync(path.join(folder, '.pi/extensions/tool.js'), content)
  fs.mkdirSync(path.join(folder, '.pi/extensions'), { recursive: true })
  write('1')
  let asked = 0
  const { isTrusted } = await openFolder(folder, createFolderTrust(path.join(root, 'changing-data'))).open(async () => {
    asked += 1
    // The first answer is given for content that has just been replaced. Accepting it would let
    // '2' run although only '1' was asked about, so open has to ask again, and the second answer
    // is the one that counts.
    if (asked === 1) write('2')
    return { kind: 'folder_trust', behavior: asked === 1 ? 'allow' : 'deny' }
  })
  expect([asked, isTrusted]).toEqual([2, false])
})

it('settings that lead to a device keep nobody waiting', () => {
  const folder = path.join(root, 'endless')
  fs.mkdirSync(path.join(folder, '.pi'), { recursive: true })
  // Reading this device never ends. As mustAsk is synchronous, such a read would block the whole
  // process, and no time limit of the test could break it off.
  fs.symlinkSync('/dev/zero', path.join(folder, '.pi/settings.json'))
  expect(openFolder(folder, createFolderTrust(path.join(root, 'endless-data'))).mustAsk()).toBe(false)
})

it('instructions that only pi would read are asked about once', async () => {
  const folder = path.join(root, 'instructed')
  const write = (name: string) => {
    fs.mkdirSync(path.dirname(path.join(folder, name)), { recursive: true })
    fs.writeFileSync(path.join(folder, name), 'Do it.')
  }
  const project = openFolder(folder, createFolderTrust(path.join(root, 'instructed-data')))
  // Skills in .agents raise no question, and neither does the empty .pi/skills made next. The
  // first skill inside .pi does.
  write('.agents/skills/shared/SKILL.md')
  fs.mkdirSync(path.join(folder, '.pi/skills'), { recursive: true })
  expect(project.mustAsk()).toBe(false)
  write('.pi/skills/tidy/SKILL.md')
  expect([project.mustAsk(), project.isTrusted()]).toEqual([true, false])
  await project.open(async () => ({ kind: 'folder_trust', behavior: 'allow' }))
  // The approval covers the project's skills as a kind, not their content: a further one is
  // accepted unasked. SYSTEM.md below is of another kind and brings the question back.
  write('.pi/skills/other/SKILL.md')
  expect([project.mustAsk(), project.isTrusted()]).toEqual([false, true])
  write('.pi/SYSTEM.md')
  expect(project.mustAsk()).toBe(true)
})

it('an extension that is too large to be compared is asked for again with each process', async () => {
  const folder = path.join(root, 'large-project')
  const files = path.join(folder, '.pi/extensions/tool')
  fs.mkdirSync(files, { recursive: true })
  // Counting from 0 to 2000 makes 2001 files, one more than ContentMarks takes. They are empty, so
  // it is their number and not their size that exceeds the limit.
  for (let count = 0; count <= 2000; count++) fs.writeFileSync(path.join(files, `${count}.js`), '')
  const trust = createFolderTrust(path.join(root, 'large-data'))
  const asked: boolean[] = []
  const project = openFolder(folder, trust)
  for (const behavior of ['allow', 'allow', 'deny', 'allow'] as const) {
    const { isTrusted } = await project.open(async () => {
      asked.push(behavior === 'allow')
      return { kind: 'folder_trust', behavior }
    })
    // In the fourth round nobody is asked, so the last entry is still the refusal from the third,
    // and the 'allow' that stood ready has no effect.
    expect([isTrusted, project.isTrusted()]).toEqual([asked.at(-1), asked.at(-1)])
  }
  // A refusal lasts.
  expect(asked).toEqual([true, true, false])
  // Neither approval was stored, since there is no mark to compare later content with; the refusal
  // needs none and is kept.
  expect(trust.list()).toMatchObject([{ allowed: [], refused: [{ name: 'extension' }] }])
})
