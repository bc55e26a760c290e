/*
 * Runs the forge against real temporary folders and real installations; only the log, the picture
 * converter and the user's answer are made up. Each test calls open for a fresh set, scaffolds a
 * plug-in there and then packs, installs or executes it. The last two tests hold the written guide
 * against the validators and the sources. Paths such as resources/forge are relative, so the tests
 * must be started from the project's top folder.
 */
import { spawn } from 'node:child_process'
import fs from 'node:fs'
import path from 'node:path'
import { createInterface } from 'node:readline'
import vm from 'node:vm'
import type { GhostConsentRequest } from '@marnu/maker-shared/ghosts/permissions'
import { afterEach, expect, test } from 'vitest'
import { makeTestDir } from '../../foundation/testProcesses'
import { createGhostInstallations } from '../installed'
import { validateGhostLocale } from '../manifest/locales'
import { validateGhostManifest } from '../manifest/validate'
import { openGhostPackage } from '../packages'
import { FORGE_TEMPLATES, type ForgeInstallTask } from '../types'
import { createGhostForge } from '.'
import { packGhostDirToFile } from './pack'

const log = { debug() {}, info() {}, warn() {}, error() {} } as never
/**
 * Filled by open and callTool. Emptying it with splice makes each cleanup run once, also after a
 * test that failed halfway.
 */
const ends: (() => unknown)[] = []
afterEach(() => {
  for (const end of ends.splice(0)) end()
})

async function open() {
  // Links in the temporary path are resolved, because tests compare results with paths joined onto
  // root.
  const [root, ownerDir] = [fs.realpathSync(makeTestDir()), makeTestDir()]
  ends.push(() => [root, ownerDir].map((dir) => fs.rmSync(dir, { recursive: true, force: true })))
  const installations = await createGhostInstallations({
    ...{ ownerDir, log, language: () => 'en', stop: async () => {}, removeData: async () => {} },
  })
  // Collects the questions of all tasks made by this open, so a test that wants to see just one
  // has to empty it first.
  const asked: Omit<GhostConsentRequest, 'requestId'>[] = []
  const forge = createGhostForge({
    ...{ installations, log, resourcesDir: path.resolve('resources/forge') },
    // Stands for the real converter: a file that reads "a picture" becomes "an icon", and anything
    // else counts as no picture.
    toIcon: async (picture) => (String(picture) === 'a picture' ? Buffer.from('an icon') : undefined),
  })
  // The question is recorded before the answer, so a task that declines still shows what was
  // asked.
  const task = (isAgreed = true): ForgeInstallTask => ({
    async prompt(request) {
      asked.push(request)
      return isAgreed
    },
    assertCurrent: async () => {},
  })
  return { root, folder: path.join(root, 'mine'), installations, forge, asked, task }
}

/** Runs the logic as the app does, with its program behind "marnu.node". */
async function callTool(dir: string, tool: string, args: object): Promise<unknown> {
  const { node } = JSON.parse(fs.readFileSync(path.join(dir, 'ghost.json'), 'utf8'))
  // Only templates whose manifest has a "node" part start a process; for the others program stays
  // undefined and the steps that depend on it are skipped.
  const program = node && spawn(process.execPath, [path.join(dir, node.entry)])
  ends.push(() => program?.kill())
  // One iterator serves the whole life of the process. Answers are matched to questions by order
  // alone, so each ask must be awaited before the next.
  const answers = program && createInterface({ input: program.stdout })[Symbol.asyncIterator]()
  const ask = async (line: string) => {
    program.stdin.write(`${line}\n`)
    return JSON.parse((await answers.next()).value)
  }
  // These are the JSON-RPC codes for a parse error and an unknown method. The broken line has no
  // id to repeat, hence null. The same process is used again afterwards, which shows that neither
  // fault brings it down.
  if (program) expect(await ask('{broken')).toMatchObject({ id: null, error: { code: -32700 } })
  if (program) expect(await ask('{"id":7,"method":"none"}')).toMatchObject({ id: 7, error: { code: -32601 } })
  // Settles with the first message that the plug-in sends. If it sends none, the test runs into
  // its time limit.
  return new Promise((resolve) => {
    const marnu = {
      // The call is delivered the moment main.js registers its listener, not later.
      onHostMessage: (hear: (message: object) => unknown) => void hear({ type: 'tool-call', callId: 'c', tool, args }),
      send: async (message: unknown) => resolve(message),
      node: {
        // The answer is spread last, so an "ok" of its own would win over the true given here.
        request: async (request: object) => ({ ok: true, ...(await ask(JSON.stringify({ id: 1, ...request }))) }),
      },
    }
    // The script sees "marnu" and the language's own globals, but no require or process; a
    // template that leaned on Node here would fail.
    vm.runInNewContext(fs.readFileSync(path.join(dir, 'main.js'), 'utf8'), { marnu })
  })
}

