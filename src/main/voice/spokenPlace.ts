/*
 * Checks what a page sends about the place of speech, keeping at most MAX_PLACE_CHARS of text on
 * each side and a session only where its agent kind is known.
 */
import { isAgentKind } from '@marnu/maker-shared/agentKinds'
import { recordOf } from '@marnu/maker-shared/records'
import type { SpokenPlace } from '@marnu/maker-shared/voice/runs'
import { requireObject, requireString } from '../foundation/arguments'
import type { SessionModel } from '../providers'
import { MAX_PLACE_CHARS } from './limits'

const readText = (text: unknown): string => requireString(text, 'place', { allowEmpty: true })

/** What a page tells of the place where somebody speaks. */
export function readPlace(value: unknown): SpokenPlace | undefined {
  if (value === undefined) return undefined
  // What is nearest to the place survives the cut: the end of `before` and the start of `after`.
  const { before, after, session } = requireObject(value, 'place')
  return {
    before: readText(before).slice(-MAX_PLACE_CHARS),
    after: readText(after).slice(0, MAX_PLACE_CHARS),
    session: readSession(session),
  }
}

/** Of a session that is yet to be made. */
export function readSession(value: unknown): SessionModel | undefined {
  const { agentKind, providerId, model } = recordOf(value)
  // A kind that is not known gives no session, not an error.
  if (!isAgentKind(agentKind)) return undefined
  // Only null skips the check; an undefined provider id goes to `readText` like other values.
  return { agentKind, providerId: providerId === null ? null : readText(providerId), model: readText(model) }
}
