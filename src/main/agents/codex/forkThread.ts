/*
 * Copies a conversation within Codex, whole or up to the turn that holds a given message. The
 * route to the model is prepared first and given back at the end, whether or not the copy
 * succeeds. Each use of a host has a lease of its own, so none is held between the copy and a
 * later discard.
 */
import type { ForkedConversation, ForkRequest } from '../../engine/types'
import type { AppServerHost } from './appServer/appServerHost'
import type { HostLease } from './appServer/hosts'
import type { CodexItem, CodexThread } from './appServer/protocol'
import { distrustSettings } from './folder'
import type { OpenThreadDeps } from './openThread'

const PAGE_SIZE = 50

interface Page {
  readonly data: readonly { readonly id: string; readonly items: readonly CodexItem[] }[]
  readonly nextCursor?: string | null
}

/** Copies a thread with all turns up to the one that holds the message. */
export async function forkThread(
  { hosts, modelRoute }: OpenThreadDeps,
  { sdkSessionId: threadId, lastMessageId, workingDir: cwd, model, providerId }: ForkRequest,
): Promise<ForkedConversation> {
  const access = await modelRoute.prepareCodex({ sessionId: `fork-of-${threadId}`, providerId, model })
  const key = access.usesOwnLogin ? 'own-login' : 'models'
  const withHost = async <Result>(use: (host: AppServerHost) => Promise<Result>): Promise<Result> => {
    const { host, release }: HostLease = await hosts.lease(key)
    return use(host).finally(release)
  }
  try {
    return await withHost(async (host) => {
      // Without a message the thread is copied whole. With one that is not found, findTurn throws,
      // so the copy never silently holds more than was asked for.
      const lastTurnId = lastMessageId && (await findTurn(host, threadId, lastMessageId))
      const { thread } = await host.request<{ thread: CodexThread }>('thread/fork', {
        threadId,
        ...(lastTurnId && { lastTurnId }),
        cwd,
        model: access.model,
        modelProvider: access.modelProvider,
        // What it was allowed last may be a profile that nobody else knows.
        sandbox: 'read-only',
        config: { ...access.config, projects: distrustSettings(cwd), thread_unload_delay_secs: 0 },
        excludeTurns: true,
      })
      await host.request('thread/unsubscribe', { threadId: thread.id })
      // This may be called long after the first lease has ended, so it takes a new one under the
      // same key.
      const discard = () =>
        withHost(async (next) => void (await next.request('thread/delete', { threadId: thread.id })))
      return { sdkSessionId: thread.id, discard }
    })
  } finally {
    access.release()
  }
}

async function findTurn(host: AppServerHost, threadId: string, messageId: string): Promise<string> {
  let cursor: string | null | undefined
  do {
    const params: object = { threadId, cursor, limit: PAGE_SIZE, itemsView: 'full' }
    const page: Page = await host.request('thread/turns/list', params)
    // A message may be known by the item's own id or by the one its client gave it, so either will
    // do.
    const turn = page.data.find(({ items }) => items.some(({ id, clientId }) => [id, clientId].includes(messageId)))
    if (turn) return turn.id
    // A missing, null or empty cursor ends the search. With 120 turns and pages of 50, that is
    // after the third page at the latest.
    cursor = page.nextCursor
  } while (cursor)
  throw new Error('Codex does not know the message to which the copy should go.')
}
