/*
 * Joins both sides of provider sharing: what the owner lends from this computer and what others
 * lend to them. Guests come in over the line made by `serveGuests`; `owned` decides who may have
 * something, `answers` admits each model request and `models` fulfils it. Commands from the
 * windows go through `run` to the share service, then `owned` reads its snapshot anew and changes
 * are pushed back. Received shares can lie in the home region or in others, each of which gets its
 * own service and line. Call `begin` for the first snapshots, and `dispose` to end polling,
 * handlers and lines.
 */
import type { AgentKind } from '@marnu/maker-shared/agentKinds'
import { BRAND_NAME } from '@marnu/maker-shared/brandIdentity'
import {
  type OwnedShare,
  type ProviderShares,
  providerShareChannels,
  type ShareMember,
  type ShareRequest,
} from '@marnu/maker-shared/channels/providerShares'
import type { TokenCounts } from '@marnu/maker-shared/channels/spending'
import { throwIpcError } from '@marnu/maker-shared/ipcErrors'
import type { Shell } from '../../../shell/types'
import type { DeviceLinkClient, PeerKey } from '../../deviceLink/types'
import { requireEnum, requireObject, requireString } from '../../foundation/arguments'
import { type Clock, systemClock } from '../../foundation/clock'
import { errorText } from '../../foundation/errorCode'
import { createLogger } from '../../foundation/logger'
import type { OwnerWork } from '../../foundation/ownerWork'
import type { Router } from '../../foundation/router'
import { createStops } from '../../foundation/stops'
import type { HostText } from '../../foundation/types'
import { guestOf, readUseOf } from '../../spending'
import type { Providers } from '../types'
import { type AskOwnerOptions, createAskOwner } from './askOwner'
import { createReceivedEverywhere, type GuestRegion } from './everywhere'
import { createGuestAnswers } from './guestAnswers'
import { createGuestCredential, type ForeignRegion, GUEST_SCHEME, type GuestTokens } from './guestCredential'
import { createGuestLine, type ModelRequests } from './guestLine'
import { USE_DAYS, USE_TOLD_AFTER_MS } from './limits'
import { offerOf } from './offeredModels'
import { createOwnedShares } from './ownedShares'
import type { ReceivedSharesOptions } from './receivedShares'
import { scrubProviderShareLabel } from './shareLabels'
import { readShareLink, shareLinkOf, shareServiceAt } from './shareLinks'
import { type AskShares, createShareService } from './shareService'

export { answerForGuest } from './guestAnswers'
export { MAX_RUNS_OF_GUEST } from './limits'

/**
 * What it takes to be a guest in one other region: its requests from `ForeignRegion`, and a line
 * that stays open until `stop` is called.
 */
export interface OtherRegion extends ForeignRegion {
  /** A line of its own to the relay of that region. */
  openLine(scheme: string, tokens: GuestTokens): { readonly reach: GuestRegion['reach']; stop(): void }
}

export interface ProviderSharesOptions {
  readonly router: Pick<Router, 'serve'>
  readonly owner: OwnerWork
  readonly shell: {
    readonly windows: Pick<Shell['windows'], 'all' | 'focused'>
    readonly notifications: Shell['notifications']
  }
  readonly text: HostText
  /** The user wants to hear of things on the desktop. */
  readonly isNotified: () => boolean
  /**
   * Asks in the user's own account. It also gets the identity card that another region wants
   * before it hands out a guest credential.
   */
  readonly ask: AskShares
  /** Where the service of shared providers is. */
  readonly serviceAddress: () => string
  /**
   * Of the listed shares only those whose `hostDeviceId` equals this count as owned here, and a
   * guest with this very device id is refused.
   */
  readonly selfDeviceId: string
  readonly providers: Pick<Providers, 'catalog' | 'listProviders' | 'onProviderRemoved'>
  /** Those of others, from now on and with the next start. */
  readonly setProviders: ReceivedSharesOptions['setProviders']
  /** Guests can come from then on, also where the owner's own devices may not. */
  readonly openLine: () => Promise<unknown>
  /** The computer of somebody else, once there is a link to it. */
  readonly reach: (computer: PeerKey) => Promise<Pick<DeviceLinkClient, 'invoke'>>
  /** Every region, with the address of its service; empty where there is none. */
  readonly listRegions: () => Promise<readonly { readonly name: string; readonly server: string }[]>
  readonly openRegion: (name: string) => Promise<OtherRegion>
  /** Notes in which other regions the owner is a guest. */
  readonly regionsFile: string
  readonly askModel: AskOwnerOptions['ask']
  /** What answers requests of models here, for whoever `admit` lets in. */
  readonly serveModels: (admit: ReturnType<typeof createGuestAnswers>['admit']) => ModelRequests
  /** Counts what a guest has used. */
  readonly noteUse: (
    used: TokenCounts & { readonly agentKind: AgentKind; readonly providerId: string; readonly model: string },
    usedFor: string,
  ) => void
  readonly clock?: Clock
}

