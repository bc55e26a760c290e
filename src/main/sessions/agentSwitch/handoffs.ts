import path from 'node:path'
import type { AgentKind } from '@marnu/maker-shared/agentKinds'
import { sessionChannels } from '@marnu/maker-shared/channels'
import { pathOfFileAddress } from '@marnu/maker-shared/fileAddress'
import { MEDIA_STORE_FOLDERS, parseBlobUrl } from '@marnu/maker-shared/mediaAddress'
import type { OwnerWork } from '../../foundation/ownerWork'
import { repeatAfterLoss } from '../../localDb'
import { formatAgentSwitchBoundary } from './boundary'
import { writeHandoff } from './handoff'
import { ACCOUNT_CHARS_PER_TOKEN, MIN_ACCOUNT_CHARS, USUAL_ACCOUNT_CHARS } from './limits'
import { readRoute } from './route'
import { findBeginning, listBoundaries, readToldMessages, type StoredBoundary, updateBoundary } from './switchRows'
import type { AgentSwitchOptions } from './types'

interface HandoffStretch {
  readonly fromAgentKind: AgentKind
  /** Of the model that reads it, in tokens; zero when it is not known. */
  readonly contextWindow: number
  /** When the next agent left the conversation; -1 when it was never part of it. */
  readonly after: number
  readonly until: number
}

/** What new agents are told of their conversations, and whether they have heard it. */
export class Handoffs {
  readonly #userDataDir: string
  /** By session: the switch whose account went out with the last input. */
  readonly #told = new Map<string, StoredBoundary>()

  constructor({ userDataDir }: Pick<AgentSwitchOptions, 'userDataDir'>) {
    this.#userDataDir = userDataDir
  }

  async write(owner: OwnerWork, sessionId: string, stretch: HandoffStretch): Promise<string | null> {
    const { fromAgentKind, contextWindow, after } = stretch
    return writeHandoff({
      messages: await readToldMessages(owner, sessionId, stretch),
      fromAgentKind,
      isReturn: after >= 0,
      limit: contextWindow
        ? Math.max(MIN_ACCOUNT_CHARS, Math.floor(contextWindow * ACCOUNT_CHARS_PER_TOKEN))
        : USUAL_ACCOUNT_CHARS,
      findPicture: (address) => this.#findPicture(address),
    })
  }

  /** What the session's agent still has to hear. It is told again until the agent has answered to it. */
  async tell(owner: OwnerWork, sessionId: string): Promise<string | null> {
    const open = await this.#findOpen(owner, sessionId)
    if (!open) return null
    const { resumedSdkSessionId } = open.boundary
    const isLost = resumedSdkSessionId && (await readRoute(owner, sessionId))?.route.sdkSessionId !== resumedSdkSessionId
    const told = isLost ? await this.#tellAll(owner, sessionId, open) : open
    this.#told.set(sessionId, told)
    return told.boundary.handoff
  }

  /** The agent has lost the conversation that it was to go on with: what it has missed is not enough. */
  async tellAll(owner: OwnerWork, sessionId: string): Promise<void> {
    const [latest] = await listBoundaries(owner, sessionId, 1)
    if (!latest?.boundary.resumedSdkSessionId) return
    await this.#tellAll(owner, sessionId, latest)
  }

  /** The conversation to go on with can't be opened: the next try begins a new one that is told everything. */
  async beginAnew(owner: OwnerWork, sessionId: string, boundaryClientId: string): Promise<void> {
    const stored = (await listBoundaries(owner, sessionId)).find(({ clientId }) => clientId === boundaryClientId)
    if (!stored) return
    const { boundary } = await this.#withWholeAccount(owner, sessionId, stored)
    const boundaryContent = formatAgentSwitchBoundary(boundary)
    const updatedAt = Date.now()
    await repeatAfterLoss(() =>
      owner.db.tx('session.agentSwitchFallback', { sessionId, boundaryClientId, boundaryContent, updatedAt }),
    )
    owner.push(sessionChannels.localDb.sessionsPush.onPatched, { sessionId, patch: { sdkSessionId: null } })
  }

  /** The account that the agent has just answered to. */
  takeTold(sessionId: string): StoredBoundary | undefined {
    const told = this.#told.get(sessionId)
    this.#told.delete(sessionId)
    return told
  }

  noteAnswered(owner: OwnerWork, sessionId: string, told: StoredBoundary): Promise<void> {
    return updateBoundary(owner, sessionId, { ...told, boundary: { ...told.boundary, consumed: true } })
  }

  async #findOpen(owner: OwnerWork, sessionId: string): Promise<StoredBoundary | null> {
    const [latest] = await listBoundaries(owner, sessionId, 1)
    if (!latest || latest.boundary.consumed || latest.createdAt <= (await findBeginning(owner, sessionId))) return null
    // The app may have ended between the line and the switch.
    const isInForce = (await readRoute(owner, sessionId))?.route.agentKind === latest.boundary.toAgentKind
    return isInForce ? latest : null
  }

  async #tellAll(owner: OwnerWork, sessionId: string, stored: StoredBoundary): Promise<StoredBoundary> {
    const whole = await this.#withWholeAccount(owner, sessionId, stored)
    await updateBoundary(owner, sessionId, whole)
    return whole
  }

  async #withWholeAccount(owner: OwnerWork, sessionId: string, stored: StoredBoundary): Promise<StoredBoundary> {
    const { boundary, createdAt: until } = stored
    const { fromAgentKind } = boundary
    const contextWindow = (await readRoute(owner, sessionId))?.route.contextWindow ?? 0
    const handoff = await this.write(owner, sessionId, { fromAgentKind, contextWindow, after: -1, until })
    return { ...stored, boundary: { ...boundary, handoff, resumedSdkSessionId: null, consumed: false } }
  }

  #findPicture(address: string): string | undefined {
    const blob = parseBlobUrl(address)
    if (!blob) return pathOfFileAddress(address)
    const { hash, ext } = blob
    return path.join(this.#userDataDir, ...MEDIA_STORE_FOLDERS, hash.slice(0, 2), hash + ext)
  }
}
