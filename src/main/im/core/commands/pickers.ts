import type { AgentKind } from '@marnu/maker-shared/agentKinds'
import { PERMISSION_MODES } from '@marnu/maker-shared/permissionModes'
import type { HostText } from '../../../foundation/types'
import type { InteractiveCard, InteractiveCardButton } from '../../types'
import { cut, MAX_LABEL_CHARS } from '../cards'
import type { OfferedSession } from './offeredSessions'

export interface OfferedModel {
  readonly id: string
  readonly name: string
  readonly providerId: string
}

export interface SessionRoute {
  readonly agentKind: AgentKind
  readonly model: string
  readonly providerId: string | null
}

type Payload = Readonly<Record<string, unknown>>

const button = (id: string, label: string, payload: Payload = {}, isCurrent = false): InteractiveCardButton => ({
  id,
  label: cut(label, MAX_LABEL_CHARS),
  type: isCurrent ? 'primary' : 'default',
  payload,
})

/** The lists from which the user chooses in a chat. */
export function createPickers(t: HostText) {
  const close = { id: 'control:exit', label: t('im.control.close'), type: 'danger' } as const
  const nameOfMode = (mode: string) => {
    const known = PERMISSION_MODES.find((name) => name === mode)
    return known ? t(`composer.permission.${known}`) : mode
  }
  const sessionButtons = (sessions: readonly OfferedSession[], currentId: string | undefined, withProject: boolean) =>
    sessions.map(({ id: sessionId, title, project }) =>
      button(
        'control:session-pick',
        withProject && project ? `${title} · ${project}` : title,
        { sessionId },
        sessionId === currentId,
      ),
    )
  return {
    nameOfMode,
    recentSessions: (sessions: readonly OfferedSession[], currentId: string | undefined): InteractiveCard => ({
      title: t('im.control.sessions'),
      body: t(sessions.length ? 'im.control.sessionsHint' : 'im.control.noSessions'),
      buttons: [...sessionButtons(sessions, currentId, true), close],
    }),

    projects: (projects: readonly { workingDir: string; displayName: string }[]): InteractiveCard => ({
      title: t('im.control.projects'),
      body: t(projects.length ? 'im.control.projectsHint' : 'im.control.noProjects'),
      buttons: [
        ...projects.map(({ workingDir, displayName }) => button('control:pick', displayName, { workingDir })),
        close,
      ],
    }),

    projectSessions: (
      workingDir: string,
      name: string,
      sessions: readonly OfferedSession[],
      currentId: string | undefined,
    ): InteractiveCard => ({
      title: name,
      body: t('im.control.projectHint'),
      buttons: [
        button('project:pick', t('im.control.newHere'), { workingDir }, true),
        ...sessionButtons(sessions, currentId, false),
        button('control:back', t('im.control.back')),
        close,
      ],
    }),

    agents: (names: Readonly<Record<AgentKind, string>>, agents: readonly AgentKind[], current: AgentKind) => ({
      title: t('im.agent.title'),
      body: t('im.agent.hint', { name: names[current] }),
      buttons: agents.map((agentKind) => button('agent:pick', names[agentKind], { agentKind }, agentKind === current)),
    }),

    models: (offers: readonly OfferedModel[], { model, providerId }: SessionRoute): InteractiveCard => ({
      title: t('im.model.title'),
      body: t('im.model.hint', { name: offers.find(({ id }) => id === model)?.name ?? model }),
      buttons: offers.map((offer) =>
        button(
          'model:pick',
          offer.name,
          { modelId: offer.id, providerId: offer.providerId },
          offer.id === model && offer.providerId === providerId,
        ),
      ),
    }),

    modes: (modes: readonly string[], current: string): InteractiveCard => ({
      title: t('im.mode.title'),
      body: t('im.mode.hint', { name: nameOfMode(current) }),
      buttons: modes.map((mode) => button('permmode:pick', nameOfMode(mode), { mode }, mode === current)),
    }),

    /** Full access needs a second press, below what it means. */
    fullAccess: (title: string): InteractiveCard => ({
      title: t('im.mode.fullAccess'),
      body: t('im.mode.fullAccessHint', { title }),
      buttons: [
        { id: 'permmode:confirm', label: t('im.mode.confirm'), type: 'danger' },
        button('control:exit', t('im.mode.cancel')),
      ],
    }),
  }
}

export type Pickers = ReturnType<typeof createPickers>
