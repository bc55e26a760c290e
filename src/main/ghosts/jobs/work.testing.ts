/*
 * Sets up a test bench that runs plug-in work against a test database, session engine and
 * coordinator, with a scripted agent and in-memory versions of the installed list, runtime and
 * windows. Plug-ins live in one map, which the installed list reads and the returned helpers
 * change; a second map holds the function that plays the logic of each. Messages from the app
 * reach that function through the runtime, and messages to the app go through the slots. It has to
 * be started inside a running test, because it registers its own cleanup there.
 */
import { fromStoredAgentKind } from '@marnu/maker-shared/agentKinds'
import type { GhostManifest } from '@marnu/maker-shared/ghosts/manifest'
import type { GhostState } from '@marnu/maker-shared/ghosts/types'
import { onTestFinished, vi } from 'vitest'
import type { AppWindow } from '../../../shell/types'
import { FakeAgent, type FakeAgentScript } from '../../engine/testing/fakeAgent'
import type { OwnerWork } from '../../foundation/ownerWork'
import { makeTestDir } from '../../foundation/testProcesses'
import { createTestDatabase } from '../../localDb/testing/testDatabase'
import { createMediaFiles } from '../../media/mediaStore'
import { startTestEngine } from '../../sessions/engine.testing'
import { storeMessage } from '../../sessions/persister/storeMessage'
import { silentLogger as log, startTestRecords } from '../../sessions/records.testing'
import { readAnswer } from '../../sessions/rows/said'
import { selectSession } from '../../sessions/rows/sessionQueries'
import { createGhostCalls } from '../calls'
import { createGhostSlots } from '../runtime'
import { createGhostWork, type GhostWorkHost } from '.'

/**
 * Tries again while the check throws or rejects, for up to ten seconds. A false or undefined
 * result counts as success, so the check must assert something.
 */
export const until = <T>(check: () => T | Promise<T>) => vi.waitFor(check, 10_000)

type Told = Readonly<Record<string, unknown>>

