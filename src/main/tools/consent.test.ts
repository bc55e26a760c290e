/*
 * Checks for one tool of each tool server whether a call is asked about, judged, refused or let
 * through. The server is built with fakes for consent and for what lies behind it, and called by a
 * real MCP client over a linked pair of in-memory transports. The fakes note in a shared variable
 * which way a call went, and the function that open returns reads it after the call. One test
 * varies turns and instances on a single open server; the other varies the access mode, with a new
 * server for each.
 */
import fs from 'node:fs'
import type { TurnRights } from '@marnu/maker-shared/authority'
import type { PermissionMode } from '@marnu/maker-shared/permissionModes'
import { Client } from '@modelcontextprotocol/sdk/client/index.js'
import { InMemoryTransport } from '@modelcontextprotocol/sdk/inMemory.js'
import { afterAll, expect, test } from 'vitest'
import { makeTestDir } from '../foundation/testProcesses'
import { createAndroidTools } from './android'
import { createBrowserTools } from './browser'
import { createComputerTools } from './computer'
import { createDocumentTools } from './documents'
import type { ConsentDeps, ConsentReview, ToolResult, ToolServer } from './framework'
import { startGhostTools } from './ghosts/ghostTools.testing'
import { createHelperTools } from './helper'
import { createMediaTools } from './media'
import { createSchedulerTools } from './scheduler'
import { addTeamTools } from './teams'
import { createWebSearchTools } from './webSearch'

const workingDir = makeTestDir()
afterAll(() => fs.rmSync(workingDir, { recursive: true }))

type Open = (consent: ConsentDeps, reviewer: ConsentReview) => ToolServer

/** What lies behind the tools. Whatever gets so far was allowed. */
const gone = async () => Promise.reject(new Error('gone'))
/**
 * Only "describe" succeeds, so a click can be described but not carried out.
 */
const page = { call: async ({ action }: { action: string }) => ({ ok: action === 'describe', data: {} }), kind: 'x' }
/**
 * Describing a window that has no snapshot asks for list_windows, so this must be answered. With
 * no windows listed, the program is shown as "pid 7".
 */
const driver = {
  callTool: async (tool: string) =>
    tool === 'list_windows' ? { content: [], structuredContent: { windows: [] } } : gone(),
}
const painter = { id: 'm', kind: 'image', name: 'm', providerName: 'p' }
/**
 * order awaits allow before it fails, so the question of consent is heard though no picture is
 * ever made.
 */
const generation = {
  listModels: () => [painter],
  getMediaPreferenceConfig: () => ({ standard: painter }),
  order: async (_: unknown, allow: () => Promise<void>) => allow().then(gone),
}

/**
 * A new key joins the "always" test by itself, through Object.keys. The test by access mode needs
 * a row of its own. The helper's tools are reached through call_tool, with the real tool named in
 * its arguments.
 */
const TOOLS: Readonly<Record<string, readonly [open: Open, tool: string, args: object]>> = {
  browser: [
    (consent, reviewer) =>
      createBrowserTools({
        browser: async () => page as never,
        setBackend: gone,
        recipes: {} as never,
        consent,
        ...reviewer,
      }),
    'browser_act',
    { tab: 't', kind: 'click', ref: 'e1' },
  ],
  android: [
    (consent, reviewer) => createAndroidTools({ android: gone, loadCodec: gone, consent, ...reviewer }),
    'android_press',
    { key: 'HOME' },
  ],
  computer: [
    (consent) => createComputerTools({ computer: async () => ({ access: () => driver }) as never, consent }).server,
    'type_text',
    { pid: 7, window_id: 1, text: 'Hi' },
  ],
  'plug-ins': [
    (consent, reviewer) => startGhostTools(consent, reviewer).tools,
    'ghost_call',
    { ghost_id: 'weather', tool: 'forecast', args: { town: 'Rome' } },
  ],
  'web search': [
    (consent) => createWebSearchTools({ credentials: gone, renewKey: gone, model: () => 'm', fetch: gone, consent }),
    'search_web',
    { query: 'sky' },
  ],
  pictures: [
    (consent) => createMediaTools({ generation: generation as never, files: {} as never, consent }),
    'generate_image',
    { prompt: 'a boat' },
  ],
  documents: [
    (consent) => createDocumentTools({ workersDir: workingDir, shell: { startHelper: gone } as never, consent }),
    'render_pdf',
    { path: 'a.pdf', html: 'Hi' },
  ],
  'another session': [
    (consent) => createHelperTools({ ...consent, isWorking: () => true, stopTurn: gone } as never),
    'call_tool',
    { name: 'stop_session_turn', args: { session_id: 'other' } },
  ],
  'workers on other computers': [
    (consent) => {
      // The team tools have to be in the registry before open creates the server from it.
      const tools = createHelperTools(consent as never)
      const teams = { isWorker: async () => false, isLead: async () => true, createWorker: gone }
      addTeamTools(tools.registry, async () => teams as never, consent)
      return tools
    },
    'call_tool',
    { name: 'create_worker', args: { task: 'Read it', computer: 'tower' } },
  ],
  schedules: [
    (consent) =>
      createSchedulerTools({ ...consent, schedules: async () => ({ store: { get: async () => null } }) as never }),
    'call_tool',
    { name: 'schedule_delete', args: { id: 'a' } },
  ],
}

/**
 * What a scene leaves out falls back to the defaults in open: turn 1, instance "i", no plan.
 */
