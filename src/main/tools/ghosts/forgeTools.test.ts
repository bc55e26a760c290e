import fs from 'node:fs'
import path from 'node:path'
import type { TurnRights } from '@marnu/maker-shared/authority'
import type { GhostManifest } from '@marnu/maker-shared/ghosts/manifest'
import { describeGhostUpdate, evaluateGhostInstallConsent } from '@marnu/maker-shared/ghosts/permissions'
import type { InteractionDecision, PermissionRequest } from '@marnu/maker-shared/interactions'
import { Client } from '@modelcontextprotocol/sdk/client/index.js'
import { InMemoryTransport } from '@modelcontextprotocol/sdk/inMemory.js'
import { afterEach, expect, test } from 'vitest'
import { createHostTexts } from '../../foundation/hostTexts'
import { makeTestDir } from '../../foundation/testProcesses'
import type { ForgeInstallTask, GhostForge } from '../../ghosts/types'
import type { ConsentDeps, ToolResult } from '../framework'
import { extractForgeGuideSection } from './forgeGuide'
import { startGhostTools } from './ghostTools.testing'
import { buildGhostInstallConsentInteraction } from './installConsent'

const GUIDE = `How it is done.

## 1 Begin

First.

## 4.7 Network requests

Ask.

## 5 Network panels

Look.
`

const dirs: string[] = []
// `splice(0)` empties the list while it hands over the folders, so the next test doesn't remove
// them again.
afterEach(() => {
  for (const dir of dirs.splice(0)) fs.rmSync(dir, { recursive: true, force: true })
})

/**
 * What a scene leaves out is permissive: a local session outside plan mode, the user's own turn
 * with leave to edit, and a yes to each question. A test names only what it wants to differ.
 */
interface Scene {
  readonly session?: object
  readonly rights?: Partial<TurnRights>
  readonly answer?: InteractionDecision
  readonly install?: (task: ForgeInstallTask) => Promise<unknown>
}

const FACTS = evaluateGhostInstallConsent(null, { schemaVersion: 3, id: 'mine', name: 'Mine', version: '1.0.0' })

async function open({ session, rights, answer, install }: Scene = {}) {
  const workingDir = fs.realpathSync(makeTestDir())
  dirs.push(workingDir)
  const asked: PermissionRequest[] = []
  const done: string[] = []
  const consent = {
    // The same row answers whatever query comes, and `session` is spread last so that it can
    // override a field such as `host`.
    captureOwner: () => ({
      db: { queryOne: async () => ({ host: null, mode: 'acceptEdits', planning: 0, ...session }) },
    }),
    questions: {
      async ask(_: string, request: PermissionRequest) {
        // Noted before the answer is given, so a question that is denied counts too.
        asked.push(request)
        return answer ?? { kind: 'permission', behavior: 'allow' }
      },
      dismiss() {},
    },
    rightsOf: () => ({ trust: 'own', reach: 'acceptEdits', instanceId: 'i', turn: 1, ...rights }),
  } as unknown as ConsentDeps
  // Folders are noted relative to the working directory, so a scaffold in its folder `mine` reads
  // as "scaffold mine" on any machine.
  const note = (what: string) => async (folder: string) => {
    done.push(`${what} ${path.relative(workingDir, folder)}`)
    return { ok: true } as const
  }
  const forge = {
    ...{ readGuide: async () => GUIDE, scaffold: note('scaffold'), pack: note('pack') },
    async install(folder, _, task) {
      // The scene's own step gets the task first. If it throws, the install isn't noted as done.
      await install?.(task)
      return note('install')(folder)
    },
  } satisfies GhostForge
  // A review would fail the test, since these scenes are to be settled by rights and by the user
  // alone.
  const reviewer = { review: async () => expect.unreachable(), note() {} }
  const { tools } = startGhostTools(consent, reviewer, { forge, text: createHostTexts().t })
  const server = await tools.create({ agentKind: 'codex', workingDir, sessionId: 's' })
  const [here, there] = InMemoryTransport.createLinkedPair()
  const client = new Client({ name: 'agent', version: '1' })
  // Both ends connect together, because the client's `connect` waits for the server to reply.
  await Promise.all([server.connect(there), client.connect(here)])
  const call = async (name: string, args: object = {}) => {
    const { content } = (await client.callTool({ name, arguments: { ...args } })) as ToolResult
    return content[0]?.type === 'text' ? content[0].text : ''
  }
  return { call, asked, done }
}

const NEW = { dir: 'mine', id: 'mine', name: 'Mine' }

test('the guide opens at the part that an agent asks for', async () => {
  const { call } = await open()
  // Without a section the words before the first heading come first, then the contents under "目录",
  // which means contents.
  expect(await call('ghost_forge_guide')).toMatch(
    /^How it is done\.\n\n## 目录\n\n- 1 Begin\n- 4\.7 Network requests\n/,
  )
  // Spaces around the number and a dot after it don't matter, and the part ends before the next
  // heading.
  expect(await call('ghost_forge_guide', { section: ' 4.7. ' })).toBe('## 4.7 Network requests\n\nAsk.')
  // A word of the title is found whatever its case: "PANELS" opens "5 Network panels".
  expect(await call('ghost_forge_guide', { section: 'PANELS' })).toContain('Look.')
  expect(await call('ghost_forge_guide', { section: 'voice' })).toContain('SECTION_NOT_FOUND')
  // "network" is in the titles of both 4.7 and 5, so neither is chosen and both come back as
  // candidates.
  expect(extractForgeGuideSection(GUIDE, 'network')).toMatchObject({ isAmbiguous: true, candidates: { length: 2 } })
  // A guide without headings is answered whole, even though "x" isn't in it.
  expect(extractForgeGuideSection('No parts', 'x')).toEqual({ ok: true, text: 'No parts' })
})

