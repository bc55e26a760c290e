import path from 'node:path'
import { ghostChannels } from '@marnu/maker-shared/channels'
import { createLogger } from '../foundation/logger'
import type { GhostTools } from '../tools/ghosts'
import type { Core } from './core'
import type { Data } from './data'
import { createOnDemand } from './onDemand'
import type { Sessions } from './sessions'

/** Plug-ins, for the user and for agents. */
export function connectGhosts(core: Core, { captureOwner, media }: Data, sessions: Sessions): void {
  const { shell, router, accounts, texts, readySteps } = core
  const { agents, tools, consent, refreshAgents, sessionHost, pluginSkills, pluginSkillsChanged } = sessions
  const { resources } = shell.paths

  let noteEvent: GhostTools['noteEvent'] = () => {}

  async function load() {
    const [{ createGhosts }, { createGhostTools }] = await Promise.all([import('../ghosts'), import('../tools/ghosts')])
    const ghosts = await createGhosts({
      ...{ shell, router, media, owner: captureOwner(), ownerDir: accounts.ownerScopedUserDataPath() },
      ...{ secrets: accounts.secrets, dialogs: shell.dialogs, t: texts.t, language: texts.getResolvedMainLocale },
      ...{ shippedDir: path.join(resources, 'ghosts'), forgeDir: path.join(resources, 'forge') },
      toIcon: async (picture) => (await media.loadCodec())?.makeSquareIcon(picture),
      identity: () => null,
      showMedia: () => {},
      openLink: () => {},
      onAccessChanged() {
        pluginSkillsChanged.call()
        refreshAgents()
      },
      log: createLogger('plug-ins'),
    })
    const toolServer = createGhostTools({
      ...{ access: ghosts.visibility, calls: ghosts.calls, forge: ghosts.forge, files: media.files },
      ...{ consent, review: agents.reviewPermission.call, note: agents.noteReviewed.call, text: texts.t },
      assessSetup: () => undefined,
      connectAccount: async () => ({ ok: false, errorCode: 'CONNECTION_UNAVAILABLE' }),
    })
    noteEvent = toolServer.noteEvent
    return { ...ghosts, toolServer }
  }
  const ghosts = createOnDemand(core)('plug-ins', ghostChannels, load, { ofOwner: true })

  tools.addSource(async () => [(await ghosts()).toolServer])
  pluginSkills.set(async (workingDir) => (await ghosts()).findSkills(workingDir))
  sessionHost.onSession((session) => session.onEvent((event) => noteEvent(session.id, event)))
  accounts.onOwnerOpened(() => readySteps.add('plug-ins', async () => (await ghosts()).builtin.provideAll()))
}
