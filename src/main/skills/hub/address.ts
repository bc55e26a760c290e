import { throwIpcError } from '@marnu/maker-shared/ipcErrors'
import { isSafeUrl } from '@marnu/model-providers/addresses'

/** The address of a hub as it is stored. Skills are programs in a way: who could change them on their way would run them. */
export function parseHubAddress(text: string): string {
  const url = URL.canParse(text) ? new URL(text) : undefined
  if (!url || !isSafeUrl(text) || url.search || url.hash) {
    return throwIpcError('INVALID_PARAMS', 'the address of a hub begins with https:// and holds no login')
  }
  return url.href.replace(/(?<!\/)\/+$/, '')
}