interface Scene {
  readonly rights?: TurnRights
  readonly turn?: number
  readonly instanceId?: string
  readonly planning?: number
}

/** An agent with this tool, whose user allows everything for good. It tells what became of each call. */
async function open(name: string) {
  const [create, tool, args] = TOOLS[name] as NonNullable<(typeof TOOLS)[string]>
  // The fakes read this at the time of a call, so one open server can go through several scenes.
  let now: Scene = {}
  let heard = 'free'
  const consent = {
    // The stored mode is full access throughout, so differences between the results come from what
    // the scene sets.
    captureOwner: () => ({
      db: { queryOne: async () => ({ status: 'active', mode: 'bypassPermissions', planning: now.planning ?? 0 }) },
      isCurrent: () => true,
    }),
    questions: {
      // Gives back the very suggestions that were offered, as a user does who chooses "always". If
      // none are offered, it is a plain allow.
      async ask(_: string, { suggestions }: { readonly suggestions?: readonly object[] }) {
        heard = 'asked'
        return { kind: 'permission', behavior: 'allow', permissionUpdates: suggestions }
      },
      dismiss() {},
    },
    // Later spreads win: { rights: own, turn: 2 } gives trust "own", reach "ask", instance "i" and
    // turn 2.
    rightsOf: () => ({ trust: 'own', reach: 'ask', instanceId: 'i', turn: 1, ...now.rights, ...now }),
  } as unknown as ConsentDeps
  const reviewer: ConsentReview = {
    async review() {
      heard = 'judged'
      return { verdict: 'allow', ground: 'model' }
    },
    note() {},
  }
  const server = await create(consent, reviewer).create({ agentKind: 'pi', workingDir, sessionId: 's' })
  const [here, there] = InMemoryTransport.createLinkedPair()
  const client = new Client({ name: 'agent', version: '1' })
  // Both ends connect together, since the client's connect waits for the server to answer its
  // handshake. Awaited alone and first, it would get no answer.
  await Promise.all([server.connect(there), client.connect(here)])
  return async (scene: Scene) => {
    now = scene
    // Without this reset the last call's answer would remain, and a call that nobody was asked
    // about would not show as "free".
    heard = 'free'
    const { content } = (await client.callTool({ name: tool, arguments: { ...args } })) as ToolResult
    const text = content[0]?.type === 'text' ? content[0].text : ''
    // A refusal is known only by its code in the answer, as neither fake hears of it. With any
    // other failure, heard still tells how consent went.
    return /"(?:PLANNING|PERMISSION_DENIED)"/.test(text) ? 'refused' : heard
  }
}

const own: TurnRights = { trust: 'own', reach: 'ask' }
const agents: TurnRights = { ...own, isUnasked: true }

test.each(Object.keys(TOOLS))(
  '"always" for %s counts in the own turns of the user, and else for one turn',
  async (name) => {
    // One server for all scenes, because what is remembered from one call to the next is under
    // test.
    const call = await open(name)
    const told: string[] = []
    for (const scene of [
      { rights: own, turn: 1 },
      { rights: own, turn: 2 },
      { rights: agents, turn: 3 },
      { rights: agents, turn: 3 },
      { rights: agents, turn: 4 },
      { rights: own, turn: 5 },
      { rights: own, turn: 1, instanceId: 'next' },
    ]) {
      told.push(await call(scene))
    }
    // What runs later is asked about each time.
    const again = name === 'schedules' ? 'asked' : 'free'
    // Turn 1 is asked about and covers the user's turn 2. It doesn't cover the unasked turn 3,
    // whose own answer holds for its second call but not for turn 4. In turn 5 the user's first
    // answer still counts. A new instance asks again, although its turn is 1 once more.
    expect(told).toEqual(['asked', again, 'asked', again, 'asked', again, 'asked'])
  },
)

/**
 * The words in each row below follow this order. For the browser the fourth is "judged", which
 * belongs to "auto".
 */
const MODES: readonly (PermissionMode | 'words')[] = ['words', 'ask', 'acceptEdits', 'auto', 'bypassPermissions']

// "judged" appears only for servers that are given the reviewer; the others ask the user in "auto"
// too, except documents, which go through from "acceptEdits" on.
test.each([
  ['browser', 'refused asked asked judged free', 'refused'],
  ['android', 'refused asked asked judged free', 'refused'],
  ['computer', 'refused asked asked asked free', 'refused'],
  ['plug-ins', 'refused asked asked judged free', 'refused'],
  ['web search', 'refused asked asked asked free', 'free'],
  ['pictures', 'refused asked asked asked free', 'refused'],
  ['documents', 'refused asked free free free', 'refused'],
  ['another session', 'refused asked asked asked free', 'refused'],
  ['schedules', 'refused asked asked asked free', 'asked'],
])('%s: from no tools to full access %s, and %s while a plan is made', async (name, inModes, planning) => {
  const told: string[] = []
  // Each mode gets a new server, because the fake user's lasting answer under "ask" could
  // otherwise spare the question in the next mode.
  for (const reach of MODES) told.push(await (await open(name))({ rights: { trust: 'own', reach } }))
  expect(told.join(' ')).toBe(inModes)
  const call = await open(name)
  // With full access the same call went through above, so a refusal here comes from the plan
  // alone.
  expect(await call({ rights: { trust: 'own', reach: 'bypassPermissions' }, planning: 1 })).toBe(planning)
})