/** What plug-ins do with the app, on the real engine and database. Their logic is what a test says. */
export async function startGhostWork(
  script: FakeAgentScript = {},
  more: Partial<GhostWorkHost> = {},
  /** Plug-ins that were here before, and have tasks. The second kind can't be read now. */
  { gone = [], leftOut = [] }: { readonly gone?: readonly string[]; readonly leftOut?: readonly string[] } = {},
) {
  const database = await createTestDatabase()
  const { client } = database
  // Written before the work is created, so that it can find them from its start. The key serves as
  // both ids: gone ['a'] with leftOut ['b'] gives the rows (a, a) and (b, b). Neither key enters
  // the map of plug-ins; only isLeftOut tells the two kinds apart.
  for (const key of [...gone, ...leftOut]) {
    const add = "INSERT INTO plugin_task_requests (id, plugin_id, operation, payload) VALUES (?, ?, 'create', '{}')"
    await client.exec(add, [key, key])
  }
  const { records, router, pushes, told, ask } = startTestRecords(client)
  const agent = new FakeAgent(script)
  const { host: sessionHost, coordinator } = startTestEngine(records, agent)

  // By full key, not by id: install('notes', …) stores under '_root__notes'. A change puts a new
  // object in place, so a ghost that was read earlier keeps its old flags.
  const ghosts = new Map<string, ReturnType<typeof makeGhost>>()
  const listeners = new Set<(all: readonly ReturnType<typeof makeGhost>[]) => void>()
  // Listeners get a new array each time. Installing, switching off and removing call this; a
  // change of the task approval does not.
  const changed = () => {
    for (const listener of listeners) listener([...ghosts.values()])
  }
  const installed = {
    list: () => [...ghosts.values()],
    find: (key: string) => ghosts.get(key),
    onChanged(listener: (all: readonly ReturnType<typeof makeGhost>[]) => void) {
      listeners.add(listener)
      return () => listeners.delete(listener)
    },
    isLeftOut: (key: string) => leftOut.includes(key),
    // False means that no plug-in has this key. The approval shows only on ghosts read after this
    // call.
    async approveTaskCapability(key: string) {
      const ghost = ghosts.get(key)
      if (ghost) ghosts.set(key, { ...ghost, taskCapabilityApproved: true })
      return ghost !== undefined
    },
    async withdrawTaskCapability(key: string) {
      const ghost = ghosts.get(key)
      if (ghost) ghosts.set(key, { ...ghost, taskCapabilityApproved: false })
    },
  }

  const slots = createGhostSlots(log)
  /** What the logic of a plug-in does with a message. */
  const logic = new Map<string, (message: Told) => unknown>()
  const running = new Set<string>()
  const runtime = {
    // A plug-in installed without logic fails here, which is how a test gets one that can't start.
    async spawn(key: string) {
      if (!logic.has(key)) return { ok: false, reason: 'it does not start' } as const
      running.add(key)
      return { ok: true } as const
    },
    stateOf: (key: string): GhostState => (running.has(key) ? 'running' : 'asleep'),
    states: () => ({}),
    onStateChanged: () => () => {},
    // True means handed over, not handled: what the logic returns is not awaited. A sleeping
    // plug-in gets nothing and the answer is false.
    send(key: string, message: object) {
      if (!running.has(key)) return false
      void logic.get(key)?.(message as Told)
      return true
    },
    resetFuse() {},
    // The logic stays registered, so the plug-in can be spawned again.
    async stop(key: string) {
      running.delete(key)
    },
    keepAwake: () => () => {},
  }
  const calls = createGhostCalls({ installed, runtime, slots, log })
  const owner: OwnerWork = {
    db: client,
    isCurrent: () => true,
    push: (channel, payload) => router.push(channel, payload),
  }
  // Does nothing until the work listens to the window. Afterwards it is the listener given last,
  // whatever event name came with it.
  let closeWindow = () => {}
  const on = (_: string, listener: () => void) => {
    closeWindow = listener
    return () => {}
  }
  const window = { ...{ id: 1, label: 'main' }, isAlive: () => true, isFocused: () => true, on }
  const windows = { all: () => [window as unknown as AppWindow], focused: () => window as unknown as AppWindow }
  const dir = makeTestDir()
  // Rejects, so a test that gets here without bringing its own function through `more` fails with
  // a clear message.
  const unused = async () => {
    throw new Error('this test has none')
  }
  // What a test gives in `more` is spread last and replaces whole members of the host: a new
  // `choices` must bring both of its functions.
  const work = createGhostWork({
    ...{ owner, installed, runtime, calls, slots, log, ownerDir: dir },
    host: {
      ...{ shell: { windows, dialogs: { openDirectory: async () => null } as never }, router, records, coordinator },
      ...{ inputRecords: records.inputRecords, files: createMediaFiles(dir), generation: unused, requestText: unused },
      findLive: (sessionId) => sessionHost.getSession(sessionId),
      readSession: ({ db }, sessionId) => selectSession(db, sessionId),
      readSaid: ({ db }, sessionId, clientId) => readAnswer(db, sessionId, clientId),
      // The text becomes the content of an assistant message, and the rewrite goes into its agent
      // metadata; the other fields pass unchanged.
      changeAnswer: (owner, { text, ...answer }, rewrite) =>
        storeMessage(owner, { ...answer, role: 'assistant', content: text, agentMeta: { rewrite } }),
      lastAgent: async () => fromStoredAgentKind('cc'),
      ...{
        showSession: () => {},
        showPage: async () => {},
        showMedia: async () => {},
        choices: { change: unused, changeRoute: unused },
      },
      ...more,
    },
  })
  // Possible only now, since the hook needs the finished work. From here on the coordinator's
  // input for a session passes through the plug-ins' screening.
  coordinator.hooks.screenInput.set((sessionId, input) => work.screenUserMessage(sessionId, input))
  // Users go before what they use: the work before its calls, the coordinator before the records
  // it was built on, and the database last, because the records hold its client.
  onTestFinished(async () => {
    work.dispose()
    calls.dispose()
    await coordinator.dispose()
    await records.dispose()
    database.close()
  })

  const options = { agentKind: 'claude-code', model: 'fake-model', effort: null } as const
  return {
    ...{ work, installed, records, coordinator, agent, client, calls, pushes, told, ask, dir, running, sessionHost },
    // Looks the listener up at the time of the call. Handing out closeWindow itself would fix
    // whatever it held when this object was built.
    closeWindow: () => closeWindow(),
    /** Its logic gets every message; without one it doesn't start. */
    install(id: string, manifest: Partial<GhostManifest>, act?: (message: Told) => unknown) {
      // The logic is stored before the listeners hear of the plug-in, so one that spawns it at
      // once finds it. Installing the same id again without logic keeps the earlier function.
      const ghost = makeGhost(id, manifest)
      ghosts.set(ghost.key, ghost)
      if (act) logic.set(ghost.key, act)
      changed()
      return ghost
    },
    // The plug-in stays in the list, only disabled, and its running state isn't touched here.
    switchOff(key: string) {
      const ghost = ghosts.get(key)
      if (ghost) ghosts.set(key, { ...ghost, enabled: false })
      changed()
    },
    // Only the entry goes. Stopping the plug-in is left to whoever listens for the change.
    remove(key: string) {
      ghosts.delete(key)
      changed()
    },
    /** What its logic sends to the app. */
    say: (key: string, message: Told): Promise<Told> => {
      // Read at the time of the call, so the slot sees the present approval and enabled flags. The
      // signal given along is never aborted.
      const ghost = ghosts.get(key)
      if (!ghost) throw new Error('no such plug-in')
      return slots.answer(ghost, message, new AbortController().signal) as Promise<Told>
    },
    makeSession: (permissionMode = 'ask') =>
      records.createSession(
        { ...options, permissionMode, workingDir: makeTestDir(), workspaceKind: 'project' },
        'desktop',
      ),
    // Collects from every agent handle started for this session, in the order of the handles, so
    // messages from before and after a restart stand in one list.
    heardIn: (sessionId: string) =>
      agent.handles
        .filter(({ startOptions }) => startOptions.sessionId === sessionId)
        .flatMap(({ messages }) => messages.map(({ content }) => String(content))),
  }
}

/**
 * The manifest given wins over the defaults, but the key comes from the id argument alone: a
 * different id inside the manifest doesn't change it.
 */
function makeGhost(id: string, manifest: Partial<GhostManifest>) {
  const trust = { level: 'unverified', publisherSigned: false, publisherVerified: false, reviewed: false } as const
  return {
    ...{ key: `_root__${id}`, dir: '/nowhere', enabled: true, builtin: false, namespace: null, revision: '1', trust },
    manifest: { ...{ schemaVersion: 3, id, name: id, version: '1.0.0' }, ...manifest } as GhostManifest,
    taskCapabilityApproved: false,
  }
}