/** Providers that the owner lets others use, and those of others that the owner may use. */
export function createProviderShares(options: ProviderSharesOptions) {
  const { router, owner, shell, text, providers, selfDeviceId, openLine, clock = systemClock } = options
  const log = createLogger('provider-shares')
  const channels = providerShareChannels.providerShare
  const service = createShareService(options.ask)
  const findProvider = (id: string) => providers.catalog.getSelectableCatalog().providers.find((one) => one.id === id)
  const tellOwned = () => owner.push(channels.onOwnedChanged, undefined)
  // Worked out at each call, so a changed service address holds without a restart. It can yield
  // nothing, which `invite` checks before it shares anything.
  const ownService = () => shareServiceAt(options.serviceAddress())
  const tellReceived = () => owner.push(channels.onReceivedChanged, undefined)

  const owned = createOwnedShares({
    ...{ service, selfDeviceId, clock, log, onChanged: tellOwned },
    onRequested: tellRequest,
    // Comes from comparing two snapshots: a member who is gone has ended, one who went from active
    // to paused is paused. The first snapshot has no forerunner, so this never fires before
    // `answers` below exists. Only an ended guest also loses the link, and only after the farewell
    // delay; a paused one keeps it and can hear the reason.
    onRevoked(memberId, reason) {
      answers.end(memberId, reason)
      if (reason === 'ended') guestLine?.farewell(memberId)
    },
  })
  let cancelTelling: (() => void) | undefined
  const answers = createGuestAnswers({
    access: owned.checkGuestAccess,
    findProvider,
    // `providerId` comes from the guest's access and stands after `asked`, so a field of that name
    // in the request could not replace it. `guestOf(memberId)` is the key by which `list` finds
    // the use again.
    noteUse({ memberId, providerId }, asked, tokens) {
      options.noteUse({ ...asked, providerId, ...tokens }, guestOf(memberId))
      // Each use puts the news off again, so a burst is told once: uses at 0 and 1000 ms lead to
      // one push at 2500 ms, with a delay of 1500.
      cancelTelling?.()
      cancelTelling = clock.setTimer(tellOwned, USE_TOLD_AFTER_MS)
    },
  })
  const models = options.serveModels(answers.admit)
  // Undefined until `serveGuests` is called, hence the optional calls on it.
  let guestLine: ReturnType<typeof createGuestLine> | undefined

  const received = createReceivedEverywhere({
    ...{ clock, log, setProviders: options.setProviders, onChanged: tellReceived, regionsFile: options.regionsFile },
    sharedProviders: () => providers.catalog.getActiveCatalog().providers.filter(({ source }) => source === 'shared'),
    onSettled: (asked) => owner.push(channels.onSettled, asked),
    home: { service, reach: options.reach, dispose() {} },
    homeServer: ownService,
    // Both addresses have to be in the form that `shareServiceAt` gives, or the same service
    // written differently would not match. Undefined means that no listed region has it.
    findRegion: async (wanted) =>
      (await options.listRegions()).find(({ server }) => shareServiceAt(server) === wanted)?.name,
    async openRegion(name) {
      const region = await options.openRegion(name)
      // The requests and the line draw on one credential, so a renewal for either serves both.
      // Calls to the `account` service still go to the user's own region.
      const { askShares, tokens } = createGuestCredential(options.ask, region, clock)
      const line = region.openLine(GUEST_SCHEME, tokens)
      return { service: createShareService(askShares), reach: line.reach, dispose: line.stop }
    },
  })
  const askOwner = createAskOwner({
    find: received.find,
    ask: options.askModel,
    // The lookup has to wait for the refresh; before it, the entry that was just refused could be
    // found again.
    async findAnew(shareId) {
      await received.refresh('denied')
      return received.find(shareId)
    },
  })

  // Runs once for each request id as long as the app runs, so a request still open at the next
  // start is announced again. The windows hear of it in any case; the desktop notification is left
  // out while one of them has the focus or the user wants none.
  function tellRequest(share: OwnedShare, request: ShareRequest): void {
    owner.push(channels.onRequested, { share, request })
    if (shell.windows.focused() || !options.isNotified()) return
    const { displayName: name } = request
    const { providerId, providerLabel: provider } = share
    const onClick = () => {
      owner.push(channels.onOpenManage, { providerId })
      const window = shell.windows.all().find(({ label }) => label === 'main')
      window?.focus().catch((error) => log.warn('the main window did not come forward', { error: errorText(error) }))
    }
    const body = text('providerShare.notification.request', { name, provider })
    shell.notifications
      .show({ title: BRAND_NAME, body, onClick })
      .catch((error) => log.warn('a notification was not shown', { error: errorText(error) }))
  }

  async function list(): Promise<ProviderShares> {
    const shares = owned.list()
    // Without members there is nobody to match use with, so the reading is spared.
    const used = shares.some(({ members }) => members.length) ? await readUseOf('guests', owner, USE_DAYS) : []
    const withUse = (member: ShareMember): ShareMember => {
      const use = used.find(({ usedFor }) => usedFor === guestOf(member.memberId))
      return use ? { ...member, use } : member
    }
    return {
      owned: shares.map((share) => ({ ...share, members: share.members.map(withUse) })),
      received: received.list(),
      asked: received.asked(),
    }
  }

  const intentIn = (value: unknown) =>
    readShareLink(requireString(value, 'text', { maxLength: 8192 })) ??
    throwIpcError('INVALID_PARAMS', 'there is no link to a shared provider in it')

  const idOf = (value: unknown, name: string) => requireString(value, name, { maxLength: 128 })

  /** It holds here at once, whatever becomes of the request. */
  function shutOut(memberId: string, reason: 'paused' | 'ended'): void {
    // The bar refuses what the guest asks next, while `answers.end` deals with what is already
    // being answered. The bar stays until a snapshot agrees, so it outlasts a failed request to
    // the service. Until then `owned.list` shows the member as paused, even if the reason is
    // `ended`.
    owned.bar(memberId, reason)
    answers.end(memberId, reason)
    tellOwned()
  }

  // Carries out one command and reads the owned shares anew if it concerned them. `list` changes
  // nothing, and `withdraw` and `leave` belong to the received side, so these three return early.
  // If the service fails, the error goes to the caller and the refresh is skipped.
  async function run(command: Readonly<Record<string, unknown>>): Promise<void> {
    const action = requireEnum(command.action, ACTIONS, 'action')
    if (action === 'list') return
    if (action === 'withdraw') return received.withdraw(idOf(command.requestId, 'requestId'))
    if (action === 'leave') return received.leave(idOf(command.memberId, 'memberId'))
    if (action === 'end') {
      const shareId = idOf(command.shareId, 'shareId')
      // Everybody is shut out before the service is asked. An unknown share has no members here,
      // but the service is still told to end it.
      for (const { memberId } of owned.list().find((share) => share.shareId === shareId)?.members ?? []) {
        shutOut(memberId, 'ended')
      }
      await service.end(shareId)
    } else if (action === 'approve' || action === 'reject') {
      await service.settle(idOf(command.requestId, 'requestId'), action)
    } else {
      const memberId = idOf(command.memberId, 'memberId')
      // Lifting the bar alone lets nobody in whom the snapshot has as paused; that takes the
      // service's change and the refresh after it.
      if (action === 'resume') owned.unbar(memberId)
      else shutOut(memberId, action === 'pause' ? 'paused' : 'ended')
      await service.change(memberId, action)
    }
    await owned.refresh(action)
  }

  const stops = createStops(log)
  // `cancelTelling` and `guestLine` are read when stopping, not now: both are still undefined here
  // and change later.
  stops.add(
    () => cancelTelling?.(),
    owned.dispose,
    received.dispose,
    () => models.dispose(),
    () => guestLine?.dispose(),
    providers.onProviderRemoved((providerId) => {
      // Most removed providers need not be shared at all. For one that is, the refresh after `end`
      // finds its members gone, which revokes them through `onRevoked`.
      const share = owned.list().find((one) => one.providerId === providerId)
      if (!share) return
      service
        .end(share.shareId)
        .then(() => owned.refresh('provider removed'))
        .catch((error) => log.warn('a removed provider is still shared', { error: errorText(error) }))
    }),
    router.serve(providerShareChannels, {
      providerShare: {
        // Answers with the whole state after the command, so a window needs no second request.
        async command(_, value) {
          await run(requireObject(value, 'command'))
          return list()
        },
        async invite(_, id) {
          const providerId = idOf(id, 'providerId')
          const view = providers.listProviders().find((one) => one.id === providerId)
          const provider = findProvider(providerId)
          const server = ownService()
          if (!server) return throwIpcError('DEVICE_LINK_NOT_CONNECTED', 'Provider share service unreachable')
          // A provider received from somebody else can't be passed on, and one whose models are
          // all unfit for guests would give an empty offer. Both are refused before the service
          // hears of it.
          if (!view || !provider || provider.source === 'shared' || !Object.keys(offerOf(provider)).length) {
            return throwIpcError('PRECONDITION_FAILED', 'this provider has no models for others')
          }
          const label = scrubProviderShareLabel(view.name, [view.subscriptionAccount?.email])
          const { shareId } = await service.share(providerId, label)
          const { invitation, expiresAt } = await service.invite(shareId)
          // The order matters up to the return. The refresh brings the new share into the
          // snapshot, without which its guests would be refused; `expectGuests` then polls every 3
          // seconds for 15 minutes, which an empty snapshot would not allow. The line is open
          // before anybody can get the link.
          await owned.refresh('invite')
          owned.expectGuests()
          await openLine()
          return { link: shareLinkOf({ invitation, server }), expiresAt }
        },
        preview: async (_, value) => received.preview(intentIn(value)),
        join: async (_, value) => received.join(intentIn(value)),
      },
    }),
  )

  return {
    /** Looks what is shared, by the owner and with them. */
    async begin(): Promise<void> {
      await Promise.all([owned.refresh('start'), received.refresh('start')])
      // Without a share no guest can come, so the line waits for the first `invite`.
      if (owned.list().length) await openLine()
    },
    /** Guests come over this line from now on. The answer ends it. */
    serveGuests(client: DeviceLinkClient): () => void {
      const line = createGuestLine({
        ...{ client, models, clock, log },
        admit: owned.checkGuestAccess,
        async offer(guest) {
          // The provider is taken from the share that the guest is a member of, never from what
          // the guest sends. If it has left the catalog, the guest gets an empty offer rather than
          // an error.
          const { providerId } = await owned.checkGuestAccess(guest)
          const provider = findProvider(providerId)
          return provider ? offerOf(provider) : {}
        },
      })
      // Farewells and `dispose` reach only the line noted last, so end the former one with its
      // returned function before serving another client.
      guestLine = line
      return line.dispose
    },
    /** Asks for a model of somebody else. */
    askOwner,
    isBusy: answers.isBusy,
    dispose: stops.dispose,
  }
}

/**
 * In the first row `end` needs a `shareId` and the others but `list` a `requestId`; the second row
 * needs a `memberId`. A new action needs its own branch in `run`: the last one treats whatever is
 * neither `resume` nor `pause` as a removal and shuts the member out.
 */
const ACTIONS = [
  ...(['list', 'end', 'approve', 'reject', 'withdraw'] as const),
  ...(['pause', 'resume', 'remove', 'leave'] as const),
] as const
