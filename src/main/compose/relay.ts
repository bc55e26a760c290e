import { hostname } from 'node:os'
import path from 'node:path'
import { hookControlChannels, hookOfferChannels } from '@marnu/maker-shared/channels'
import { HOOK_PROVIDERS } from '@marnu/maker-shared/hookControl'
import { isHostOwned } from '@marnu/maker-shared/interactions'
import { isSafeUrl } from '@marnu/model-providers/addresses'
import { isModelShown } from '@marnu/model-providers/modelVisibility'
import { listSelectableModels } from '@marnu/model-providers/selectableModels'
import type { Cloud } from '../cloud'
import { readAnswer } from '../sessions/rows/said'
import type { Core } from './core'
import type { Data } from './data'
import { chatFiles, lastAgent } from './im'
import { createOnDemand } from './onDemand'
import type { Sessions } from './sessions'

const ENDPOINTS = { slack: 'slackHookWsUrl', telegram: 'telegramHookWsUrl', x: 'xHookWsUrl' } as const

/** The company's relay for chats. Only an account whose cloud names its addresses has it. */
export function connectRelay(
  core: Core,
  data: Data,
  { records, coordinator, sessionHost }: Sessions,
  cloud: (() => Promise<Cloud>) | null,
  lookWhatIsInUse: () => Promise<void>,
): void {
  const { accounts, router, network, readySteps, texts, shell, ownerDir, userDataDir } = core
  const { captureOwner } = data
  const { isOffered } = hookOfferChannels.hookControl
  if (!cloud) {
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
        ...{
          captureOwner,
          router,
          records,
          coordinator,
          sessionHost,
          tokens,
          addressOf,
          t: texts.t,
          dir: ownerDir() ?? userDataDir,
        },
        host: { network, onWake: (listener) => shell.power.on('resume', listener) },
        inputRecords: records.inputRecords,
        readAnswer: (sessionId, since) => readAnswer(captureOwner().db, sessionId, since),
        files: chatFiles(data),
        hello: () => ({ protocol: 1, deviceId: getAuthState().deviceId, deviceName: hostname() }),
        openPage: (address) => shell.opener.openExternal(address),
        onSetUp: () => void lookWhatIsInUse(),
        workingDirOf: (sessionId) => sessionHost.getSession(sessionId)?.workDir ?? null,
        defaultsFor: async () => ({ agentKind: await lastAgent(captureOwner), permissionMode: 'ask' }),
        modelsOf(agent) {
          const { providers, visibility } = records.modelsOnOffer.call()
          return listSelectableModels({
            ...{ providers, agent, providerScope: 'connected' },
            isVisible: (providerId, model) => isModelShown(visibility, providerId, agent, model),
          }).map(({ id, name, sourceProviderId: providerId }) => ({ id, name, providerId }))
        },
        changedFiles(sessionId, request) {
          const session = sessionHost.getSession(sessionId)
          if (!session || request.kind !== 'permission' || isHostOwned(request)) return []
          const { agentKind, workDir: cwd } = session
          const files = actionsOf(request, { agentKind, cwd }).map((action) =>
            action.kind === 'file-write' && action.path ? path.resolve(cwd, action.path) : null,
          )
          return files.every((file) => file !== null) ? files : []
        },
      })
    },
    { ofOwner: true },
  )
  accounts.onOwnerOpened(() =>
    readySteps.add('chat relay', async () => void (isAccount() && (await hasRelay(core)) && (await relay()))),
  )
}

/** The user has switched it on for one of its services. */
export async function hasRelay({ ownerDir, userDataDir }: Pick<Core, 'ownerDir' | 'userDataDir'>): Promise<boolean> {
  const { isSetUp } = await import('../im/relay/settings')
  return isSetUp(ownerDir() ?? userDataDir)
}
