/*
 * Answers the windows' questions about spending and lets them set prices of their own. Each
 * handler checks its arguments first and then either reads sums from the spending table or works
 * with the price list and the user's own prices. The owner is captured anew for each reading of
 * the table, so the answer comes from whoever is signed in at that moment. Disposing of the result
 * takes the handlers off the router.
 */
import { AGENT_KINDS } from '@marnu/maker-shared/agentKinds'
import {
  type DailySpending,
  type PriceTarget,
  type SessionSpending,
  type SessionSum,
  spendingChannels,
} from '@marnu/maker-shared/channels/spending'
import { throwIpcError } from '@marnu/maker-shared/ipcErrors'
import { GATEWAY_PROVIDER_ID } from '@marnu/maker-shared/modelCatalog'
import { requireEnum, requireInteger, requireObject, requireString } from '../foundation/arguments'
import type { CaptureOwner } from '../foundation/ownerWork'
import type { Router } from '../foundation/router'
import type { Spending } from '.'
import { completePrice } from './ownPrices'
import { dayOf, firstDayOf } from './spendingDays'
import { readUseOf } from './useOfOthers'

const MAX_DAYS = 3660
const MAX_SESSIONS = 10
const MAX_ASKED_SESSIONS = 500

/**
 * A query that uses this has to group by cost_currency and cost_basis, or it would add up
 * different currencies. The amount of unpriced rows becomes 0, so a basis of null is what sets
 * them apart from free ones.
 */
const SUMS = `sum(input_tokens) AS inputTokens, sum(output_tokens) AS outputTokens, sum(cache_read_tokens) AS cacheReadTokens,
  sum(cache_create_tokens) AS cacheCreateTokens, coalesce(sum(cost_amount), 0) AS amount, cost_currency AS currency,
  cost_basis AS basis`

interface SpendingRequestsOptions {
  readonly captureOwner: CaptureOwner
  readonly router: Pick<Router, 'serve'>
  readonly spending: Pick<Spending, 'list' | 'own'>
}

/** What windows ask about tokens, costs and prices. */
export function serveSpendingRequests({ captureOwner, router, spending: { list, own } }: SpendingRequestsOptions) {
  const referenceOf = (target: PriceTarget) => list.find(target, { at: new Date() })
  const stop = router.serve(spendingChannels, {
    spending: {
      async readHistory(_, given) {
        const days = requireInteger(given, 'days', { min: 1, max: MAX_DAYS })
        const { db } = captureOwner()
        // Taken once, so that the first day and today still fit together when midnight passes
        // during the queries.
        const now = new Date()
        const since = firstDayOf(days, now)
        // The second query picks the sessions with the most tokens and then sums them up. It needs
        // the first day twice, or older rows of a picked session would count too. One session can
        // give several rows, so there may be more than MAX_SESSIONS. A deleted session has null
        // for a title, an unnamed one an empty string.
        const [daily, sessions] = await Promise.all([
          db.query<DailySpending>(
            `SELECT day, agent_kind AS agentKind, provider_id AS providerId, model, ${SUMS} FROM spending WHERE day >= ?
             GROUP BY day, agent_kind, provider_id, model, cost_currency, cost_basis ORDER BY day`,
            [since],
          ),
          db.query<SessionSpending>(
            `WITH most AS (
               SELECT session_id AS id, sum(input_tokens + output_tokens + cache_read_tokens + cache_create_tokens) AS tokens
               FROM spending WHERE day >= ? AND session_id IS NOT NULL GROUP BY session_id ORDER BY tokens DESC LIMIT ?)
             SELECT session_id AS sessionId,
               (SELECT coalesce(title, '') FROM sessions WHERE id = session_id AND status <> 'deleted') AS title, ${SUMS}
             FROM spending JOIN most ON most.id = session_id WHERE day >= ?
             GROUP BY session_id, cost_currency, cost_basis ORDER BY most.tokens DESC`,
            [since, MAX_SESSIONS, since],
          ),
        ])
        return { today: dayOf(now), days: daily, sessions }
      },
      readSessions(_, given) {
        if (!Array.isArray(given) || given.length > MAX_ASKED_SESSIONS) {
          return throwIpcError('INVALID_PARAMS', `sessionIds must be a list of at most ${MAX_ASKED_SESSIONS}`)
        }
        const ids = given.map((id) => requireString(id, 'sessionId'))
        // The ids travel as one JSON parameter, so the statement stays the same for any number of
        // them.
        return captureOwner().db.query<SessionSum>(
          `SELECT session_id AS sessionId, ${SUMS} FROM spending WHERE session_id IN (SELECT value FROM json_each(?))
           GROUP BY session_id, cost_currency, cost_basis`,
          [JSON.stringify(ids)],
        )
      },
      readUseOfOthers: (_, given) =>
        readUseOf('devices', captureOwner(), requireInteger(given, 'days', { min: 1, max: MAX_DAYS })),
      readPrice(_, given) {
        const target = readTarget(given)
        const charged = list.findCharged(target, {})
        if (!charged) return own.view(target, referenceOf(target))
        const { listed, paid } = charged
        // When paid is the very object that is listed, nothing is taken off, and own is null.
        return { reference: listed, own: paid === listed ? null : paid, hasConflict: false, isCharged: true }
      },
      async setPrice(_, givenTarget, givenPrice) {
        const target = readTarget(givenTarget)
        if (target.providerId === GATEWAY_PROVIDER_ID) {
          throwIpcError('PRECONDITION_FAILED', 'Marnu AI Gateway pricing cannot be overridden')
        }
        // Null takes the user's price away, while undefined from completePrice means a quote that
        // is not valid. The two must not be mixed up.
        const price = givenPrice === null ? null : completePrice(givenPrice)
        if (price === undefined) return throwIpcError('INVALID_PARAMS', 'invalid price override quote')
        // Looked up once, so that the price is stored and shown against the same reference.
        const reference = referenceOf(target)
        await own.set(target, price, reference)
        return own.view(target, reference)
      },
    },
  })
  return { dispose: stop }
}

/**
 * Builds a new object from the three checked fields, so whatever else a window sends along is
 * dropped.
 */
function readTarget(given: unknown): PriceTarget {
  const { providerId, agentKind, model } = requireObject(given, 'target')
  return {
    providerId: requireString(providerId, 'providerId', { maxLength: 256 }),
    agentKind: requireEnum(agentKind, AGENT_KINDS, 'agentKind'),
    model: requireString(model, 'model', { maxLength: 256 }),
  }
}
