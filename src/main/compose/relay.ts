/*
 * Connects chat services to sessions through a relay, for accounts of the cloud. Without a cloud
 * the channels are still registered, but nothing is offered. With one, the offer depends on the
 * mode of the session and on the addresses the network knows, and the relay is created on demand:
 * by a request, or once an owner's data is open and the relay is set up.
 */
import { hostname } from 'node:os'
import path from 'node:path'
import { hookControlChannels, hookOfferChannels } from '@marnu/maker-shared/channels'
import { HOOK_PROVIDERS } from '@marnu/maker-shared/hookControl'
import { isHostOwned } from '@marnu/maker-shared/interactions'
import { isSafeUrl } from '@marnu/model-providers/addresses'
import type { Cloud } from '../cloud'
import type { Core } from './core'
import type { Data } from './data'
import { chatParts, lastAgent, offered } from './im'
import { createOnDemand } from './onDemand'
import { offersFor } from './sessionChoices'
import type { Sessions } from './sessions'

const ENDPOINTS = { slack: 'slackHookWsUrl', telegram: 'telegramHookWsUrl', x: 'xHookWsUrl' } as const

/** The company's relay for chats. Only an account whose cloud names its addresses has it. */
export function connectRelay(
  core: Core,
  data: Data,
  sessions: Sessions,
  cloud: (() => Promise<Cloud>) | null,
  lookWhatIsInUse: () => Promise<void>,
): void {
  const { accounts, router, network, readySteps, shell } = core
  const { isOffered } = hookOfferChannels.hookControl
  if (!cloud) {
    // Registered all the same, so a window that asks gets a plain no and not an error about a
    // missing handler.
    router.handle(isOffered, () => false)
    router.serveLater(hookControlChannels, async () => {})
    return
  }
  const isAccount = () => accounts.getActiveAppSession().mode === 'cloud'
  function addressOf(provider: keyof typeof ENDPOINTS): string {
    try {
      const address = isAccount() ? network.getClientEndpoint(ENDPOINTS[provider]) : ''
      // The account's token goes there.
      return isSafeUrl(address.replace(/^ws/, 'http')) ? address : ''
    } catch {
      return '' // the addresses of the account's realm are not known yet
    }
  }
  router.handle(isOffered, async () => {
    if (!isAccount()) return false
    // Has to come before addressOf, which takes addresses that are not known yet for none at all.
    // Without the wait an account could be told that nothing is offered.
    await network.initClientEndpoints()
    return HOOK_PROVIDERS.some((provider) => addressOf(provider) !== '')
  })
  const relay = createOnDemand(core)(
    'chat relay',
    hookControlChannels,
    async () => {
      const [{ createHookControlManager }, { actionsOf }, { getAuthState, tokens }] = await Promise.all([
        import('../im/relay'),
        import('../permissionReview'),
        cloud(),
      ])
      await network.initClientEndpoints()
      return createHookControlManager({
        ...chatParts(core, data, sessions, lookWhatIsInUse),
        ...{ tokens, addressOf },
        host: { network, onWake: (listener) => shell.power.on('resume', listener) },
        hello: () => ({ protocol: 1, deviceId: getAuthState().deviceId, deviceName: hostname() }),
        openPage: (address) => shell.opener.openExternal(address),
        defaultsFor: async () => ({ agentKind: await lastAgent(data.captureOwner), permissionMode: 'ask' }),
        modelsOf: (agent) => offersFor(agent, sessions.records).map(offered),
        // Names files only if each action of the request is a write with a path. With the working
        // folder /work, a write to src/a.ts gives /work/src/a.ts.
        changedFiles(sessionId, request) {
          const session = sessions.sessionHost.getSession(sessionId)
          if (!session || request.kind !== 'permission' || isHostOwned(request)) return []
          const { agentKind, workDir: cwd } = session
          const files = actionsOf(request, { agentKind, cwd }).map((action) =>
            action.kind === 'file-write' && action.path ? path.resolve(cwd, action.path) : null,
          )
          // One action of another kind, or a write without a path, leaves a null and empties the
          // whole list. Two writes and one command thus give no files, not two, so the list never
          // passes for complete when it is not.
          return files.every((file) => file !== null) ? files : []
        },
      })
    },
    { ofOwner: true },
  )
  // The cheap checks come first: the mode, then the stored settings, and only if both hold is the
  // relay loaded.
  accounts.onOwnerOpened(() =>
    readySteps.add('chat relay', async () => void (isAccount() && (await hasRelay(core)) && (await relay()))),
  )
}

/** The user has switched it on for one of its services. */
export async function hasRelay({ ownerDir, userDataDir }: Pick<Core, 'ownerDir' | 'userDataDir'>): Promise<boolean> {
  const { isSetUp } = await import('../im/relay/settings')
  // While no owner has a folder, the settings are looked up in the general data folder.
  return isSetUp(ownerDir() ?? userDataDir)
}
