import { addToInstallLog, type HostInstall } from '@marnu/maker-shared/remoteHosts/install'

/** What installations on hosts have told, for whoever looks later. */
export function createInstallNews(push: (install: HostInstall) => void) {
  const logs = new Map<string, readonly string[]>()
  const logOf = (hostId: string) => logs.get(hostId) ?? []
  return {
    tell(install: HostInstall): void {
      const { hostId, event } = install
      logs.set(hostId, addToInstallLog(logOf(hostId), event))
      push(install)
    },
    logOf,
  }
}
