/*
 * Runs a shell in a child process and lets its parent drive it by the names in `operations`.
 * Bridge calls from pages get fixed answers, so that the test knows what has to arrive. Besides
 * the answers, events go to the parent without an id, as they happen. `started` is sent last, when
 * requests are already listened to.
 */
import { throwIpcError } from '@marnu/maker-shared/ipcErrors'
import type { ManagedWindow } from './appWindow'
import { createShell } from './index'
import type { Rectangle, SmallWindow } from './types'

// A small host around the real shell, for its test: the parent process sends a request and gets {id, value} back.

const tell = (message: object) => process.send?.(message)
/**
 * The first argument is the app's folder; the rest is what this start hands over to an instance
 * that runs already.
 */
const appRoot = process.argv[2] ?? ''
const shell = await createShell({ version: '1.2.3', appRoot, args: process.argv.slice(3), log: () => {} })
// Another instance has taken the arguments. The parent then sees a clean exit and no `started`.
if (!shell) process.exit(0)

shell.lifecycle.onSecondInstance((args) => tell({ event: 'second', value: args }))
// The channels cover different outcomes: plain values, an object, an IPC error with a code, a
// rejection with an ordinary error, and null for the rest.
shell.bridge.onCall(({ kind, channel, args, sender }) => {
  if (channel === 'clipboard:copy-text') return [kind, sender.window.id, ...args]
  if (channel === 'layout:get') return { layout: { from: 'host' } }
  if (channel === 'layout:reset') throwIpcError('NOT_FOUND', 'no layout')
  if (channel === 'layout:set') return Promise.reject(new TypeError('a fault'))
  return null
})

/**
 * In the order of opening. `smallBounds` and `hideSmall` use the last one and answer undefined as
 * long as there is none.
 */
const smallWindows: SmallWindow[] = []
const operations: Record<string, (...args: never[]) => unknown> = {
  async open(route: string) {
    const window = (await shell.windows.open({ label: 'test', route })) as ManagedWindow
    for (const event of ['loading', 'ready', 'crashed', 'closed'] as const) {
      window.on(event, (value?: boolean) => tell({ event, window: window.id, value }))
    }
    return window.id
  },
  evaluate: (id: number, expression: string) => find(id).evaluate(expression),
  route: (id: number) => find(id).route(),
  processId: (id: number) => find(id).pageProcessId,
  push: (id: number, ...values: [string, ...unknown[]]) => find(id).push(...values),
  /** A site with one document. */
  site: (name: string, document: string) =>
    shell.sites.open(name, async ({ path }) =>
      path === '/' ? { headers: { 'content-type': 'text/html' }, body: Buffer.from(document) } : null,
    ),
  /** Answers the page's first word. */
  async hidden(site: string) {
    let isAnswered = false
    const page = await shell.hiddenPages.open({
      ...{ site, path: '/' },
      onMessage(value) {
        tell({ event: 'said', value })
        // The page may speak before `open` has handed out `page`, so the answer is put off to a
        // later turn of the event loop.
        if (!isAnswered) setImmediate(() => page.tell('hello'))
        isAnswered = true
      },
      onEnded: (value) => tell({ event: 'ended', value }),
    })
  },
  async small(bounds: Rectangle) {
    const small = await shell.otherPrograms.openSmallWindow({ label: 'small', route: '/?view=small' })
    small.window.on('ready', () => tell({ event: 'ready' }))
    // Kept before it is shown, so that other requests find it while `show` is still at work.
    smallWindows.push(small)
    await small.show(bounds)
    return small.window.id
  },
  smallBounds: () => smallWindows.at(-1)?.bounds(),
  hideSmall: () => smallWindows.at(-1)?.hide(),
  front: () => shell.otherPrograms.frontWindow(),
  windows: () => shell.windows.all().length,
  quit: () => shell.lifecycle.quit(),
}

/**
 * Throws for an unknown id, which the request handler turns into an answer with an error.
 */
function find(id: number): ManagedWindow {
  const window = shell?.windows.byId(id)
  if (!window) throw new Error(`no window ${id}`)
  return window as ManagedWindow
}

process.on('message', async ({ id, operation, args }: { id: number; operation: string; args: never[] }) => {
  try {
    // An operation that doesn't exist gives an answer without a value, not an error.
    tell({ id, value: await operations[operation]?.(...args) })
  } catch (error) {
    // Only the text crosses over, for example `Error: no window 7`.
    tell({ id, error: String(error) })
  }
})
tell({ event: 'started' })
