import { throwIpcError } from '@marnu/maker-shared/ipcErrors'

/** The address of a hub as it is stored. Skills are programs in a way: who could change them on their way would run them. */
export function parseHubAddress(text: string): string {
  const url = URL.canParse(text) ? new URL(text) : undefined
  const isSafe = url?.protocol === 'https:' || (url?.protocol === 'http:' && isOnThisComputer(url.hostname))
  if (!url || !isSafe || url.username || url.password || url.search || url.hash) {
    return throwIpcError('INVALID_PARAMS', 'the address of a hub begins with https:// and holds no login')
  }
  return url.href.replace(/\/+$/, '')
}

const isOnThisComputer = (host: string): boolean => host === 'localhost' || host === '127.0.0.1' || host === '[::1]'
