/*
 * Turns an unchecked value from a page into a model choice per agent kind. Agents that the page
 * leaves out stay out of the result, while fields that a given agent leaves out fall back one by
 * one.
 */
import { AGENT_KINDS } from '@marnu/maker-shared/agentKinds'
import type { PastSessionImportRequest, PastSessionModel } from '@marnu/maker-shared/channels'
import { requireObject, requireString } from './arguments'

/** The user chooses one before the agent goes on. */
export const NO_MODEL: PastSessionModel = { model: '', providerId: null, effort: null, permissionMode: 'ask' }

/** With what each agent goes on, as a page asks for it. */
export function readModels(value: unknown): PastSessionImportRequest['models'] {
  const given = requireObject(value, 'models')
  // Walking AGENT_KINDS rather than the input drops unknown keys.
  const chosen = AGENT_KINDS.filter((agent) => given[agent] !== undefined).map((agent) => [
    agent,
    readModel(given[agent], `models.${agent}`),
  ])
  return Object.fromEntries(chosen)
}

function readModel(value: unknown, name: string): PastSessionModel {
  const given = requireObject(value, name)
  const text = (field: string) =>
    requireString(given[field] ?? '', `${name}.${field}`, { allowEmpty: true, maxLength: 512 })
  // With "||" an empty text becomes null as well, which "??" would let through.
  return {
    model: text('model'),
    providerId: text('providerId') || null,
    effort: text('effort') || null,
    permissionMode: text('permissionMode') || NO_MODEL.permissionMode,
  }
}