// All three get the text "hello there": the first counts 2 words, the others give it back, one
// directly and one wrapped as MCP content.
test.each([
  ['agent-action', 'count_words', { words: 2 }],
  ['node-json-rpc', 'node_echo', { text: 'hello there' }],
  ['node-mcp', 'echo_via_mcp', { mcpResult: { content: [{ type: 'text', text: 'hello there' }] } }],
] as const)('what "%s" begins with works at once', async (template, tool, result) => {
  const { forge, folder, root } = await open()
  expect(await forge.scaffold(folder, root, { id: 'mine', name: 'Mine', template })).toMatchObject({ ok: true })
  expect(await callTool(folder, tool, { text: 'hello there' })).toMatchObject({ ok: true, result })
})

test('each version that an agent has made is installed once the user agrees to it', async () => {
  const { forge, folder, root, installations, asked, task } = await open()
  // Each template gets its own folder and its own name as id, so the installs don't update one
  // another.
  for (const template of FORGE_TEMPLATES) {
    const place = path.join(root, template)
    await forge.scaffold(place, root, { id: template, name: 'x', template })
    expect(await forge.install(place, root, task())).toMatchObject({ ok: true, id: template })
  }
  await forge.scaffold(folder, root, { id: 'mine', name: 'Mine', template: 'agent-action' })
  // A first install that is declined must leave nothing behind.
  expect(await forge.install(folder, root, task(false))).toMatchObject({ errorCode: 'MUTATION_CANCELLED' })
  expect(installations.find('_root__mine')).toBeUndefined()
  await forge.install(folder, root, task())

  // The same rights, other work: nobody knows what the agent has written.
  fs.appendFileSync(path.join(folder, 'main.js'), '// more')
  // Cleared so that the comparison below sees only the question about the changed files.
  asked.length = 0
  const { revision } = installations.find('_root__mine') ?? {}
  expect(await forge.install(folder, root, task(false))).toMatchObject({ errorCode: 'MUTATION_CANCELLED' })
  expect(installations.find('_root__mine')?.revision).toBe(revision)
  // No right was added, yet the user was asked; an update from an agent must not slip through for
  // want of new rights.
  expect(asked).toMatchObject([{ initiator: 'agent', origin: 'agent-forge', facts: { kind: 'update', added: [] } }])
  expect(await forge.install(folder, root, task())).toMatchObject({ ok: true })

  // The task is over before the question, and the rejection must come back as a result, not as a
  // thrown error.
  const gone = { ...task(), assertCurrent: () => Promise.reject(new Error('over')) }
  expect(await forge.install(folder, root, gone)).toMatchObject({ ok: false })
})

test('packs a plug-in as it lies there, beside what was packed before', async () => {
  const { forge, root } = await open()
  // Folder and root are the same here, so the packages land inside the very folder that is packed.
  await forge.scaffold(root, root, { id: 'mine', name: 'Mine' })
  const first = await forge.pack(root, root)
  expect(first).toMatchObject({ ok: true, marnuPath: path.join(root, 'mine-0.1.0.marnu') })
  expect(await forge.pack(root, root)).toMatchObject({ marnuPath: path.join(root, 'mine-0.1.0-2.marnu') })
  const { files, manifest } = await openGhostPackage(path.join(root, 'mine-0.1.0-2.marnu'))
  // The first package lay in the folder when the second was made, and must not be among its files.
  expect([manifest.id, ...files.map((file) => file.path).toSorted()]).toEqual([
    ...['mine', 'assets/icon.png', 'ghost.json', 'main.js'],
  ])
  const taken = path.join(root, 'taken')
  fs.writeFileSync(taken, 'mine')
  // An existing file must survive with its content when it is named as the target.
  expect(await packGhostDirToFile(root, taken)).toMatchObject({ ok: false, errorCode: 'INTERNAL' })
  expect(fs.readFileSync(taken, 'utf8')).toBe('mine')
})

