/*
 * Lets the user change the model of a running session, including a change to another agent, which
 * is only planned at first. The planned switch is laid over the real settings for display, and
 * every change is measured against the real agent: for the same agent it goes straight to
 * onChange, for another it becomes an intent. If that agent's program is known to be absent, the
 * intent waits behind an offer to install it. Failed switches are reported back through the bridge
 * and told to the user.
 */
import type { AgentKind } from '@marnu/maker-shared/agentKinds'
import type { AgentSwitchIntent, SessionSettingsPatch } from '@marnu/maker-shared/channels'
import { useEffect } from 'react'
import { AGENT_NAMES } from '../../common/agentNames'
import { missingProgram } from '../../common/computers'
import { tellFailure } from '../../common/tellFailure'
import { bridgeOf, sessionPlaces } from '../../host'
import { agentsOf, useAgents } from '../../stores/agents'
import { useComputerInView } from '../../stores/devices/ComputerInView'
import { describeFailure, type Translate, useText } from '../../texts'
import { notices } from '../../ui/notices'
import { plannedSwitches, usePlannedSwitch } from './plannedSwitches'
import { ModelControls, type SessionSettings } from './SessionControls'

interface SessionModelControlsProps {
  readonly sessionId: string
  /** None as long as the session is not known. */
  readonly settings: SessionSettings | undefined
  readonly onChange: (patch: SessionSettingsPatch) => void
  /** Where the focus goes after a choice. */
  readonly onClosed: () => void
}

/** Model, effort and agent of a session. Another agent takes over with the next message. */
export function SessionModelControls({ sessionId, settings, onChange, onClosed }: SessionModelControlsProps) {
  const t = useText()
  const { available } = useAgents()
  const agentStore = agentsOf(useComputerInView())
  const planned = usePlannedSwitch(sessionId)
  useFailedSwitches(sessionId)
  // The plan wins for agent, model, provider, effort and speed; the rest, such as the permission
  // mode, still comes from the session.
  const shown = settings && planned ? { ...settings, ...settingsOf(planned) } : settings

  // A patch without an agent belongs to the one on display. With a switch to another agent
  // planned, a new effort therefore amends the plan and leaves the running session alone.
  const change = ({ agent = shown?.agent, ...patch }: SessionSettingsPatch & { readonly agent?: AgentKind }) => {
    if (!settings || !shown || !agent) return
    if (agent === settings.agent) {
      // Coming back to the session's own agent calls off the planned switch before the patch is
      // applied directly.
      if (planned) void plan(t, sessionId, null)
      return onChange(patch)
    }
    // The intent has to be complete, so fields that the patch leaves out are filled from what is
    // shown.
    const { model, providerId, effort, fastMode } = { ...shown, ...patch }
    const intent = { targetAgentKind: agent, model, providerId, effort, fastMode }
    // Only an explicit false leads to the installation. An agent whose status is not known yet is
    // planned like one that is ready. The last argument is true only if the plan names a new
    // agent, so tuning its model raises no second notice.
    if (agentStore.getSnapshot().status[agent]?.binaryReady === false) offerInstallation(t, sessionId, intent)
    else void plan(t, sessionId, intent, planned?.targetAgentKind !== agent)
  }
  return <ModelControls keepsAgent settings={shown} agents={available} onChange={change} onClosed={onClosed} />
}

const settingsOf = ({ targetAgentKind: agent, ...settings }: AgentSwitchIntent) => ({ agent, ...settings })

/** What was last said of who goes on with a session. Only its newest choice holds. */
const told = new Map<string, ReturnType<typeof notices.info>>()

/**
 * Stores the plan first, so a failure there leaves the earlier notice in place. A null intent
 * withdraws the plan and its notice; an intent that is no news changes the plan silently.
 */
async function plan(t: Translate, sessionId: string, intent: AgentSwitchIntent | null, isNews = false): Promise<void> {
  await tellFailure(async () => {
    await plannedSwitches.plan(sessionId, intent)
    if (intent && !isNews) return
    told.get(sessionId)?.dismiss()
    told.delete(sessionId)
    if (!intent) return
    const name = AGENT_NAMES[intent.targetAgentKind]
    told.set(sessionId, notices.info(t('composer.agentSwitch.planned', { name })))
  })
}

/** The session stays with its agent until the other one is there. */
function offerInstallation(t: Translate, sessionId: string, intent: AgentSwitchIntent): void {
  const deviceId = sessionPlaces.deviceOf(sessionId)
  const agentStore = agentsOf(deviceId)
  const { targetAgentKind: agent } = intent
  const name = AGENT_NAMES[agent]
  const missing = missingProgram(t, name, deviceId)
  const install = async () => {
    const progress = notices.loading(t('newSession.program.fetching', { name }))
    try {
      await agentStore.install(agent)
    } catch (failure) {
      return progress.update({ tone: 'error', text: describeFailure(failure) })
    }
    // The status is read again after the installation, because a call that returns without
    // throwing doesn't yet show that the program is there.
    const { binaryReady, error } = agentStore.getSnapshot().status[agent] ?? {}
    if (!binaryReady) return progress.update({ tone: 'error', text: error ?? missing })
    progress.dismiss()
    await plan(t, sessionId, intent, true)
  }
  notices.warning(missing, {
    label: t('newSession.program.fetch'),
    onSelect: () => void install(),
  })
}

function useFailedSwitches(sessionId: string): void {
  const t = useText()
  useEffect(
    () =>
      bridgeOf(sessionId).maker.agentSwitch.onChanged(({ sessionId: id, failure }) => {
        // Events of other sessions arrive here as well, and so do changes without a failure.
        if (id !== sessionId || !failure) return
        const names = { name: AGENT_NAMES[failure.agentKind], stays: AGENT_NAMES[failure.staysWith] }
        notices.warning(t('composer.agentSwitch.failed', names))
      }),
    [sessionId, t],
  )
}
