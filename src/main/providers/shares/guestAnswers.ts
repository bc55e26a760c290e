import type { IncomingHttpHeaders } from 'node:http'
import type { AgentKind } from '@marnu/maker-shared/agentKinds'
import type { TokenCounts } from '@marnu/maker-shared/channels/spending'
import { type CatalogProvider, withoutContextMark } from '@marnu/maker-shared/modelCatalog'
import { type PeerKey, parseScopedPeer, type ScopedPeer } from '../../deviceLink/types'
import { timeLimit } from '../../foundation/timeLimit'
import type { ModelAnswer, WantedModel } from '../../modelProxy/types'
import { GuestDenied } from './guestDenial'
import { ANSWER_LIMIT_MS, MAX_ANSWERS_OF_GUEST, MAX_REFUSAL_BYTES } from './limits'
import { offerOf } from './offeredModels'
import type { GuestAccess } from './ownedShares'
import { withoutAddresses, withoutIdentities } from './shareLabels'

export interface GuestAnswersOptions {
  /** Throws for whoever may have nothing now. */
  readonly access: (guest: ScopedPeer) => Promise<GuestAccess>
  readonly findProvider: (providerId: string) => CatalogProvider | undefined
  readonly noteUse: (access: GuestAccess, asked: { agentKind: AgentKind; model: string }, tokens: TokenCounts) => void
}

/** The answers that guests are getting, each for the one provider that was shared with its guest. */
export function createGuestAnswers({ access, findProvider, noteUse }: GuestAnswersOptions) {
  const running = new Map<string, Set<AbortController>>()

  return {
    /** Throws where the guest may not have this model now. */
    async admit(peer: PeerKey, { agent, providerId, model }: WantedModel) {
      const guest = parseScopedPeer(peer)
      if (!guest) throw new GuestDenied('ended')
      const granted = await access(guest)
      if (providerId !== granted.providerId) throw new GuestDenied('ended')
      const provider = findProvider(providerId)
      const offered = provider ? offerOf(provider)[agent] : undefined
      if (!offered?.some(({ id }) => id === model || id === withoutContextMark(model))) throw new GuestDenied('model')
      const own = running.get(granted.memberId) ?? new Set()
      if (own.size >= MAX_ANSWERS_OF_GUEST) throw new GuestDenied('busy')
      const stop = new AbortController()
      running.set(granted.memberId, own.add(stop))
      return {
        signal: AbortSignal.any([stop.signal, timeLimit(ANSWER_LIMIT_MS)]),
        noteUse: (tokens: TokenCounts) => noteUse(granted, { agentKind: agent, model }, tokens),
        release() {
          own.delete(stop)
          if (!own.size && running.get(granted.memberId) === own) running.delete(granted.memberId)
        },
      }
    },
    /** Ends what is on its way to a guest, who hears why. */
    end(memberId: string, reason: 'paused' | 'ended'): void {
      for (const stop of running.get(memberId) ?? []) stop.abort(new GuestDenied(reason))
    },
    isBusy: () => running.size > 0,
  }
}

/** What agents need of an answer's head. The rest may say whose account it is, and how much of it is used. */
const TOLD = ['content-type', 'retry-after', 'retry-after-ms', 'x-should-retry']

/** An answer without what it says of the owner, and of where the provider is. */
export function answerForGuest(
  { status, headers, body }: ModelAnswer,
  provider: CatalogProvider | undefined,
): ModelAnswer {
  const told = TOLD.flatMap((name) => (headers[name] === undefined ? [] : [[name, headers[name]] as const]))
  const kept: IncomingHttpHeaders = Object.fromEntries(told)
  return { status, headers: kept, body: status < 400 ? body : anonymous(body, provider) }
}

async function* anonymous(body: AsyncIterable<Buffer>, provider: CatalogProvider | undefined): AsyncGenerator<Buffer> {
  const chunks: Buffer[] = []
  let size = 0
  for await (const chunk of body) {
    chunks.push(chunk)
    size += chunk.byteLength
    if (size > MAX_REFUSAL_BYTES) break
  }
  const text = Buffer.concat(chunks).toString('utf8', 0, MAX_REFUSAL_BYTES)
  const routes = JSON.stringify([provider?.routing, provider?.models])
  yield Buffer.from(withoutIdentities(withoutAddresses(text, routes)))
}
