import { browserChannels } from '@marnu/maker-shared/channels'
import { createLogger } from '../foundation/logger'
import type { Core } from './core'
import type { Data } from './data'
import { createOnDemand, loadOnce } from './onDemand'
import type { Sessions } from './sessions'
import type { serveSidebarTabs } from './sidebar'

/** Pages of foreign sites beside the conversations, for the user and for agents. */
export function connectBrowser(
  core: Core,
  { captureOwner }: Data,
  { tools, records, rightsOf }: Sessions,
  sidebarTabs: ReturnType<typeof serveSidebarTabs>,
): void {
  const { shell, router, accounts, texts } = core
  const load = async () => {
    const { createWebBrowser } = await import('../browser')
    const { keeper: tabs } = await sidebarTabs()
    const profileDir = () => accounts.ownerScopedUserDataPath('web-browser')
    return createWebBrowser({ shell, router, tabs, profileDir, t: texts.t, log: createLogger('browser') })
  }
  const browser = createOnDemand(core)('browser', browserChannels, load, { ofOwner: true })
  const browserTools = loadOnce(async () => {
    const { createBrowserTools } = await import('../tools/browser')
    return createBrowserTools({ browser, consent: { captureOwner, questions: records.questions, rightsOf } })
  })
  tools.addSource(async () => [await browserTools()])
}
