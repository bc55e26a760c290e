import { githubChannels } from '@marnu/maker-shared/channels'
import type { Core } from './core'
import type { Data } from './data'
import { createOnDemand } from './onDemand'
import type { Sessions } from './sessions'

/** GitHub, for the pull requests that sessions name, and for plug-ins that the user's connection serves as well. */
export function connectGithub(core: Core, { captureOwner }: Data, { records }: Sessions) {
  const { userDataDir, accounts, network, router, log } = core
  const load = async () => {
    const { createGithub } = await import('../workspace/github')
    return createGithub({ userDataDir, accounts, network, router, captureOwner })
  }
  // Another owner has a token of his own, or none.
  const github = createOnDemand(core)('github', githubChannels, load, { ofOwner: true })
  records.onTurnEnded(({ id }) => {
    records
      .whenStored()
      .then(github)
      .then(({ scan }) => scan(id))
      .catch((error) => log.warn('record pr refs failed', { sessionId: id, error }))
  })
  return github
}
