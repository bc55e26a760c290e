import type { RemoteHostStatus } from '../remoteHosts/hosts'
import { push, request } from './define'

/** An SSH host on which sessions can begin. */
export interface HostOnOffer {
  readonly id: string
  readonly name: string
}

/** How it stands with the line to a host. */
export interface HostLine {
  readonly hostId: string
  readonly status: RemoteHostStatus
  /** It shows another key than before, and nothing passes. */
  readonly hasNewKey: boolean
}

/** The SSH hosts on which sessions can work. */
export const sessionHostChannels = {
  sessionHosts: {
    listHosts: request<() => readonly HostOnOffer[]>('session-hosts:list-hosts'),
    /** Of hosts that were connected. */
    readLines: request<() => readonly HostLine[]>('session-hosts:read-lines'),
    /** Shows the user both keys. True when the new one counts and the host is connected. */
    decideOnKey: request<(hostId: string) => boolean>('session-hosts:decide-on-key'),
    onLineChanged: push<HostLine>('session-hosts:line-changed'),
  },
}
