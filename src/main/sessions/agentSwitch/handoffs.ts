import path from 'node:path'
import { type AgentKind, toStoredAgentKind } from '@marnu/maker-shared/agentKinds'
import { sessionChannels } from '@marnu/maker-shared/channels'
import { pathOfFileAddress } from '@marnu/maker-shared/fileAddress'
import { MEDIA_STORE_FOLDERS, parseBlobUrl } from '@marnu/maker-shared/mediaAddress'
import { createId } from '@paralleldrive/cuid2'
import type { OwnerWork } from '../../foundation/ownerWork'
import { repeatAfterLoss } from '../../localDb'
import { storeMessage } from '../persister/storeMessage'
import { type ToldMessage, writeHandoff } from './handoff'
import { ACCOUNT_CHARS_PER_TOKEN, MIN_ACCOUNT_CHARS, OUTSIDE_NEWS, USUAL_ACCOUNT_CHARS } from './limits'
import { readRoute } from './switchRoute'
import { findLatestAccount, readToldMessages, type StoredAccount, updateAccount } from './switchRows'
import type { AgentSwitchOptions } from './types'

interface HandoffStretch {
  readonly from: AgentKind
  readonly to: AgentKind
  /** Of the model that reads it, in tokens; zero when it is not known. */
  readonly contextWindow: number | undefined
  /** When the next agent left the conversation; -1 when it was never part of it. */
  readonly after: number
  readonly until: number
}

/** What agents are told of conversations that they have not had themselves, and whether they have heard it. */
export class Handoffs {
  readonly #userDataDir: string
  /** By session: the account that went out with the last input. */
  readonly #told = new Map<string, StoredAccount>()

  constructor({ userDataDir }: Pick<AgentSwitchOptions, 'userDataDir'>) {
    this.#userDataDir = userDataDir
  }

  async write(owner: OwnerWork, sessionId: string, stretch: HandoffStretch): Promise<string | null> {
    return this.#describe(await readToldMessages(owner, sessionId, stretch), stretch)
  }

  /**
   * The user has gone on elsewhere with a conversation, and the record that its agent goes on with here lacks that. The
   * agent hears of it with its next input, beside what it still has to hear.
   */
  async addNews(owner: OwnerWork, sessionId: string, messages: readonly ToldMessage[]): Promise<void> {
    const { agentKind, contextWindow, sdkSessionId } = (await readRoute(owner, sessionId))?.route ?? {}
    if (!agentKind) return
    const news = this.#describe(messages, { from: agentKind, to: agentKind, contextWindow, after: 0 })
    if (!news) return
    const latest = await findLatestAccount(owner, sessionId)
    const before = latest && isOpen(latest) ? latest.account : undefined
    const content = {
      reason: OUTSIDE_NEWS,
      sourceAgentKind: toStoredAgentKind(agentKind),
      handoff: [before?.handoff, news].filter(Boolean).join('\n\n'),
      resumedSdkSessionId: before ? before.resumedSdkSessionId : sdkSessionId,
      consumed: false,
    }
    await storeMessage(
      owner,
      {
        sessionId,
        clientId: createId(),
        role: 'context_rebuild',
        content: JSON.stringify(content),
        createdAt: Math.max(Date.now(), (latest?.createdAt ?? 0) + 1),
      },
      { silent: true },
    )
  }

  #describe(
    messages: readonly ToldMessage[],
    { from, to, contextWindow, after }: Omit<HandoffStretch, 'until'>,
  ): string | null {
    return writeHandoff({
      messages,
      from,
      to,
      isReturn: after >= 0,
      limit: contextWindow
        ? Math.max(MIN_ACCOUNT_CHARS, Math.floor(contextWindow * ACCOUNT_CHARS_PER_TOKEN))
        : USUAL_ACCOUNT_CHARS,
      findPicture: (address) => this.#findPicture(address),
    })
  }

  /** What the session's agent still has to hear. It is told again until the agent has answered to it. */
  async tell(owner: OwnerWork, sessionId: string): Promise<string | null> {
    const latest = await findLatestAccount(owner, sessionId)
    if (!latest || !isOpen(latest)) return null
    const route = (await readRoute(owner, sessionId))?.route
    // The app may have ended between the line and the switch.
    if (route?.agentKind !== latest.toAgentKind) return null
    const { resumedSdkSessionId } = latest.account
    const isLost = resumedSdkSessionId !== null && route?.sdkSessionId !== resumedSdkSessionId
    const told = isLost ? await this.#withWholeAccount(owner, sessionId, latest) : latest
    if (isLost) await updateAccount(owner, sessionId, told)
    this.#told.set(sessionId, told)
    return told.account.handoff
  }

  /** The agent has lost the conversation that it was to go on with: what it has missed is not enough. */
  async tellAll(owner: OwnerWork, sessionId: string): Promise<void> {
    const latest = await findLatestAccount(owner, sessionId)
    if (!latest?.account.resumedSdkSessionId) return
    await updateAccount(owner, sessionId, await this.#withWholeAccount(owner, sessionId, latest))
  }

  /** The conversation to go on with can't be opened: the next try begins a new one that is told everything. */
  async beginAnew(owner: OwnerWork, sessionId: string): Promise<void> {
    const latest = await findLatestAccount(owner, sessionId)
    if (!latest) return
    const { clientId, content, account } = await this.#withWholeAccount(owner, sessionId, latest)
    const fallback = {
      sessionId,
      boundaryClientId: clientId,
      boundaryContent: JSON.stringify({ ...content, ...account }),
      updatedAt: Date.now(),
    }
    await repeatAfterLoss(() => owner.db.tx('session.agentSwitchFallback', fallback))
    owner.push(sessionChannels.localDb.sessionsPush.onPatched, { sessionId, patch: { sdkSessionId: null } })
  }

  /** The account that the agent has just answered to. */
  takeTold(sessionId: string): StoredAccount | undefined {
    const told = this.#told.get(sessionId)
    this.#told.delete(sessionId)
    return told
  }

  noteAnswered(owner: OwnerWork, sessionId: string, told: StoredAccount): Promise<void> {
    return updateAccount(owner, sessionId, { ...told, account: { ...told.account, consumed: true } })
  }

  async #withWholeAccount(owner: OwnerWork, sessionId: string, stored: StoredAccount): Promise<StoredAccount> {
    const { fromAgentKind: from, toAgentKind: to, createdAt: until } = stored
    const contextWindow = (await readRoute(owner, sessionId))?.route.contextWindow ?? 0
    const handoff = from && to && (await this.write(owner, sessionId, { from, to, contextWindow, after: -1, until }))
    return { ...stored, account: { handoff, resumedSdkSessionId: null, consumed: false } }
  }

  #findPicture(address: string): string | undefined {
    const blob = parseBlobUrl(address)
    if (!blob) return pathOfFileAddress(address)
    const { hash, ext } = blob
    return path.join(this.#userDataDir, ...MEDIA_STORE_FOLDERS, hash.slice(0, 2), hash + ext)
  }
}

/** Somebody still has to be told it. Who only goes on with an own conversation may have lost that. */
export const isOpen = ({ account }: StoredAccount): boolean =>
  !account.consumed && (account.handoff !== null || account.resumedSdkSessionId !== null)
