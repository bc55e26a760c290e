import { isLoopbackHostname } from '../../foundation/network'

/** The DevTools address of a browser on this computer, as the user may write it. Undefined for all else. */
export function parseDevToolsAddress(text: string): string | undefined {
  const url = URL.parse(text.includes('://') ? text.trim() : `http://${text.trim()}`)
  const isPlain = url?.protocol === 'http:' && !url.username && !url.password
  return isPlain && isLoopbackHostname(url.hostname) ? url.origin : undefined
}
