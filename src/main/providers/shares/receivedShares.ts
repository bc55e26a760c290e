/*
 * Keeps the list of providers that others share with the user and turns it into catalog entries. A
 * poll reads the list, puts the models already known into the catalog at once, and then asks the
 * owners' computers for newer ones without waiting for them. A request that the user has sent has
 * its own timer until it is settled, and an approval leads back into a fresh poll. Reads that come
 * back after `dispose` are dropped.
 */
import type { AskedShare, ReceivedShare, SharePreview } from '@marnu/maker-shared/channels/providerShares'
import { sharedProviderId } from '@marnu/maker-shared/channels/providerShares'
import { throwIpcError } from '@marnu/maker-shared/ipcErrors'
import type { CatalogProvider } from '@marnu/maker-shared/modelCatalog'
import { type Clock, steadyNow } from '../../foundation/clock'
import { errorText } from '../../foundation/errorCode'
import type { Logger } from '../../foundation/types'
import { OFFER_HOLDS_MS, PAUSED_POLL_MS, RECEIVED_POLL_MS, REQUEST_POLL_MS } from './limits'
import { providerOf, readOffer } from './offeredModels'
import { createPolling } from './polling'
import type { ShareService } from './shareService'

export interface ReceivedSharesOptions {
  readonly service: Pick<
    ShareService,
    'listReceived' | 'sendRequest' | 'readRequest' | 'withdraw' | 'leave' | 'preview'
  >
  /** Asks the owner's computer for the models that it offers. */
  readonly askOffer: (share: ReceivedShare) => Promise<unknown>
  /** As the catalog has them, also from the time before this start. */
  readonly findProvider: (providerId: string) => CatalogProvider | undefined
  readonly setProviders: (providers: readonly CatalogProvider[]) => void
  readonly onChanged: () => void
  readonly onSettled: (asked: AskedShare) => void
  readonly clock: Clock
  readonly log: Logger
}

/** The providers of others that the user may use, and those that the user has asked for. */
export function createReceivedShares(options: ReceivedSharesOptions) {
  const { service, askOffer, findProvider, setProviders, onChanged, onSettled, clock, log } = options
  // By request id, and pending ones only. Taking one out also ends its timer, which looks here
  // before it asks again.
  const asked = new Map<string, AskedShare>()
  const known = new Map<string, CatalogProvider['models']>()
  const offeredAt = new Map<string, number>()
  // Undefined until the first list has come, which differs from an empty list: `find` fails on the
  // one and answers undefined on the other.
  let shares: readonly ReceivedShare[] | undefined
  let offers: Promise<unknown> | undefined

  async function readShares(): Promise<void> {
    const listed = await service.listReceived()
    if (polling.isOver()) return
    // The first list differs from undefined even if it is empty, so it is announced as well.
    const isSame = JSON.stringify(listed) === JSON.stringify(shares)
    shares = listed
    // What a computer that is off now has offered before stays.
    putIntoCatalog(listed)
    if (!isSame) onChanged()
    // Other people's computers may take long, and who only asks what is shared needn't wait for them.
    offers = Promise.all(listed.map(readModels))
  }

  function putIntoCatalog(listed: readonly ReceivedShare[]): void {
    const providers = listed.flatMap((share) => {
      // Models heard in this run go first, then those that the catalog still has. A share with
      // neither stays out until its owner's computer has answered.
      const models = known.get(share.shareId) ?? findProvider(sharedProviderId(share.shareId))?.models
      return models ? [providerOf(share, models)] : []
    })
    // This replaces the whole set, so a share that is no longer listed leaves the catalog.
    setProviders(providers)
  }

  async function readModels(share: ReceivedShare): Promise<void> {
    const { shareId, status, hostOnline } = share
    // A share that was not asked for yet counts from minus infinity, so its age is infinite and it
    // is not fresh.
    const isFresh = steadyNow() - (offeredAt.get(shareId) ?? Number.NEGATIVE_INFINITY) < OFFER_HOLDS_MS
    if (status !== 'active' || !hostOnline || isFresh) return
    // Noted before the wait, so that a poll that comes meanwhile doesn't ask the same computer
    // again. A failure takes it back.
    offeredAt.set(shareId, steadyNow())
    try {
      const offer = readOffer(await askOffer(share))
      if (polling.isOver()) return
      known.set(shareId, offer)
      // With the list as it is by now, not as it was at the ask: a share that has gone meanwhile
      // doesn't come back.
      putIntoCatalog(shares ?? [])
    } catch (error) {
      offeredAt.delete(shareId)
      log.info('the models of a shared provider are not known yet', { shareId, error: errorText(error) })
    }
  }

  const polling = createPolling({
    read: readShares,
    nextAfter: () => (shares?.some(({ status }) => status === 'paused') ? PAUSED_POLL_MS : RECEIVED_POLL_MS),
    ...{ clock, log, label: 'received shares' },
  })

  function follow(requestId: string): void {
    clock.setTimer(async () => {
      const one = asked.get(requestId)
      if (!one || polling.isOver()) return
      const request = await service.readRequest(requestId).catch((error) => {
        log.warn('provider share request status failed', { error: errorText(error) })
        // A failed read leaves the request as it was, pending, so the next round looks at it
        // again.
        return one.request
      })
      // The user may have withdrawn it during the read.
      if (polling.isOver() || !asked.has(requestId)) return
      if (request.status === 'pending') return follow(requestId)
      asked.delete(requestId)
      if (request.status === 'approved') {
        // A read that began before the approval might lack the new share. The list is read anew
        // and the models are asked for, so that both are done when `onSettled` tells of it.
        await polling.refreshAnew('approved')
        await offers
      } else onChanged()
      if (!polling.isOver()) onSettled({ ...one, request })
    }, REQUEST_POLL_MS)
  }

  return {
    list: () => shares ?? [],
    asked: (): readonly AskedShare[] => [...asked.values()],
    /** Undefined for what isn't shared with the user; fails while nobody knows. */
    async find(shareId: string): Promise<ReceivedShare | undefined> {
      if (!shares) await polling.refresh('resolve')
      if (!shares) return throwIpcError('DEVICE_LINK_NOT_CONNECTED', 'shared providers are not loaded yet')
      return shares.find((share) => share.shareId === shareId)
    },
    refresh: polling.refreshAnew,
    async join(invitation: string): Promise<AskedShare> {
      const preview: SharePreview | null = await service.preview(invitation).catch(() => null)
      const request = await service.sendRequest(invitation)
      if (polling.isOver()) return throwIpcError('DEVICE_LINK_NOT_CONNECTED', 'Account changed')
      const one = { request, preview }
      if (request.status === 'pending') {
        asked.set(request.requestId, one)
        follow(request.requestId)
      }
      onChanged()
      return one
    },
    async withdraw(requestId: string): Promise<void> {
      await service.withdraw(requestId)
      asked.delete(requestId)
      onChanged()
    },
    async leave(memberId: string): Promise<void> {
      await service.leave(memberId)
      await polling.refreshAnew('left')
    },
    dispose: polling.dispose,
  }
}

export type ReceivedShares = ReturnType<typeof createReceivedShares>