test('a picture becomes the icon, and the plug-in names it', async () => {
  const { forge, root, folder } = await open()
  await forge.scaffold(folder, root, { id: 'mine', name: 'Mine' })
  const manifest = path.join(folder, 'ghost.json')
  // This manifest names no icon, so packing has to add the entry itself.
  fs.writeFileSync(manifest, JSON.stringify({ schemaVersion: 3, id: 'mine', name: 'Mine', version: '1.0.0' }))
  fs.writeFileSync(path.join(root, 'cat.jpg'), 'a picture')
  expect(await forge.pack(folder, root, path.join(root, 'cat.jpg'))).toMatchObject({ ok: true })
  expect(JSON.parse(fs.readFileSync(manifest, 'utf8')).icon).toBe('assets/icon.png')
  expect(fs.readFileSync(path.join(folder, 'assets/icon.png'), 'utf8')).toBe('an icon')
  // ghost.json is no picture to the converter above, so packing fails.
  expect(await forge.pack(folder, root, manifest)).toMatchObject({ ok: false })
})

test('tells the agent what it has to put right', async () => {
  const { forge, root, folder, task } = await open()
  expect(await forge.scaffold(folder, root, { id: 'Not an id', name: 'x' })).toMatchObject({ ok: false })
  // The bad id has to be caught before anything is written, even the folder.
  expect(fs.existsSync(folder)).toBe(false)
  await forge.scaffold(folder, root, { id: 'mine', name: 'Mine' })
  expect(await forge.scaffold(folder, root, { id: 'other', name: 'x' })).toMatchObject({
    errorCode: 'FOLDER_NOT_EMPTY',
  })
  // The manifest points to a manual that was never made; the agent must learn which file is
  // missing.
  const manual = { items: [{ name: 'All', description: 'All of it', dir: 'manual' }] }
  const declared = { schemaVersion: 3, id: 'mine', name: 'Mine', version: '1.0.0', manual }
  fs.writeFileSync(path.join(folder, 'ghost.json'), JSON.stringify(declared))
  const message = expect.stringContaining('manual/MANUAL.md is missing')
  expect(await forge.install(folder, root, task())).toMatchObject({ errorCode: 'GHOST_FILE_INVALID', message })
})

const guide = fs.readFileSync('resources/forge/guide.md', 'utf8')

test('what the guide shows of ghost.json is taken as it stands there', () => {
  const examples = [...guide.matchAll(/```json\n([^`]*)```/g)].map(([, text = '']) => text)
  // The first example must be a whole manifest. Later ones are fragments laid over it, with braces
  // added where they lack them, or a locale, recognised by "labels" and checked against that
  // manifest.
  const [whole = ''] = examples
  const manifest = JSON.parse(whole)
  const faults = examples.flatMap((text) => {
    if (text.includes('"labels"')) {
      const read = validateGhostLocale(JSON.parse(text), manifest)
      return read.ok ? [] : [read.reason]
    }
    const part = text.startsWith('{') ? JSON.parse(text) : JSON.parse(`{${text}}`)
    const read = validateGhostManifest({ ...manifest, ...part })
    return read.ok ? [] : [`${read.reason} in ${text}`]
  })
  // Without this, a guide whose examples the pattern no longer finds would pass with an empty list
  // of faults.
  expect(examples.length).toBeGreaterThan(5)
  expect(faults).toEqual([])
})

test('the guide tells of every request that a plug-in can make', () => {
  const folder = 'src/main/ghosts'
  // The pattern allows one dot in a path, which leaves out names such as forge.test.ts.
  const sources = fs
    .readdirSync(folder, { recursive: true, encoding: 'utf8' })
    .filter((name) => /^[^.]+\.ts$/.test(name))
  // Finds only names written as literals in single quotes right inside slots.add; one passed
  // through a variable would go unnoticed.
  const requests = sources.flatMap((name) =>
    [...fs.readFileSync(path.join(folder, name), 'utf8').matchAll(/slots\.add\(\s*'([\w-]+)'/g)].map(
      ([, type]) => type,
    ),
  )
  // Comparing the list with an empty one makes a failure name the requests that the guide leaves
  // out.
  expect(requests.filter((type) => !guide.includes(`'${type}'`) && !guide.includes(`\`${type}\``))).toEqual([])
})
