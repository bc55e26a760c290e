/*
 * Gives agents the app's skills and keeps both sides current. An agent's question about a working
 * folder loads the code if nothing has yet. From then on session events and changes of plug-ins
 * are passed in, and changed skills go back out through refreshAgents to the active sessions.
 */
import path from 'node:path'
import { skillChannels } from '@marnu/maker-shared/channels'
import { createLogger } from '../foundation/logger'
import type { Skills } from '../skills'
import type { Core } from './core'
import type { Data } from './data'
import { createOnDemand } from './onDemand'
import type { Sessions } from './sessions'

/** The skills that the app gives to all agents. They load with the first conversation. */
export function connectSkills(
  core: Core,
  { captureOwner }: Data,
  { agents, refreshAgents, sessionHost, pluginSkills, pluginSkillsChanged }: Sessions,
): () => Promise<Skills> {
  const { shell, router, userDataDir, network, accounts } = core
  const skills = createOnDemand(core)('skills', skillChannels, async () => {
    const { createSkills } = await import('../skills')
    return createSkills({
      router,
      userDataDir,
      settingsDir: accounts.ownSettingsDir,
      shipped: path.join(shell.paths.app, 'resources/skills'),
      // Asks the agents themselves what they find in these folders, and for skills only, not their
      // other customizations.
      async findOthers(workingDirs) {
        return (await agents.findCustomizations({ workingDirs, kinds: ['skill'] })).items
      },
      async terminalFolders() {
        // The homes come from the agents, so a home that was moved is followed.
        const homes = await agents.homes()
        return [path.join(homes['claude-code'], 'skills'), path.join(homes.user, '.agents/skills')]
      },
      findOfPlugins: pluginSkills.call,
      fetch: network.fetch,
      secrets: accounts.secrets,
      captureOwner,
      onChanged: refreshAgents,
      log: createLogger('skills'),
    })
  })
  // Filled when an agent asks for skills. The two listeners below only read it, so that they never
  // load anything themselves.
  let loaded: Skills | undefined
  agents.appSkills.set(async (workingDir) => {
    loaded = await skills()
    return loaded.find(workingDir)
  })
  // Events that come before the first question are dropped, as no agent has been given skills by
  // then.
  sessionHost.onSession((session) => session.onEvent((event) => loaded?.noteEvent(session, event)))
  pluginSkillsChanged.set(() => loaded?.notePluginsChanged())
  return skills
}
