import { createHash } from 'node:crypto'
import { REFUSED_LOGIN_PAUSE_MS } from './limits'
import type { ModelRoute } from './modelRefs'

/** Statuses that the next session would get as well. */
const LASTING = [400, 401, 402, 403, 404, 422]

export interface RefusedModels {
  has(route: ModelRoute): boolean
  note(route: ModelRoute, httpStatus: number): void
  clear(): void
}

/**
 * What was refused once is not asked again for each session: with a key not until the user enters another one, with a login
 * after a while.
 */
export function createRefusedModels(
  readKey: (route: ModelRoute) => string | null,
  now: () => number = Date.now,
): RefusedModels {
  const refused = new Map<string, { readonly key: string | undefined; readonly until: number }>()
  const keyOf = (route: ModelRoute) => {
    const key = readKey(route)
    return key ? createHash('sha256').update(key).digest('base64') : undefined
  }
  // A key that is refused as such is refused for every model.
  const nameOf = ({ providerId, model }: ModelRoute, isKeyRefused: boolean) =>
    JSON.stringify([providerId, isKeyRefused ? null : model])
  return {
    has: (route) =>
      [true, false].some((isKeyRefused) => {
        const refusal = refused.get(nameOf(route, isKeyRefused))
        return refusal !== undefined && refusal.key === keyOf(route) && now() < refusal.until
      }),
    note(route, httpStatus) {
      if (!LASTING.includes(httpStatus)) return
      const key = keyOf(route)
      const until = key ? Number.POSITIVE_INFINITY : now() + REFUSED_LOGIN_PAUSE_MS
      refused.set(nameOf(route, httpStatus === 401), { key, until })
    },
    clear: () => refused.clear(),
  }
}
