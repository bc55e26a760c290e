import { type HostInstall, installLogLine } from '@marnu/maker-shared/remoteHosts/install'

const MAX_LINES = 500
const MAX_LINE_LENGTH = 500

/** What installations on hosts have told, for whoever looks later. */
export function createInstallNews(push: (install: HostInstall) => void) {
  const logs = new Map<string, string[]>()
  return {
    tell(install: HostInstall): void {
      const { hostId, event } = install
      // Each look at a host begins anew.
      const lines = event.kind === 'probe' ? [] : (logs.get(hostId) ?? [])
      lines.push(installLogLine(event).slice(0, MAX_LINE_LENGTH))
      logs.set(hostId, lines.slice(-MAX_LINES))
      push(install)
    },
    logOf: (hostId: string): readonly string[] => logs.get(hostId) ?? [],
  }
}
