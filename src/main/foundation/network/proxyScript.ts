import { errorText } from '../errorCode'

/** Why nobody knows the way out: the system's settings name a script that only a browser can run. */
export const PROXY_SCRIPT = 'proxy-script-not-supported'

export const PROXY_SCRIPT_ADVICE =
  'This system finds its proxy by a script, which the app cannot run, so the request went out directly. If your network ' +
  'needs the proxy, set HTTPS_PROXY to its address and start the app again.'

/** A request has failed that may have needed the proxy. It stands for the failure, with the same cause. */
export class ProxyScriptError extends TypeError {
  constructor(failure: unknown) {
    const cause = (failure instanceof Error && failure.cause) || failure
    super(`${errorText(failure)}. ${PROXY_SCRIPT_ADVICE}`, { cause })
  }
}
