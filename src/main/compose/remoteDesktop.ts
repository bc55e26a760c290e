/*
 * Sets up two independent parts on demand: the host, which shows this computer's screen to the
 * account's other devices, and the viewer, which shows theirs here. Both are bound to the owner,
 * load with requests on their own channels and get their lines from the same opener. The host can
 * also load without a request, when an owner is opened and a notes file from an earlier run is
 * still there to be mended.
 */
import path from 'node:path'
import { isReachable } from '@marnu/host-files/isReachable'
import { remoteDesktopChannels, remoteDesktopViewerChannels } from '@marnu/maker-shared/channels'
import { createLogger } from '../foundation/logger'
import type { OpenScreenLines } from '../remoteDesktop/directRoads'
import type { InputTurns } from '../remoteDesktop/inputTurns'
import type { Core } from './core'
import type { LinkedDevices } from './deviceLink'
import { createOnDemand, whenThere } from './onDemand'

/** The screen of this computer for the account's others, and theirs in windows here. */
export function connectRemoteDesktop(
  core: Core,
  { link, linePage: script }: LinkedDevices,
  inputTurns: () => Promise<InputTurns>,
): void {
  const { shell, router, accounts, texts, theme, readySteps, userDataDir } = core
  const { otherPrograms } = shell
  const notesFile = path.join(userDataDir, 'remote-screen.json')
  const log = createLogger('remote-desktop')
  const onDemand = createOnDemand(core)
  /** As files take them, with a page of their own. */
  const lineOpener = async (): Promise<OpenScreenLines> => {
    // The link is awaited along with the import, because a line can't be made without its ICE
    // servers. What comes back is a function, so both are fetched once for a host or viewer and
    // not for each line.
    const [{ createDirectLines }, { iceServers }] = await Promise.all([
      import('../deviceLink/files/directLines'),
      link(),
    ])
    return (site, news) => createDirectLines({ shell, script, iceServers, site, ...news, log })
  }
  const host = onDemand(
    'remote desktop',
    remoteDesktopChannels,
    async () => {
      const [{ createDesktopHost }, { createDeviceLinkSettings }, { devices }] = await Promise.all([
        import('../remoteDesktop'),
        import('../deviceLink/settings'),
        link(),
      ])
      return createDesktopHost({
        ...{ shell, router, text: texts.t, notesFile, openLines: await lineOpener(), log },
        inputTurns: await inputTurns(),
        display: otherPrograms.display,
        settings: createDeviceLinkSettings(accounts),
        // The account's list holds this computer too, and it is no counterpart for its own screen.
        listDevices: async () => (await devices()).filter(({ isSelf }) => !isSelf),
      })
    },
    { ofOwner: true },
  )
  // What a killed app has left undone.
  accounts.onOwnerOpened(() =>
    readySteps.add('screen as it was', async () => {
      // The look comes first, so that the host is not loaded merely to find nothing to mend.
      // Without a display the file is not even looked for.
      await whenThere(
        async () => otherPrograms.display !== undefined && (await isReachable(notesFile)),
        host,
        ({ mend }) => mend(),
      )
    }),
  )
  onDemand(
    'remote desktop viewer',
    remoteDesktopViewerChannels,
    async () => {
      const [{ createDesktopViewer }, { invoke }] = await Promise.all([import('../remoteDesktop'), link()])
      return createDesktopViewer({
        ...{ shell, router, invoke, clipboard: otherPrograms.clipboard, openLines: await lineOpener(), log },
        backgroundColor: theme.backgroundColor,
      })
    },
    { ofOwner: true },
  )
}
