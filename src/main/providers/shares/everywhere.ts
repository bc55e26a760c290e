import { atomicWriteFileSync, readAtomicFileSync } from '@marnu/host-files/atomicFiles'
import type { AskedShare, ReceivedShare, SharePreview } from '@marnu/maker-shared/channels/providerShares'
import type { Invitation } from '@marnu/maker-shared/deviceLink/invitations'
import { throwIpcError } from '@marnu/maker-shared/ipcErrors'
import type { CatalogProvider } from '@marnu/maker-shared/modelCatalog'
import { parseJsonRecord } from '@marnu/maker-shared/records'
import type { DeviceLinkClient, PeerKey } from '../../deviceLink/types'
import { errorText } from '../../foundation/errorCode'
import type { Logger } from '../../foundation/types'
import { type FoundShare, hostOf } from './askOwner'
import { OFFER_CHANNEL } from './guestLine'
import { createReceivedShares, type ReceivedShares, type ReceivedSharesOptions } from './receivedShares'

/** The services of one region, and the way to the computers that share something there. */
export interface GuestRegion {
  readonly service: ReceivedSharesOptions['service']
  readonly reach: (computer: PeerKey) => Promise<Pick<DeviceLinkClient, 'invoke'>>
  readonly dispose: () => void
}

export interface EverywhereOptions
  extends Pick<ReceivedSharesOptions, 'setProviders' | 'onChanged' | 'onSettled' | 'clock'> {
  /** As the catalog has them, also from the time before this start. */
  readonly sharedProviders: () => readonly CatalogProvider[]
  /** That of the user's own account. */
  readonly home: GuestRegion
  readonly homeServer: () => string | null
  /** Undefined where no region has its service there. */
  readonly findRegion: (server: string) => Promise<string | undefined>
  readonly openRegion: (name: string) => Promise<GuestRegion>
  /** Notes in which other regions the user is a guest. */
  readonly regionsFile: string
  readonly log: Logger
}

interface Open {
  readonly shares: ReceivedShares
  readonly region: GuestRegion
}

const HOME = ''

/** What others let the user use, in the region of the user's account and in others. */
export function createReceivedEverywhere(options: EverywhereOptions) {
  const { sharedProviders, home, homeServer, findRegion, openRegion, regionsFile, setProviders, log } = options
  const provided = new Map<string, readonly CatalogProvider[]>()
  const opened = new Map<string, Open>([[HOME, begin(HOME, home)]])
  let isOver = false

  function begin(name: string, region: GuestRegion): Open {
    const shares = createReceivedShares({
      ...options,
      service: region.service,
      findProvider: (id) => sharedProviders().find((one) => one.id === id),
      askOffer: (share) => askForModels(region, share),
      setProviders(providers) {
        provided.set(name, providers)
        const answered = [...provided.values()].flat()
        const isWhole = readRegions().every((one) => provided.has(one)) && provided.has(HOME)
        // Those of a region that has not answered yet stay as they were at the last time.
        const others = isWhole ? [] : sharedProviders().filter(({ id }) => !answered.some((one) => one.id === id))
        setProviders([...answered, ...others])
      },
    })
    return { shares, region }
  }

  function readRegions(): readonly string[] {
    try {
      const { regions } = parseJsonRecord(readAtomicFileSync(regionsFile)) ?? {}
      return Array.isArray(regions) ? regions.filter((name) => typeof name === 'string' && name !== HOME) : []
    } catch (error) {
      log.warn('the regions of shared providers are not known', { error: errorText(error) })
      return []
    }
  }

  function noteRegion(name: string): void {
    try {
      const regions = [...new Set([...readRegions(), name])]
      atomicWriteFileSync(regionsFile, JSON.stringify({ version: 1, regions }))
    } catch (error) {
      log.warn('cross-region marker write failed', { error: errorText(error) })
    }
  }

  /** Of the service that has issued a link. */
  async function nameOf(server: string): Promise<string> {
    if (server === homeServer()) return HOME
    const name = await findRegion(server)
    return name ?? throwIpcError('REGION_MISMATCH', 'This link belongs to another Marnu service')
  }

  async function open(name: string): Promise<Open> {
    const before = opened.get(name)
    if (before) return before
    const region = await openRegion(name)
    const meanwhile = opened.get(name)
    if (meanwhile || isOver) region.dispose()
    if (meanwhile) return meanwhile
    if (isOver) return throwIpcError('DEVICE_LINK_NOT_CONNECTED', 'Account changed')
    const made = begin(name, region)
    opened.set(name, made)
    return made
  }

  const all = () => [...opened.values()]

  async function find(shareId: string): Promise<FoundShare | undefined> {
    let failure: unknown
    for (const { shares, region } of all()) {
      const share = await shares.find(shareId).catch((error) => {
        failure ??= error
      })
      if (share) return { share, region }
    }
    if (failure) throw failure
    return undefined
  }

  /** Who has asked for it, or is in it, is known to one region only. */
  const holding = (isHeld: (shares: ReceivedShares) => boolean): ReceivedShares =>
    all().find(({ shares }) => isHeld(shares))?.shares ?? (opened.get(HOME) as Open).shares

  return {
    find,
    list: (): readonly ReceivedShare[] => all().flatMap(({ shares }) => shares.list()),
    asked: (): readonly AskedShare[] => all().flatMap(({ shares }) => shares.asked()),
    async refresh(reason: string): Promise<void> {
      const others = readRegions().map((name) =>
        open(name).catch((error) => log.warn('another region is not reached', { name, error: errorText(error) })),
      )
      await Promise.all(others)
      await Promise.all(all().map(({ shares }) => shares.refresh(reason)))
    },
    async preview({ server, invitation }: Invitation): Promise<SharePreview> {
      const { region } = await open(await nameOf(server))
      return region.service.preview(invitation)
    },
    async join({ server, invitation }: Invitation): Promise<AskedShare> {
      const name = await nameOf(server)
      const { shares } = await open(name)
      const asked = await shares.join(invitation)
      if (name !== HOME) noteRegion(name)
      return asked
    },
    withdraw: (requestId: string) =>
      holding((shares) => shares.asked().some(({ request }) => request.requestId === requestId)).withdraw(requestId),
    leave: (memberId: string) =>
      holding((shares) => shares.list().some((share) => share.memberId === memberId)).leave(memberId),
    dispose(): void {
      isOver = true
      for (const { shares, region } of all()) {
        shares.dispose()
        region.dispose()
      }
    },
  }
}

async function askForModels({ reach }: GuestRegion, share: ReceivedShare): Promise<unknown> {
  const computer = hostOf(share)
  const answer = await (await reach(computer)).invoke(computer, { channel: OFFER_CHANNEL, args: [] })
  if (!answer.ok) throw Object.assign(new Error(answer.error.message), { code: answer.error.code })
  return answer.result
}
