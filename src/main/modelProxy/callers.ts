import { randomBytes } from 'node:crypto'
import type { IncomingMessage } from 'node:http'
import type { AgentKind } from '@marnu/maker-shared/agentKinds'
import type { OwnerScopeKey } from '../accounts/types'
import type { SessionRoute } from './types'

/** Who sends a request, and what it asks for. */
export interface Caller {
  readonly agent: AgentKind
  readonly sessionId: string
  readonly route: SessionRoute
  readonly ownerScope: OwnerScopeKey
  /** Models that the process was told of: it goes on asking for them after the session has changed its own. */
  readonly startModels: readonly string[]
  /** Models of any provider that its subagents may ask for, by the model's id. */
  readonly subagentModels?: ReadonlyMap<string, string>
  /** A question of the app itself: what becomes of it says nothing of the logins that agents use. */
  readonly isAppsOwn?: boolean
  /** An agent on another computer, which has stand-ins of its own and waits out limits itself. */
  readonly isFromAfar?: boolean
  /** The request target without what names the caller. */
  readonly url: string
}

type Process = Omit<Caller, 'url'>

interface PiRegistration {
  readonly token: string
  /** For a request whose address names no provider. */
  readonly resolveProviderId: () => string | null
  readonly ownerScope: OwnerScopeKey
}

export const createSecret = (): string => randomBytes(32).toString('base64url')

export const PI_SESSION_ID_HEADER = 'x-marnu-pi-session-id'
export const PI_SESSION_TOKEN_HEADER = 'x-marnu-pi-session-token'

/** The processes that the host has started, each known by a secret in its address or its headers. */
export class Callers {
  /** In the address of those that identify themselves by headers. */
  readonly sharedSecret = createSecret()
  readonly #processes = new Map<string, Process>()
  readonly #pi = new Map<string, Map<string, PiRegistration>>()

  add(process: Process) {
    const secret = createSecret()
    this.#processes.set(secret, process)
    const change = (part: Partial<Process>) => {
      const known = this.#processes.get(secret)
      if (known) this.#processes.set(secret, { ...known, ...part })
    }
    return {
      secret,
      changeRoute: (route: SessionRoute) => {
        const { startModels = [], route: before } = this.#processes.get(secret) ?? {}
        // Its subagents go on asking for the former one.
        change({ route, startModels: [...new Set([...startModels, ...(before ? [before.model] : [])])] })
      },
      rememberModels: (startModels: readonly string[], subagentModels?: ReadonlyMap<string, string>) =>
        change({ startModels, ...(subagentModels && { subagentModels }) }),
      remove: () => void this.#processes.delete(secret),
    }
  }

  /** Lets requests with this session id and token in. The answer removes exactly this registration. */
  addPi(sessionId: string, registration: PiRegistration): () => void {
    const { token } = registration
    if (!sessionId || !token) throw new Error('Pi proxy session registration requires an id and token')
    const tokens = this.#pi.get(sessionId) ?? new Map<string, PiRegistration>()
    this.#pi.set(sessionId, tokens.set(token, registration))
    return () => {
      if (tokens.get(token) !== registration) return
      tokens.delete(token)
      if (!tokens.size && this.#pi.get(sessionId) === tokens) this.#pi.delete(sessionId)
    }
  }

  /** Nothing for a request of anybody else. */
  identify({ url = '', headers }: Pick<IncomingMessage, 'url' | 'headers'>): Caller | undefined {
    const [, first = '', rest = ''] = /^\/([\w-]+)(.*)$/s.exec(url) ?? []
    const path = rest.startsWith('/') ? rest : `/${rest}`
    const secret = first === 'codex' ? headers.authorization?.replace(/^Bearer /, '') : first
    const known = this.#processes.get(secret ?? '')
    if (known) return { ...known, url: path }
    return secret === this.sharedSecret ? this.#identifyPi(path, headers) : undefined
  }

  #identifyPi(path: string, headers: IncomingMessage['headers']): Caller | undefined {
    const sessionId = String(headers[PI_SESSION_ID_HEADER])
    const registration = this.#pi.get(sessionId)?.get(String(headers[PI_SESSION_TOKEN_HEADER]))
    if (!registration) return undefined
    const { providerId: named, url } = splitPiAddress(path)
    const { ownerScope, resolveProviderId } = registration
    const providerId = named ?? resolveProviderId()
    return { agent: 'pi', sessionId, route: { providerId, model: '' }, ownerScope, startModels: [], url }
  }
}

/** pi adapts to the service that it finds in an address, so the proxy's address names the host behind it. */
export const piAddress = (endpoint: string, providerId: string, upstream: string): string =>
  `${endpoint}/at/${encodeURIComponent(providerId)}/${new URL(upstream).host}`

function splitPiAddress(path: string): { providerId: string | undefined; url: string } {
  const [, named, url] = /^\/at\/([^/]+)\/[^/]+(\/.*)$/s.exec(path) ?? []
  const providerId = named && decodedPart(named)
  return providerId && url ? { providerId, url } : { providerId: undefined, url: path }
}

/** Part of an address that somebody else wrote; nothing for one that no encoder makes. */
export function decodedPart(part: string): string | undefined {
  try {
    return decodeURIComponent(part)
  } catch {
    return undefined
  }
}
