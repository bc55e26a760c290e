import { AREAS, type InUse } from '@marnu/maker-shared/inUse'
import { isRecord } from '@marnu/maker-shared/records'
import { hostBridge } from '../host'
import { createPageLogger } from '../log'
import { ownerPreference } from './ownerPreference'

/** What the owner has taken into use. That of last time stands until the host has answered, so that nothing jumps at the start. */
export const inUse = ownerPreference(
  'inUse',
  (stored) => Object.fromEntries(AREAS.map((area) => [area, isRecord(stored) && stored[area] === true])) as InUse,
)

/** Keeps it in step with the host until the answer is called. */
export function followInUse(): () => void {
  const preference = inUse()
  const stop = hostBridge.inUse.onChanged(preference.set)
  hostBridge.inUse
    .get()
    .then(preference.set, (error: unknown) =>
      createPageLogger('in-use').warn('what is in use stays as it was', { error }),
    )
  return stop
}
