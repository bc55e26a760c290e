/*
 * Starts the whole host on a fake shell and checks that no request in the channel tree is left
 * without a handler. A wrapped router notes the names of all that is registered through it, and
 * the real router still does the work. Whatever the fake shell lacks is filled by an object that
 * accepts any call.
 */
import path from 'node:path'
import { type ChannelTree, hostChannels, isChannel } from '@marnu/maker-shared/channels'
import { expect, test, vi } from 'vitest'
import type { Shell } from '../../shell/types'
import { bootstrapHost } from '../bootstrap'
import * as routing from '../foundation/router'
import type { DesktopStartupStatus } from '../foundation/startup/startupStatus'
import { createFakeShell } from '../foundation/window/fakeShell.testing'

/**
 * Walks the tree down to its channels. Push channels are left out, since the host sends on them
 * and serves nothing.
 */
const requestsOf = (tree: ChannelTree): string[] =>
  Object.values(tree).flatMap((node) => {
    if (!isChannel(node)) return requestsOf(node)
    return node.kind === 'push' ? [] : [node.name]
  })

/** Does and answers nothing, whatever is asked of it. */
const nothing: object = new Proxy(() => {}, { get: (_, key) => answerOf(key), apply: () => nothing })
/**
 * "then" must be missing: otherwise await would take the object for a promise and wait forever for
 * a callback that is never called.
 */
const answerOf = (key: string | symbol) => (key === 'then' ? undefined : nothing)
const orNothing = <T extends object>(known: T): T =>
  new Proxy(known, { get: (target, key) => Reflect.get(target, key) ?? answerOf(key) })

test('the app is put together, and each request that a page can make has somebody who serves it', async () => {
  const served = new Set<string>()
  // Taken before the spy is set, so the mock calls the real function and not itself.
  const { createRouter } = routing
  vi.spyOn(routing, 'createRouter').mockImplementation((shell) => {
    const router = createRouter(shell)
    const note = (tree: ChannelTree) => {
      for (const name of requestsOf(tree)) served.add(name)
    }
    return {
      ...router,
      serve(channels, handlers) {
        note(channels)
        return router.serve(channels, handlers)
      },
      // Counts at registration; the load itself need not run.
      serveLater(channels, load) {
        note(channels)
        router.serveLater(channels, load)
      },
      handle(channel, handler) {
        note({ channel })
        return router.handle(channel, handler)
      },
    }
  })
  const desktop = createFakeShell()
  const { lifecycle, paths, dialogs, bridge } = desktop.shell
  const app = path.resolve('.')
  const shell: Shell = orNothing({
    ...desktop.shell,
    dialogs: orNothing(dialogs),
    bridge: orNothing(bridge),
    // Whoever quits at once has the app built, and no data opened.
    lifecycle: orNothing({ ...lifecycle, isQuitting: () => true }),
    paths: { ...paths, app, workers: path.join(app, 'dist/workers'), config: paths.userData },
  })
  try {
    await bootstrapHost(shell, nothing as DesktopStartupStatus)
  } finally {
    desktop.dispose()
  }
  // Comparing lists, not a number, makes a failure show the names that nobody serves.
  expect(requestsOf(hostChannels).filter((name) => !served.has(name))).toEqual([])
})
