import type { Translate } from '../../texts'
import type { ConnectProblem, ProblemCode } from './providerConnection'
import { hostOf } from './providerState'

/** The part of the form in which a problem can be mended. */
export const placeOfProblem: Readonly<Record<ProblemCode, 'key' | 'headers' | 'address' | 'model' | 'form'>> = {
  KEY_MISSING: 'key',
  KEY_NEEDED_ELSEWHERE: 'key',
  HEADERS_INVALID: 'headers',
  AUTH_INVALID: 'key',
  ADDRESS_MISSING: 'address',
  ADDRESS_INVALID: 'address',
  UNREACHABLE: 'address',
  NO_CONNECTION: 'form',
  TIMEOUT: 'address',
  NOT_FOUND: 'address',
  INVALID_RESPONSE: 'address',
  MODELS_UNKNOWN: 'model',
  MODEL_NOT_FOUND: 'model',
  RATE_LIMITED: 'form',
  SERVER_ERROR: 'form',
  UNKNOWN: 'form',
}

/** What went wrong and what to do about it. */
export function problemText(t: Translate, { code, address = '', modelId = '' }: ConnectProblem): string {
  return t(`settings.providers.problems.${code}`, { address: hostOf(address), model: modelId })
}
