/*
 * Asks the user, in the task that called, whether a plug-in may be installed or updated.
 * createTaskInstallConsentPrompt gives a function that words the question through
 * buildGhostInstallConsentInteraction, puts it to questions.ask and waits. True means allowed and
 * false means refused; when no decision came about it throws, so a caller can tell silence from a
 * no.
 */
import { randomUUID } from 'node:crypto'
import type { GhostConsentRequest, GhostPermissionItem } from '@marnu/maker-shared/ghosts/permissions'
import { HOST_OWNED_CONFIRMATION, type PermissionRequest } from '@marnu/maker-shared/interactions'
import type { TextKey } from '@marnu/maker-shared/texts'
import { visibleText } from '@marnu/maker-shared/visibleText'
import type { HostText } from '../../foundation/types'
import type { ConsentDeps, ToolCaller } from '../framework'

type Request = Omit<GhostConsentRequest, 'requestId'>

/** Why a question ended that nobody has answered. */
const UNDELIVERED = ['timeout', 'session_aborted', 'session_closed', 'server_request_resolved', 'superseded']

/** Asks in the conversation whose agent installs something. */
export function createTaskInstallConsentPrompt(
  { sessionId }: ToolCaller,
  signal: AbortSignal,
  { questions }: Pick<ConsentDeps, 'questions'>,
  text: HostText,
): (request: Request) => Promise<boolean> {
  return async (request) => {
    if (!sessionId) throw new Error('Plugin install confirmation requires the calling task')
    // An abort listener added to a signal that has already aborted is never called, so without
    // this line such a question would be asked and not withdrawn.
    signal.throwIfAborted()
    const question = buildGhostInstallConsentInteraction(randomUUID(), request, text)
    // This reason is one of UNDELIVERED, so a question that ends with it makes the prompt throw
    // instead of counting as the user's no.
    const withdraw = () => questions.dismiss(sessionId, question.requestId, 'server_request_resolved')
    signal.addEventListener('abort', withdraw, { once: true })
    try {
      const answer = await questions.ask(sessionId, question)
      if (answer.kind !== 'permission') throw new Error('The calling task is no longer active')
      if (answer.behavior === 'allow') return true
      // A denial with no reason, or with one that isn't listed, is taken as the user's own:
      // "timeout" throws below, a reason in free words returns false.
      if (!answer.reason || !UNDELIVERED.includes(answer.reason)) return false
      throw new Error(`Plugin install confirmation was not delivered: ${answer.reason}`)
    } finally {
      // Otherwise a later abort would dismiss a question that is already settled.
      signal.removeEventListener('abort', withdraw)
    }
  }
}

export function buildGhostInstallConsentInteraction(
  requestId: string,
  request: Request,
  t: HostText,
): PermissionRequest {
  const { ghostId, version } = request.facts
  return {
    ...{ kind: 'permission', requestId, toolName: 'ghost_forge_install', input: { ghost_id: ghostId, version } },
    ...describeConsent(request, t),
    metadata: { hostOwnedConfirmation: HOST_OWNED_CONFIRMATION, isForDesk: true },
  }
}

/** All that the plug-in may do, a line each: its author's words begin no line of their own. */
function describeConsent({ facts }: Request, t: HostText): { readonly title: string; readonly description: string } {
  const name = visibleText(inOneLine(facts.name))
  // Without items the heading goes too. Two items give four lines: an empty one, the heading and
  // two bullets.
  const list = (heading: TextKey, items: readonly GhostPermissionItem[]) =>
    items.length ? ['', t(heading), ...items.map((item) => `• ${describeItem(item, t)}`)] : []
  const source = t('settings.ghosts.byAgent.source')
  if (facts.kind === 'install') {
    const { version, permissions } = facts
    const may = permissions.length
      ? list('settings.ghosts.byAgent.may', permissions)
      : ['', t('settings.ghosts.byAgent.mayNothing')]
    return { title: t('settings.ghosts.byAgent.install', { name, version }), description: [source, ...may].join('\n') }
  }
  const { version, previousVersion, added, removed, builtinOauthClientChanged } = facts
  const lines = [
    source,
    t('settings.ghosts.byAgent.keeps'),
    ...list('settings.ghosts.byAgent.added', added),
    ...list('settings.ghosts.byAgent.removed', removed),
    ...(added.length ? [] : ['', t('settings.ghosts.byAgent.noMore')]),
    ...(builtinOauthClientChanged ? ['', t('settings.ghosts.byAgent.loginsEnd')] : []),
  ]
  return {
    title: t('settings.ghosts.byAgent.update', { name, version, previousVersion }),
    description: lines.join('\n'),
  }
}

/**
 * A detailKey wins over a ready detail. If neither gives a text, the label stands alone, with no
 * dash after it.
 */
function describeItem({ labelKey, labelArgs, detailKey, detailArgs, detail }: GhostPermissionItem, t: HostText) {
  const textOf = (key: string, values: GhostPermissionItem['labelArgs']) =>
    t(`settings.ghosts.perm.${key}` as TextKey, values)
  const more = detailKey ? textOf(detailKey, detailArgs) : detail
  return inOneLine([textOf(labelKey, labelArgs), more].filter(Boolean).join(' — '))
}

const inOneLine = (text: string) => text.replace(/\s+/g, ' ').trim()
