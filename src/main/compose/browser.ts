import path from 'node:path'
import { isReachable } from '@marnu/host-files/isReachable'
import { agentBrowserChannels, browserChannels } from '@marnu/maker-shared/channels'
import { createLogger } from '../foundation/logger'
import type { connectCloud } from './cloud'
import type { Core } from './core'
import type { Data } from './data'
import { createOnDemand, loadOnce, whenThere } from './onDemand'
import { findWorkingDir } from './savepoints'
import type { Sessions } from './sessions'
import type { serveSidebarTabs } from './sidebar'

/** Pages of foreign sites beside the conversations, for the user and for agents, and the browser that agents use. */
export function connectBrowser(
  core: Core,
  { captureOwner, workspaceFiles: { attachedDir } }: Data,
  { agents, tools, records, consent }: Sessions,
  sidebarTabs: ReturnType<typeof serveSidebarTabs>,
  cloud: ReturnType<typeof connectCloud>,
  lookWhatIsInUse: () => Promise<void>,
): void {
  const { shell, router, accounts, texts, theme, network, readySteps, isPathAllowed } = core
  const log = createLogger('browser')
  const onSessionDeleted = (listener: (sessionId: string) => void) =>
    records.onStatusChanged(({ id, status }) => status === 'deleted' && listener(id))
  const projects = { isPathAllowed, workingDirOf: findWorkingDir(records), onSessionDeleted, attachedDir }
  const load = async () => {
    const { createWebBrowser } = await import('../browser')
    const { keeper: tabs } = await sidebarTabs()
    // Who signs in may belong to nobody yet.
    const profileDir = () => path.join(accounts.ownSettingsDir(), 'web-browser')
    const captchaAddress = async () => (await cloud?.())?.captchaAddress()
    return createWebBrowser({
      ...{ shell, router, tabs, profileDir, captchaAddress, ...projects },
      ...{ t: texts.t, language: texts.getResolvedMainLocale, theme, log },
    })
  }
  const embedded = createOnDemand(core)('browser', browserChannels, load, { ofOwner: true })
  const agentBrowserDir = () => agentBrowserDirOf(accounts)
  const loadController = async () => {
    const [owner, dir] = [captureOwner(), agentBrowserDir()]
    const { createBackendController } = await import('../browser/controller')
    const { resolveProxy } = network
    return createBackendController({
      ...{ embedded, shell, router, owner, dir, resolveProxy, projects, log },
      env: process.env,
      t: texts.t,
      onAccessChanged: () => void lookWhatIsInUse(),
    })
  }
  const browser = createOnDemand(core)('agent browser', agentBrowserChannels, loadController, { ofOwner: true })
  // What an app that was killed has left there goes before anybody asks for it, and programs from outside are let in.
  const hasWork = async () => Boolean(process.env.TOVRA_BROWSER_CONTROL_PORT) || isReachable(agentBrowserDir())
  accounts.onOwnerOpened(() => readySteps.add('agent browser', () => whenThere(hasWork, browser, () => {})))
  const browserTools = loadOnce(async () => {
    const [{ createBrowserTools }, { createBrowserRecipes }] = await Promise.all([
      import('../tools/browser'),
      import('../browser/recipes'),
    ])
    const recipes = createBrowserRecipes({
      shippedDir: path.join(shell.paths.resources, 'browser'),
      userDir: () => accounts.ownerScopedUserDataPath('browser-recipes'),
      log,
    })
    const review = { review: agents.reviewPermission.call, note: agents.noteReviewed.call }
    return createBrowserTools({
      browser,
      setBackend: async (kind) => (await browser()).setActiveBrowserBackendKind(kind),
      recipes,
      consent,
      ...review,
    })
  })
  tools.addSource(async () => [await browserTools()])
}

/** Holds the profiles of the agents' browser. */
export const agentBrowserDirOf = (accounts: Core['accounts']) => accounts.ownerScopedUserDataPath('agent-browser')

/** Whether agents have the logins of the owner at the time of the call, or his open browser. Loads nothing else. */
export async function letsAgentsBrowseAsUser({ accounts }: Core): Promise<boolean> {
  const dir = agentBrowserDirOf(accounts)
  const [{ copiedLoginsIn }, { createBrowserSettings }] = await Promise.all([
    import('../browser/managed/logins/place'),
    import('../browser/settings'),
  ])
  const { userBrowser } = createBrowserSettings(dir, createLogger('browser')).read()
  return userBrowser.enabled || isReachable(copiedLoginsIn(dir))
}
