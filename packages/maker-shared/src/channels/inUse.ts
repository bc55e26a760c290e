import type { InUse } from '../inUse'
import { push, request } from './define'

/** What of the app the user has taken into use. */
export const inUseChannels = {
  inUse: {
    get: request<() => InUse>('in-use:get'),
    onChanged: push<InUse>('in-use:changed'),
  },
}
