/*
 * Gives agents access to the notes they share, through tools, a text at the start of a
 * conversation and a hook on queued messages. The setting `maker` is asked at each of these
 * points, and while it is off they do nothing and load nothing. The subsystem behind them is made
 * with its first use, belongs to one data owner and ends with his stay.
 */
import { existsSync } from 'node:fs'
import { memoryChannels } from '@marnu/maker-shared/channels'
import { createLogger } from '../foundation/logger'
import type { RequestText } from '../providers'
import { gitExec } from '../workspace/git'
import type { Core } from './core'
import type { Data } from './data'
import { createOnDemand, loadOnce } from './onDemand'
import type { Sessions } from './sessions'

/**
 * Worked out at each use, since the path depends on whose data is open.
 */
const folderOf = ({ accounts }: Pick<Core, 'accounts'>) => accounts.ownerScopedUserDataPath('memory')

/** Switched on, or with notes from when it was. */
export const hasSharedMemory = (core: Pick<Core, 'accounts' | 'settings'>): boolean =>
  core.settings.memory.read().maker || existsSync(folderOf(core))

/** The notes that all agents share, once the user wants that. Until then nothing of it loads. */
export function connectMemory(
  core: Core,
  { captureOwner, dialogueRoot }: Data,
  { tools, sessionHost, coordinator, refreshAgents, rightsOf }: Sessions,
  requestText: RequestText,
  lookWhatIsInUse: () => Promise<void>,
): void {
  const { router, shell, settings } = core
  const log = createLogger('memory')
  // A function and not a value, so that a switch takes effect without connecting anything again.
  const isOn = () => settings.memory.read().maker
  const memory = createOnDemand(core)(
    'memory',
    memoryChannels,
    async () => {
      const { createMemory } = await import('../memory')
      return createMemory({
        ...{ router, captureOwner, dialogueRoot, requestText, log },
        basePath: folderOf(core),
        execGit: async (args, folder) => (await gitExec(args, folder)).stdout,
        trashItem: (place) => shell.opener.trashItem(place),
        settings: { read: settings.memory.read, write: settings.memory.writePatch },
        // Running agents have the tools they were started with, so they are refreshed to gain or
        // lose those of the memory.
        onSwitched() {
          refreshAgents()
          void lookWhatIsInUse()
        },
        refreshSession: sessionHost.refreshWhenResting.bind(sessionHost),
      })
    },
    { ofOwner: true },
  )
  // Made once and kept also when the owner changes. That works because it gets `memory` and
  // `captureOwner` as functions and can ask for the present owner's at each use.
  const memoryTools = loadOnce(async () => {
    const { createMarnuMemoryMcpServer } = await import('../tools/memory')
    return createMarnuMemoryMcpServer({ memory, captureOwner, rightsOf })
  })
  tools.addSource(async () => (isOn() ? [await memoryTools()] : []))
  // What it notes by itself no other agent would know. Its files stay, and its own terminals go on with them.
  tools.addVariables(
    async ({ agentKind }): Promise<Record<string, string>> =>
      isOn() && agentKind === 'claude-code' ? { CLAUDE_CODE_DISABLE_AUTO_MEMORY: '1' } : {},
  )
  coordinator.hooks.onAcceptedQueuedMessage.set(async (sessionId, { authority }) => {
    if (isOn() && authority.trust === 'others') await (await memory()).keepFromOthers(sessionId)
  })
  // Null stands both for switched off and for a failure: the conversation begins either way, just
  // without the notes.
  sessionHost.tellAtStart.set(async ({ id, workingDir }) => {
    if (!isOn()) return null
    try {
      return await (await memory()).describeFor(id, workingDir)
    } catch (error) {
      log.warn('a conversation begins without the shared notes', { sessionId: id, error })
      return null
    }
  })
}
