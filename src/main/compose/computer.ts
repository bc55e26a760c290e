/*
 * Wires control of other programs' windows into the app without loading it at start. The computer
 * part is built on demand behind its channels, and its agent tools are a second lazy load that
 * works on that same part. Agents get those tools through a source that first looks for the
 * driver, so nothing is offered while it is missing. The flag set at the end of the first load
 * tells the session hooks whether there can be anything to close.
 */
import path from 'node:path'
import { computerChannels, referenceChannels } from '@marnu/maker-shared/channels'
import { recordOf, textOf } from '@marnu/maker-shared/records'
import type { InputTurns } from '../remoteDesktop/inputTurns'
import { agentBrowserDirOf } from './browser'
import type { Core } from './core'
import { createOnDemand, loadOnce } from './onDemand'
import type { Sessions } from './sessions'
import type { serveSidebarTabs } from './sidebar'

/** Other programs' windows, for agents and for what messages name. All of it begins with the driver, which the user installs. */
export function connectComputer(
  core: Core,
  { tools, consent, refreshAgents, sessionHost }: Sessions,
  sidebarTabs: ReturnType<typeof serveSidebarTabs>,
  lookWhatIsInUse: () => Promise<void>,
  inputTurns: () => Promise<InputTurns>,
): void {
  const { shell, router, network, accounts, userDataDir } = core
  const channels = { maker: { ...computerChannels.maker, ...referenceChannels.maker } }
  let isLoaded = false
  const computer = createOnDemand(core)('computer', channels, async () => {
    const { createComputer } = await import('../computer')
    const made = createComputer({
      shell,
      router,
      network,
      userDataDir,
      // What agents do in theirs they do by its own tools; the user types passwords there.
      ownProfiles: () => [path.join(userDataDir, 'browser'), agentBrowserDirOf(accounts)],
      withAgentInput: async (act, signal) => (await inputTurns()).withAgentDesktopInput(act, { signal }),
      // Asked per working directory, so the same part can be on for one folder and off for
      // another.
      isEnabled: async ({ workingDir }) => !(await tools.switchedOffIn.call(workingDir)).includes('computer'),
      async listPages(sessionId) {
        const { keeper } = await sidebarTabs()
        const { tabs } = await keeper.list(sessionId)
        // A tab gives one entry if it is a web browser with a url in its state, and an empty array
        // otherwise, which flatMap drops. A browser tab that has no address yet is therefore left
        // out too.
        return tabs.flatMap(({ id, kind, state }) => {
          const { url, title } = recordOf(state)
          return kind === 'web-browser' && textOf(url) ? [{ tabId: id, url, title }] : []
        })
      },
      // Until the driver is found the tool source below answers with an empty list, so the agents
      // are refreshed once it is installed.
      onInstalled() {
        refreshAgents()
        void lookWhatIsInUse()
      },
    })
    isLoaded = true
    return made
  })
  const computerTools = loadOnce(async () => {
    const { createComputerTools } = await import('../tools/computer')
    return createComputerTools({ computer, consent })
  })
  // The driver is looked for whenever the source is asked, so one installed while the app runs
  // counts without a restart.
  tools.addSource(async () => ((await isDriverThere()) ? [(await computerTools()).server] : []))
  sessionHost.addLifecycleHooks({
    async onClose(sessionId, _, reason) {
      // Without this check a closing session would import the tools merely to tell them of its
      // end.
      if (!isLoaded) return
      await (await computerTools()).closeSession(sessionId, { isRenewed: reason === 'runtime-refresh' })
    },
  })
}

/** Loads nothing else. */
export async function isDriverThere(): Promise<boolean> {
  const { findDriver } = await import('../computer/driver/program')
  return Boolean(await findDriver())
}
