import { type DevToolsMessage, type DevToolsPipe, joinPipe } from './devtoolsPipe'

export interface ProxyCredentials {
  readonly username: string
  readonly password: string
}

const ATTACH = { autoAttach: true, waitForDebuggerOnStart: true, flatten: true }

/**
 * Answers the proxy when it asks for the password, for every page and worker. Sites that ask for one get nothing from
 * here. Each page waits until that is in place.
 */
export async function answerProxy(
  pipe: DevToolsPipe,
  { username, password }: ProxyCredentials,
  /** The proxy doesn't take the password. */
  onRefused: () => void,
): Promise<void> {
  /** Requests for which the proxy has got it already. */
  const answered = new Set<unknown>()
  const { command } = await joinPipe(pipe, (event) => {
    take(event).catch(() => {}) // the page is gone, and its question with it
  })

  async function take({ method, params = {}, sessionId }: DevToolsMessage): Promise<void> {
    const { requestId } = params
    if (method === 'Target.attachedToTarget') await setUp(String(params.sessionId))
    else if (method === 'Fetch.requestPaused') await command('Fetch.continueRequest', { requestId }, sessionId)
    else if (method === 'Fetch.authRequired') {
      const authChallengeResponse = answerTo(params)
      await command('Fetch.continueWithAuth', { requestId, authChallengeResponse }, sessionId)
    }
  }

  async function setUp(sessionId: string): Promise<void> {
    await Promise.all([
      // Questions of the proxy come only for requests that are held for a moment.
      command('Fetch.enable', { handleAuthRequests: true, patterns: [{ urlPattern: '*' }] }, sessionId).catch(() => {}),
      command('Target.setAutoAttach', ATTACH, sessionId).catch(() => {}), // some kinds of workers have neither
    ])
    await command('Runtime.runIfWaitingForDebugger', {}, sessionId)
  }

  function answerTo({ requestId, authChallenge }: Readonly<Record<string, unknown>>) {
    const { source } = (authChallenge ?? {}) as { readonly source?: unknown }
    if (source !== 'Proxy') return { response: 'Default' }
    if (answered.has(requestId)) {
      answered.delete(requestId)
      onRefused()
      return { response: 'CancelAuth' }
    }
    if (answered.size > 1000) answered.clear()
    answered.add(requestId)
    return { response: 'ProvideCredentials', username, password }
  }

  await command('Target.setAutoAttach', ATTACH)
}
