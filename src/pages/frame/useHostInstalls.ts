/*
 * Follows the installation events of the host in the main window and keeps one loading notice for
 * each pair of host and agent. `follow` maps the kind of an event to one of two texts, or ends the
 * notice. The map `shown` lives as long as the effect, whose cleanup dismisses what is left.
 */
import type { HostInstall, InstallEvent } from '@marnu/maker-shared/remoteHosts/install'
import { useEffect } from 'react'
import { AGENT_NAMES } from '../common/agentNames'
import { visibleText } from '../common/visibleText'
import { hostBridge } from '../host'
import { translate } from '../texts'
import { type NoticeHandle, notices } from '../ui/notices'
import { isMainWindow } from './boot/isMainWindow'

/** Tells of agents that are being installed on SSH hosts: it takes a while, and nobody has asked for it by a button. */
export function useHostInstalls(): void {
  useEffect(() => {
    if (!isMainWindow) return
    const shown = new Map<string, ShownNotice>()
    const stop = hostBridge.remoteSsh.onInstall((install) => follow(install, shown))
    return () => {
      stop()
      for (const notice of shown.values()) notice.dismiss()
    }
  }, [])
}

interface ShownNotice extends NoticeHandle {
  readonly text: string
}

const PREPARING: readonly InstallEvent['kind'][] = ['node-install-start', 'node-download', 'node-extract']
const INSTALLING: readonly InstallEvent['kind'][] = ['install-start', 'install-log', 'install-done']

function follow({ hostId, agentKind, event }: HostInstall, shown: Map<string, ShownNotice>): void {
  // As JSON the two parts can't run together: "a" with "bc" and "ab" with "c" give different keys.
  const key = JSON.stringify([hostId, agentKind])
  const notice = shown.get(key)
  const names = { hostId, agent: AGENT_NAMES[agentKind] }
  if (event.kind === 'ready' || event.kind === 'error') {
    notice?.dismiss()
    shown.delete(key)
    // An end without a message closes the notice silently; one with a message is told as a
    // failure.
    if (!('message' in event)) return
    const message = visibleText(event.message)
    notices.error(translate('settings.remote.silentInstall.failed', { ...names, message }))
    return
  }
  const isPreparing = PREPARING.includes(event.kind)
  // Kinds in neither list leave the notice as it is.
  if (!isPreparing && !INSTALLING.includes(event.kind)) return
  const text = translate(`settings.remote.silentInstall.${isPreparing ? 'preparingRuntime' : 'installingAgent'}`, names)
  // Each line of an installation comes by here.
  if (notice?.text === text) return
  notice?.update({ tone: 'loading', text })
  // The first event creates the notice, later ones keep its handle. The text is stored for the
  // comparison above: "node-download" after "node-install-start" changes nothing, "install-start"
  // then does.
  shown.set(key, { ...(notice ?? notices.loading(text)), text })
}
