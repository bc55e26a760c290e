/*
 * Calls the service that keeps the shares, and turns its answers and errors into what the rest of
 * the app can use. The methods build a path below `SHARES_PATH` and send it through the one `ask`,
 * which maps errors. An answer that is needed is checked, by a parser of `shareRecords` or in
 * `invite` itself. A request to join takes two calls: first a card from the account service, then
 * the request that carries it.
 */
import { createHash } from 'node:crypto'
import type {
  OwnedShare,
  ReceivedShare,
  SharePreview,
  ShareRequestState,
} from '@marnu/maker-shared/channels/providerShares'
import { throwIpcError } from '@marnu/maker-shared/ipcErrors'
import { recordOf, recordsIn } from '@marnu/maker-shared/records'
import type { ServerApiOptions } from '../../cloud'
import { errorCode } from '../../foundation/errorCode'
import { parseOwned, parsePreview, parseReceived, parseRequestState } from './shareRecords'

/** Asks the service of shared providers, or that of the account, in the name of whoever is signed in. */
export type AskShares = (
  service: 'shares' | 'account',
  path: string,
  options: Pick<
    ServerApiOptions,
    'method' | 'body' | 'headers' | 'timeoutMs' | 'logLabel' | 'redactErrorDetails' | 'allowedRedactedErrorCodes'
  >,
) => Promise<unknown>

/**
 * It is also the log label of the requests below it, so that the label holds no id from a path.
 */
export const SHARES_PATH = '/api/device-link/provider-shares'
const ANSWER_LIMIT_MS = 15_000
const MAX_CARD_CHARS = 8192

/** What the user can do something about. */
const ACTIONABLE_CODES = {
  PROVIDER_SHARE_LINK_USED: 'PROVIDER_SHARE_LINK_USED',
  PROVIDER_SHARE_LINK_EXPIRED: 'PROVIDER_SHARE_LINK_EXPIRED',
  PROVIDER_SHARE_SELF: 'PROVIDER_SHARE_SELF',
  PROVIDER_SHARE_ALREADY_MEMBER: 'PROVIDER_SHARE_ALREADY_MEMBER',
  PROVIDER_SHARE_IDENTITY_INVALID: 'PROVIDER_SHARE_IDENTITY_INVALID',
  PROVIDER_SHARE_CROSS_REGION_DISABLED: 'PROVIDER_SHARE_CROSS_REGION_DISABLED',
  NOT_FOUND: 'NOT_FOUND',
  CONFLICT: 'PRECONDITION_FAILED',
} as const

/** An error of the service as a window may hear it. */
export function rethrowProviderShareError(error: unknown): never {
  // The table also translates: CONFLICT reaches the window as PRECONDITION_FAILED, the others
  // under their own names.
  const code = errorCode(error)
  const known = ACTIONABLE_CODES[code as keyof typeof ACTIONABLE_CODES]
  if (known) throwIpcError(known, 'Provider share request rejected')
  if (code === 'NETWORK_ERROR' || code === 'REQUEST_TIMEOUT') {
    throwIpcError('DEVICE_LINK_NOT_CONNECTED', 'Provider share service unreachable')
  }
  // Anything else goes on as it is, so that callers still see its own code.
  throw error
}

/** By it the owner's side knows who asks. It is good for one thing, such as an invitation. */
export async function fetchIdentityCard(ask: AskShares, purpose: string, subject: string): Promise<string> {
  // The hash ties the card to this one subject, and it is all that the account service gets of it:
  // 64 hex digits, however long the subject is.
  const nonce = createHash('sha256').update(subject).digest('hex')
  const answer = await ask('account', '/api/me/identity-card', {
    ...{ method: 'POST', timeoutMs: ANSWER_LIMIT_MS, redactErrorDetails: true },
    allowedRedactedErrorCodes: ['RATE_LIMITED', 'UNAUTHORIZED'],
    body: { audience: 'marnu-provider-share', purpose, nonce },
  }).catch(rethrowProviderShareError)
  const { card } = recordOf(answer)
  // An empty card, or one of more than 8192 characters, is refused here, before a request is sent
  // with it.
  if (typeof card === 'string' && card && card.length <= MAX_CARD_CHARS) return card
  return throwIpcError('PROVIDER_SHARE_IDENTITY_INVALID', 'Identity card unavailable')
}

export type ShareService = ReturnType<typeof createShareService>

/** The service that knows who shares which provider with whom. */
export function createShareService(askShares: AskShares) {
  // The codes that it allows and those that `rethrowProviderShareError` looks up come from one
  // table, so a new code needs a single entry. `body` is left out where there is none, as with a
  // GET.
  const ask = (path: string, method: 'GET' | 'POST' | 'DELETE' = 'GET', body?: unknown) =>
    askShares('shares', SHARES_PATH + path, {
      ...{ method, timeoutMs: ANSWER_LIMIT_MS, logLabel: SHARES_PATH, redactErrorDetails: true },
      allowedRedactedErrorCodes: Object.keys(ACTIONABLE_CODES),
      ...(body !== undefined && { body }),
    }).catch(rethrowProviderShareError)
  // An id must stay one segment of the path: "a/b" becomes "a%2Fb" and can't lead to another
  // address.
  const part = encodeURIComponent

  return {
    // One invalid share fails the whole list rather than leaving a gap that looks like a share
    // that has ended.
    listOwned: async (): Promise<readonly OwnedShare[]> =>
      recordsIn(recordOf(await ask('/owned')).shares).map(parseOwned),
    listReceived: async (): Promise<readonly ReceivedShare[]> =>
      recordsIn(recordOf(await ask('/received')).shares).map(parseReceived),
    /** The share of this computer's provider: the one that is there, or a new one. */
    share: async (providerId: string, providerLabel: string): Promise<OwnedShare> =>
      parseOwned(await ask('', 'POST', { providerId, providerLabel })),
    async invite(shareId: string): Promise<{ readonly invitation: string; readonly expiresAt: number }> {
      const { invitation, expiresAt } = recordOf(await ask(`/${part(shareId)}/invitations`, 'POST', {}))
      if (typeof invitation === 'string' && typeof expiresAt === 'number') return { invitation, expiresAt }
      return throwIpcError('INTERNAL', 'the service for shared providers has made no link')
    },
    // That the call doesn't fail is the answer here; what comes back is handed on unparsed.
    end: (shareId: string) => ask(`/${part(shareId)}`, 'DELETE'),
    settle: (requestId: string, action: 'approve' | 'reject') =>
      ask(`/requests/${part(requestId)}/${action}`, 'POST', {}),
    change: (memberId: string, action: 'pause' | 'resume' | 'remove') =>
      ask(`/members/${part(memberId)}/${action}`, 'POST', {}),
    preview: async (invitation: string): Promise<SharePreview> =>
      parsePreview(await ask('/preview', 'POST', { invitation })),
    // The card is made for this very invitation. It is fetched while the body is put together, so
    // if that fails, no request is sent.
    sendRequest: async (invitation: string): Promise<ShareRequestState> =>
      parseRequestState(
        await ask('/requests', 'POST', {
          invitation,
          identityCard: await fetchIdentityCard(askShares, 'share-request', invitation),
        }),
      ),
    readRequest: async (requestId: string): Promise<ShareRequestState> =>
      parseRequestState(await ask(`/requests/${part(requestId)}`)),
    withdraw: (requestId: string) => ask(`/requests/${part(requestId)}/withdraw`, 'POST', {}),
    leave: (memberId: string) => ask(`/received/${part(memberId)}/leave`, 'POST', {}),
  }
}
