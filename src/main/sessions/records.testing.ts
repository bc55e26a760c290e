/*
 * Builds session records for tests on a given database, with a stubbed shell, an account that can
 * change hands and one window whose pushes are collected in a list. Requests made with `ask` run
 * through the router as calls of that window, and `told` reads the collected pushes back by
 * channel. The current owner is a name and a counter shared by the account stub and `switchOwner`.
 */
import { authorityOf } from '@marnu/maker-shared/authority'
import type { RequestChannel } from '@marnu/maker-shared/channels'
import type { QueuedAgentInput } from '@marnu/maker-shared/inputQueue'
import { createOwnerStay } from '../accounts'
import { createRouter, type Router } from '../foundation/router'
import type { DbClient } from '../localDb'
import { createSessionRecords } from '.'
import type { SessionRecordsOptions } from './types'

export const silentLogger = { debug() {}, info() {}, warn() {}, error() {}, fatal() {} }

/** What the user sends from the composer. */
export function typedInput(text: string, images: readonly object[] = []): QueuedAgentInput {
  // The id follows from the text: 'hi' gives 'input:hi', on the input and on its chat message
  // alike. Two inputs with the same text share one id, so messages that must differ need different
  // texts.
  const clientId = `input:${text}`
  return {
    ...{ authority: authorityOf('user'), clientId, text },
    persistedContent: JSON.stringify({ text, images, files: [] }),
    chatMessage: { clientId, role: 'user', content: text, createdAt: '2026-01-01T00:00:00Z' },
    createOpts: { agentKind: 'claude-code', workingDir: '/work', model: 'm', effort: null, permissionMode: 'ask' },
  }
}

type FileSide = Pick<SessionRecordsOptions, 'dialogueRoot' | 'storePicture' | 'removeAttachments' | 'isLookedAt'>

interface Push {
  readonly channel: string
  readonly payload: unknown
}

/** The session records of one run of the app, on a database that may outlive it, with one window that takes notes. */
export function startTestRecords(client: DbClient, files: Partial<FileSide> = {}) {
  const pushes: Push[] = []
  let owner = 'local'
  let switches = 0
  const stay = createOwnerStay(silentLogger)
  stay.ownerOpened()
  let storageWarnings = 0
  const window = {
    id: 1,
    isAlive: () => true,
    push: (channel: string, payload: unknown) => pushes.push({ channel, payload }),
  }
  const shell = { bridge: { onCall: () => () => {} }, windows: { all: () => [window] } }
  const router: Router = createRouter(shell as unknown as Parameters<typeof createRouter>[0])
  const accounts = {
    // The counter makes each stay distinct: after `switchOwner('local')` the key goes from
    // 'local#0' to 'local#1', and a scope captured before is out of date although the name is the
    // same.
    captureDataOwnerBroadcastScope: () => ({ ownerScopeKey: `${owner}#${switches}` }),
    isDataOwnerBroadcastScopeCurrent: ({ ownerScopeKey }: { readonly ownerScopeKey?: string }) =>
      ownerScopeKey === `${owner}#${switches}`,
    onOwnerOpened: stay.onOwnerOpened,
  }
  const records = createSessionRecords({
    localDb: { getDbClient: () => client },
    accounts,
    router,
    dialogueRoot: () => '/nowhere',
    ...files,
    onStorageBlocked: () => void storageWarnings++,
    logger: silentLogger,
  })
  records.registerRequests()
  return {
    records,
    router,
    pushes,
    // A function, because a plain number in this object would stay at 0.
    storageWarnings: () => storageWarnings,
    endOwnerWork: stay.endOwnerWork,
    /** What the windows were told on one channel, oldest first. */
    told: <T>(channel: string) => pushes.filter((push) => push.channel === channel).map(({ payload }) => payload as T),
    /** Without waiting for anything, as if some of it came too late. */
    switchOwner(next: string) {
      // The key changes before the old work is ended, so whatever still runs finds its scope out
      // of date at its next check.
      owner = next
      switches++
      void stay.endOwnerWork()
      stay.ownerOpened()
    },
    /** Asks as the window does. */
    async ask<F extends (...args: never[]) => unknown>(
      channel: RequestChannel<F>,
      ...args: Parameters<F>
    ): Promise<Awaited<ReturnType<F>>> {
      const caller = { kind: 'window', window } as unknown as Parameters<Router['dispatch']>[0]
      return (await router.dispatch(caller, channel.name, args)) as Awaited<ReturnType<F>>
    },
  }
}
