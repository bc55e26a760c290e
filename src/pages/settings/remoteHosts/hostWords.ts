/*
 * Turns a remote host, the whole list of hosts or a failed change into words for the settings. A
 * host's status gives its colour, and the summary reduces the colours of all hosts to one.
 */
import type { RemoteHostStatus, RemoteHostView } from '@marnu/maker-shared/remoteHosts/hosts'
import { extractIpcError } from '../../ipcError'
import { describeFailure, type Translate } from '../../texts'

type StatusColour = 'ready' | 'inProgress' | 'failed' | 'disconnected'

export function colourOf(status: RemoteHostStatus): StatusColour {
  if (status === 'ready' || status === 'failed' || status === 'disconnected') return status
  // Any status not named above counts as under way.
  return 'inProgress'
}

/**
 * The id stands in only when displayName is undefined.
 */
export const nameOf = ({ id, displayName = id }: RemoteHostView) => displayName

export const addressOf = ({ user, hostname, port }: RemoteHostView) =>
  `${user}@${hostname}${port === 22 ? '' : `:${port}`}`

/** All hosts in one line, with its colour. */
export function summarize(
  t: Translate,
  hosts: readonly RemoteHostView[],
): { readonly text: string; readonly colour: StatusColour } {
  if (!hosts.length) return { text: t('settings.remoteControl.summary.noHosts'), colour: 'disconnected' }
  const colours = hosts.map(({ status }) => colourOf(status))
  const ready = colours.filter((colour) => colour === 'ready').length
  const text = [
    t('settings.remoteControl.summary.hostCount', { count: hosts.length }),
    ready > 0 && t('settings.remoteControl.summary.hostsConnected', { count: ready }),
  ]
  // The first of these that any host has wins: one ready and two failed hosts give ready. If all
  // are disconnected, none matches and the fallback applies.
  const order = ['ready', 'inProgress', 'failed'] as const
  return {
    text: text.filter(Boolean).join(' · '),
    colour: order.find((colour) => colours.includes(colour)) ?? 'disconnected',
  }
}

/** Why the host would not change its list; the general text for all else. */
export function explainFailure(t: Translate, failure: unknown): string {
  const code = extractIpcError(failure)?.code
  // Gives the literal from the list, so only listed codes reach the text key below.
  const known = PROBLEMS.find((problem) => problem === code)
  return known ? t(`settings.remote.problem.${known}`) : describeFailure(failure)
}

/**
 * Each code ends a text key in explainFailure, so a new one needs its own text.
 */
const PROBLEMS = [
  'PRECONDITION_FAILED',
  'ALREADY_EXISTS',
  'SSH_CONFIG_CONCURRENT_MODIFICATION',
  'SSH_CONFIG_RELOAD_REQUIRED',
  'SSH_CONFIG_OWNERSHIP_REQUIRED',
  'SSH_CONFIG_IO_FAILED',
  'SSH_HOST_PREFS_WRITE_FAILED',
  'SSH_HOST_KEY_MISMATCH',
] as const