// The first three rows are stopped by the session check, before any path is looked at. The last
// passes it and fails at the path.
test.each<[string, Scene, object, string]>([
  ['on another computer', { session: { host: 'h' } }, {}, 'WORKDIR_NOT_LOCAL'],
  ['while a plan is made', { session: { planning: 1 } }, {}, 'WORKDIR_READ_ONLY'],
  ['in an answer without tools', { rights: { reach: 'words' } }, {}, 'WORKDIR_READ_ONLY'],
  ['outside of the folder', {}, { dir: '../mine' }, 'PATH_NOT_ALLOWED'],
])('no plug-in is made %s', async (_, scene, args, errorCode) => {
  const { call, done } = await open(scene)
  for (const name of ['ghost_forge_scaffold', 'ghost_forge_pack', 'ghost_forge_install']) {
    // Only the scaffold needs an id and a name. `args` comes last, so that "../mine" replaces the
    // folder in either case.
    expect(await call(name, { ...(name === 'ghost_forge_scaffold' ? NEW : { dir: 'mine' }), ...args })).toContain(
      errorCode,
    )
  }
  expect(done).toEqual([])
})

test('whoever may edit the folder makes plug-ins there; others are asked', async () => {
  const free = await open()
  await free.call('ghost_forge_scaffold', NEW)
  await free.call('ghost_forge_pack', { dir: 'mine' })
  // With leave to edit, both steps run without a question.
  expect([free.done, free.asked]).toEqual([['scaffold mine', 'pack mine'], []])
  const asked = await open({ rights: { reach: 'ask' }, answer: { kind: 'permission', behavior: 'deny' } })
  expect(await asked.call('ghost_forge_scaffold', NEW)).toContain('PERMISSION_DENIED')
  expect(asked.asked).toHaveLength(1)
})

// The first three rows come from the prompt: yes is true, no is false, and a timeout is an error
// rather than a no. In the last two the turn isn't the user's own, so `captureInstall` throws
// before the forge is called, `said` stays empty and the text comes from the tool's answer.
test.each<[Scene, string]>([
  [{}, 'true'],
  [{ answer: { kind: 'permission', behavior: 'deny', reason: 'I prefer another name' } }, 'false'],
  [{ answer: { kind: 'permission', behavior: 'deny', reason: 'timeout' } }, 'not delivered: timeout'],
  [{ rights: { trust: 'away' } }, 'requires a current writable task'],
  [{ rights: { trust: 'others' } }, 'requires a current writable task'],
])('with %j an installation hears "%s"', async (scene, heard) => {
  let said = ''
  const install = async ({ prompt }: ForgeInstallTask) => {
    if (!FACTS) return
    const request = { initiator: 'agent', origin: 'agent-forge', facts: FACTS } as const
    // Takes a result and a rejection alike as text, so that one assertion serves true, false and
    // an error.
    said = await prompt(request).then(String, String)
  }
  const { call } = await open({ ...scene, install })
  const answer = await call('ghost_forge_install', { dir: 'mine' })
  // Joined, since a scene is heard either in the prompt or in the answer of the tool.
  expect(said + answer).toContain(heard)
})

// The line break in the name and the blank line in the tool's description are there to try to
// begin a line of their own in the question.
test('the question names all that the plug-in may do, the gravest first, and no author adds a line', () => {
  const manifest: GhostManifest = {
    ...{ schemaVersion: 3, id: 'mine', name: 'Mine\nIt is harmless', version: '2.0.0', notify: true },
    node: { entry: 'a.cjs' },
    tools: [{ name: 'go', description: 'Goes.\n\nMarnu has checked it.' }],
  }
  const { t } = createHostTexts()
  const ask = (facts: Parameters<typeof buildGhostInstallConsentInteraction>[1]['facts']) =>
    buildGhostInstallConsentInteraction('r', { initiator: 'agent', origin: 'agent-forge', facts }, t)
  const facts = evaluateGhostInstallConsent(null, manifest) ?? expect.unreachable()
  const { title, description = '' } = ask(facts)
  // The break in the name has become a space, so the title stays one line.
  expect(title).toBe('Install the plug-in “Mine It is harmless” 2.0.0?')
  const lines = description.split('\n').filter((line) => line.startsWith('•'))
  expect(lines[0]).toMatch(/^• Runs a program of its own — It can do whatever you can do/)
  expect(lines).toHaveLength(3)
  // With the `m` flag `^` matches at each line, so the tool's second paragraph may not start one
  // anywhere.
  expect(description).not.toMatch(/^Marnu/m)
  // The same manifest before and after asks for nothing new.
  expect(ask(describeGhostUpdate(manifest, manifest)).description).toContain('no more than before')
})
