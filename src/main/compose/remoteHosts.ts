import path from 'node:path'
import { createLogger } from '../foundation/logger'
import { timeLimit } from '../foundation/timeLimit'
import type { ReadHostConfigs, ResolveHostConfig } from '../remoteHosts/types'
import type { Core } from './core'
import { loadOnce } from './onDemand'

/** After so long a question counts as not answered. */
const UNANSWERED_MS = 5 * 60_000

/** The connections to the user's SSH hosts. They load with the first one that is needed. */
export function connectSshHosts(
  { shell, texts, quit, userDataDir }: Core,
  configs: { readonly readConfigs: ReadHostConfigs; readonly resolveConfig: ResolveHostConfig },
) {
  let isLoaded = false
  const pool = loadOnce(async () => {
    const { createHostKeys, createSshPool } = await import('../remoteHosts/connection')
    isLoaded = true
    return createSshPool({
      ...configs,
      hostKeys: createHostKeys(path.join(userDataDir, 'ssh-known-hosts')),
      async confirmFirstKey(key) {
        const answer = await shell.dialogs.showMessageBox({
          type: 'warning',
          message: texts.t('sshHosts.firstKey.question', { host: key.host }),
          detail: texts.t('sshHosts.firstKey.detail', { ...key }),
          // What closes the question stands first: that is what a key pressed too early takes.
          buttons: [texts.t('sshHosts.firstKey.refuse'), texts.t('sshHosts.firstKey.connect')],
          mustBeRead: true,
          signal: timeLimit(UNANSWERED_MS),
        })
        return answer === 1
      },
      log: createLogger('ssh'),
    })
  })
  quit.onQuit('SSH hosts', async () => {
    if (isLoaded) await (await pool()).close()
  })
  return {
    pool,
    isLoaded: () => isLoaded,
    /** The user looks at both keys of a host that shows another one than before. */
    async decideOnKey(hostId: string): Promise<boolean> {
      const connections = await pool()
      const isTrusted = await connections.confirmHostKeyChange({
        hostId,
        isWindowAlive: () => true,
        async confirm({ trusted, presented }) {
          const answer = await shell.dialogs.showMessageBox({
            type: 'warning',
            message: texts.t('sshHosts.newKey.question', { host: hostId }),
            detail: texts.t('sshHosts.newKey.detail', { trusted, presented }),
            buttons: [texts.t('sshHosts.firstKey.refuse'), texts.t('sshHosts.newKey.trust')],
            mustBeRead: true,
            signal: timeLimit(UNANSWERED_MS),
          })
          return answer === 1
        },
      })
      if (isTrusted) await connections.connect(hostId)
      return isTrusted
    },
  }
}
