import { type DeepLinkAction, systemIntegrationChannels } from '@marnu/maker-shared/channels'
import type { Core } from './core'
import { createOnDemand } from './onDemand'

/** More than this waits only when no window ever comes. */
const MAX_WAITING = 32

/** What the operating system hands over, and the entries by which it finds the app. */
export function connectSystemIntegration(core: Core) {
  const { shell, router, readySteps } = core
  const { deepLinks, loginItem, systemEntries } = systemIntegrationChannels

  // The main window fetches it, since it may not be there yet. A second start brings it to the front.
  const waiting: DeepLinkAction[] = []
  router.serve({ deepLinks }, { deepLinks: { take: () => waiting.splice(0) } })
  function show(...actions: readonly DeepLinkAction[]): void {
    waiting.push(...actions)
    waiting.splice(0, waiting.length - MAX_WAITING)
    router.push(deepLinks.onArrived, undefined)
  }
  async function open(args: readonly string[], workingDir: string, source: 'start' | 'second-start'): Promise<void> {
    if (!args.length) return
    const { readLaunch } = await import('../foundation/launch')
    show(...(await readLaunch(args, workingDir, source)))
  }
  void open(process.argv.slice(2), process.cwd(), 'start')
  shell.lifecycle.onSecondInstance((args, workingDir) => void open(args, workingDir, 'second-start'))

  createOnDemand(core)('system entries', { loginItem, systemEntries }, async () => {
    const { serveSystemEntries } = await import('../foundation/launch/systemEntries')
    return serveSystemEntries(router, await shell.systemEntries())
  })
  readySteps.add('system entries', async () => {
    if (process.connected) process.send?.('started') // the command for terminals waits for it
    await (await shell.systemEntries()).renew()
  })
  /** In the main window, which comes to the front. */
  return async (action: DeepLinkAction): Promise<void> => {
    show(action)
    await shell.windows
      .all()
      .find(({ label }) => label === 'main')
      ?.focus()
  }
}
