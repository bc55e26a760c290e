import type { EndedSites } from './endedSites'
import { hostOfSite, type SiteServer } from './siteServer'
import type { ShellSites } from './types'
import type { ManagedWindows } from './windows'

interface SitesOptions {
  readonly server: SiteServer
  readonly windows: Pick<ManagedWindows, 'admitSite' | 'forgetSite'>
  /** Of the browser without windows. */
  readonly hidden: Pick<EndedSites, 'add'>
}

export function createSites({ server, windows, hidden }: SitesOptions): ShellSites {
  return {
    open(name, handler) {
      const host = hostOfSite(name)
      server.open(host, handler)
      windows.admitSite(host)
      return `http://${host}`
    },
    close: (name) => server.close(hostOfSite(name)),
    forget(name) {
      windows.forgetSite(hostOfSite(name))
      hidden.add(hostOfSite(name))
    },
  }
}
