import { BoundedMap } from '@marnu/maker-shared/boundedMap'
import type { TokenCounts } from '@marnu/maker-shared/channels/spending'
import { canonicalModelFamilyKey } from '@marnu/maker-shared/modelFamilies'

/** What a session has asked for. */
export interface AskedModel {
  readonly sessionId: string
  /** The provider that the session runs on. */
  readonly providerId: string
  readonly model: string
}

/** One request, with who has really answered it. */
export interface ServedRequest extends TokenCounts {
  readonly providerId: string
}

const MAX_SESSIONS = 1000
const MAX_REQUESTS = 5000

interface Noted {
  readonly key: string
  request: ServedRequest
}

/** Which members of a group have served a session since its last turn ended, request by request. */
export class ServedRequests {
  readonly #sessions = new BoundedMap<string, Noted[]>(MAX_SESSIONS)

  /** The answer takes what the provider counts for the request, as often as that grows. */
  begin(asked: AskedModel, servedBy: string): (tokens: TokenCounts) => void {
    let noted: Noted | undefined
    return (tokens) => {
      const request = { ...tokens, providerId: servedBy }
      if (noted) noted.request = request
      else {
        noted = { key: keyOf(asked), request }
        const requests = this.#sessions.get(asked.sessionId) ?? []
        requests.push(noted)
        if (requests.length > MAX_REQUESTS) requests.shift()
        this.#sessions.set(asked.sessionId, requests)
      }
    }
  }

  of(asked: AskedModel): readonly ServedRequest[] {
    const key = keyOf(asked)
    return (this.#sessions.get(asked.sessionId) ?? []).flatMap((one) => (one.key === key ? one.request : []))
  }

  forget(sessionId: string): void {
    this.#sessions.delete(sessionId)
  }
}

const keyOf = ({ providerId, model }: AskedModel) => `${providerId}\n${canonicalModelFamilyKey(model)}`
