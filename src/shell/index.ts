import fs from 'node:fs/promises'
import path from 'node:path'
import { brandExecutableName, CURRENT_MARNU_REGION } from '@marnu/maker-shared/brandIdentity'
import { createBridgeServer } from './bridgeServer'
import type { DesktopServices, OtherPrograms } from './desktop'
import { createDialogPages } from './dialogPages'
import { createEndedSites } from './endedSites'
import { browserProgram, explainMissingBrowser, findBrowser } from './findBrowser'
import { startHelper } from './helpers'
import { createHiddenPages } from './hiddenPages'
import { createLifecycle, type ManagedLifecycle } from './lifecycle'
import { createPageLook } from './pageLook'
import { createPageServer } from './pageServer'
import { readFacts, readPaths } from './paths'
import { printPdf } from './printPdf'
import { becomeInstance, type Instance } from './singleInstance'
import { createSites } from './sites'
import type { Shell, ShellFacts, ShellPaths } from './types'
import { createWindows, type ManagedWindows } from './windows'

export type * from './types'

export interface CreateShellOptions {
  readonly version: string
  /** The folder that holds `dist` and `resources`. */
  readonly appRoot: string
  /** What a second start hands over. Left out, it is the command line after the script. */
  readonly args?: readonly string[]
  readonly env?: Readonly<Record<string, string | undefined>>
  /**
   * Starts the browser at once with an empty window, which the first window or dialog then takes, so that the rest of
   * the host loads meanwhile. False for a start that may show nothing.
   */
  readonly showAtOnce?: boolean
  readonly log?: (level: 'info' | 'warn' | 'error', text: string) => void
}

/** Starts the desktop shell. Null means that the app runs already and has taken our arguments: end without a word. */
export async function createShell(options: CreateShellOptions): Promise<Shell | null> {
  const { appRoot, version, env = process.env, args = process.argv.slice(2) } = options
  const log = options.log ?? ((level, text) => console[level](text))
  const facts = readFacts(version, env)
  const paths = readPaths(appRoot, env)

  let lifecycle: ManagedLifecycle | null = null
  const early: Parameters<ManagedLifecycle['secondInstance']>[] = []
  const instance = await claimUserData(facts, paths, env, {
    userData: paths.userData,
    args,
    workingDir: process.cwd(),
    onSecondInstance: (...start) => (lifecycle ? lifecycle.secondInstance(...start) : early.push(start)),
  })
  if (!instance) return null

  const [program, server] = await Promise.all([
    findBrowser({ env }),
    createPageServer(path.join(appRoot, 'dist/pages')),
  ])
  if (!program) {
    instance.release()
    return endWith(explainMissingBrowser({ env }))
  }
  const warn = (text: string) => log('warn', text)
  const bridges = createBridgeServer(server, warn)
  let desktop: DesktopServices | null = null
  let otherPrograms: OtherPrograms | null = null
  const openExternal = (address: string) => {
    if (!/^https?:/i.test(address)) return warn(`not opened, since it is no web address: ${address.slice(0, 200)}`)
    desktop?.opener.openExternal(address).catch((error: Error) => warn(`could not open an address: ${error.message}`))
  }
  const onAllLost = () => {
    process.stderr.write('Marnu ends, since its windows can no longer be shown.\n')
    lifecycle?.quit()
  }
  const windows = createWindows({ program, facts, paths, env, server, bridges, openExternal, log: warn, onAllLost })
  if (options.showAtOnce !== false) windows.prepare()
  const hiddenProfileDir = path.join(paths.userData, 'hidden-browser')
  const hiddenEndedSites = createEndedSites(hiddenProfileDir)
  const hiddenPages = createHiddenPages({
    ...{ program: async () => program, profileDir: hiddenProfileDir, env, serverPort: server.port, log: warn },
    ...{ sites: server.sites, endedSites: hiddenEndedSites },
  })
  const lineProfileDir = path.join(paths.userData, 'line-browser')
  const linePages = createHiddenPages({
    ...{ program: async () => program, profileDir: lineProfileDir, env, serverPort: server.port, log: warn },
    ...{ sites: server.sites, endedSites: createEndedSites(lineProfileDir), reachesComputers: true },
  })
  lifecycle = createLifecycle({
    log: warn,
    beforeClosing: instance.quitting,
    async close() {
      await otherPrograms?.close()
      await Promise.all([windows.closeAll(), hiddenPages.close(), linePages.close()])
      bridges.dispose()
      desktop?.dispose()
      await server.close()
    },
    release() {
      windows.kill()
      hiddenPages.kill()
      linePages.kill()
      instance.release()
    },
  })
  for (const start of early) lifecycle.secondInstance(...start)

  const { createDesktopServices, createOtherPrograms, createTroubles } = await import('./desktop') // after the browser's start, since it takes a while to load
  const pageLook = createPageLook(windows)
  desktop = await createDesktopServices({
    facts,
    paths,
    applicationName: brandExecutableName(CURRENT_MARNU_REGION),
    env,
    log,
    showDialogPage: createDialogPages(server, windows),
    pageClipboard: pageClipboard(windows),
    pageAppearance: windows,
    pageLook,
  })
  otherPrograms = createOtherPrograms({ facts, paths, env, clipboard: desktop.clipboard, windows, log: warn })
  const troubles = createTroubles(desktop.dialogs)
  const cannotTell = (error: Error) => warn(`a message could not be shown: ${error.message}`)
  let isDataGone = false
  instance.watchData(() => {
    if (isDataGone || lifecycle?.isQuitting()) return
    isDataGone = true
    log('error', `the data folder is gone: ${paths.userData}`)
    const text = troubles.dataGone(paths.userData)
    process.stderr.write(`${text}\n`)
    // Another window would need the browser's profile, which is gone with the folder.
    const told = windows.evaluate(`alert(${JSON.stringify(text)})`).catch(cannotTell)
    told.then(() => lifecycle?.quit())
  })
  // Some questions come when the last window is gone.
  windows.on('opened', (window) => window.on('ready', () => void pageLook()))
  windows.on('opened', (window) =>
    window.on('unresponsive', async () => {
      if (isDataGone) return // the page shows the message
      const again = await troubles.askAboutHungWindow(window).catch(cannotTell)
      // It may have closed meanwhile.
      if (again) await window.reload().catch((error: Error) => warn(`a page was not loaded anew: ${error.message}`))
    }),
  )
  return {
    ...desktop,
    otherPrograms,
    facts,
    paths,
    lifecycle,
    windows,
    bridge: bridges.bridge,
    sites: createSites({ server: server.sites, windows, hidden: hiddenEndedSites }),
    hiddenPages,
    linePages,
    browserProgram: () => browserProgram(env),
    printPdf: (html) => printPdf(html, env),
    startHelper: (script, helper) => startHelper(paths.workers, script, helper),
  }
}

/** Without a place for its data the app can't run at all: it says so and ends. */
async function claimUserData(
  facts: ShellFacts,
  paths: ShellPaths,
  env: NonNullable<CreateShellOptions['env']>,
  instance: Parameters<typeof becomeInstance>[0],
): Promise<Instance | null> {
  try {
    await makeFolder(paths.userData)
    return await becomeInstance(instance)
  } catch (error) {
    const sentence = `Marnu can't use its data folder ${paths.userData}: ${explain(error)}`
    process.stderr.write(`${sentence}\n`)
    await tellWithoutData(sentence, facts, paths, env)
    process.exit(1)
  }
}

/** What the user can do about the usual reasons; the others speak for themselves. */
function explain(error: unknown): string {
  const { code, message = String(error) } = error as NodeJS.ErrnoException
  if (code === 'ENOSPC' || code === 'EDQUOT') return 'the disk is full. Free some space and start again.'
  if (code === 'EACCES' || code === 'EPERM' || code === 'EROFS') {
    return 'it may not be written. Allow that, or name another folder in TOVRA_USER_DATA_DIR.'
  }
  return message
}

/** Not Node's recursive form: below a place that takes no folders, such as /proc, that never comes to an end. */
async function makeFolder(folder: string): Promise<void> {
  const make = () =>
    fs.mkdir(folder, { mode: 0o700 }).catch((error: NodeJS.ErrnoException) => {
      if (error.code !== 'EEXIST') throw error
    })
  await make().catch(async (error: NodeJS.ErrnoException) => {
    if (error.code !== 'ENOENT' || path.dirname(folder) === folder) throw error
    await makeFolder(path.dirname(folder))
    await make()
  })
}

const BOX_LIMIT_MS = 60_000

/** A message box of the desktop's own, where there is one: a window of ours would need the data folder. */
async function tellWithoutData(
  message: string,
  facts: ShellFacts,
  paths: ShellPaths,
  env: NonNullable<CreateShellOptions['env']>,
) {
  const none = () => Promise.reject(new Error('there is no window'))
  const spare = await fs.mkdtemp(path.join(paths.temp, 'marnu-')).catch(() => null) // then there is no box either
  if (!spare) return
  const show = async () => {
    const { createDesktopServices } = await import('./desktop')
    const { dialogs } = await createDesktopServices({
      facts,
      paths: { ...paths, userData: spare },
      applicationName: brandExecutableName(CURRENT_MARNU_REGION),
      env,
      log: () => {},
      showDialogPage: none,
      pageClipboard: { writeText: none, readText: none, writePng: none },
      pageAppearance: { isDark: () => null, onDarkChange: () => () => {} },
      pageLook: async () => '',
    })
    await dialogs.showMessageBox({ type: 'error', message, buttons: ['OK'] })
  }
  const limit = new Promise((resolve) => setTimeout(resolve, BOX_LIMIT_MS))
  await Promise.race([show().catch(() => {}), limit]) // the sentence stands on the terminal in any case
  await fs.rm(spare, { recursive: true, force: true })
}

function endWith(sentence: string): never {
  process.stderr.write(`${sentence}\n`)
  process.exit(1)
}

function pageClipboard(windows: ManagedWindows): Shell['clipboard'] {
  return {
    async writeText(text) {
      await windows.evaluate(`navigator.clipboard.writeText(${JSON.stringify(text)})`)
    },
    async readText() {
      return String(await windows.evaluate('navigator.clipboard.readText()'))
    },
    async writePng(png) {
      const address = `data:image/png;base64,${Buffer.from(png).toString('base64')}`
      await windows.evaluate(
        `fetch(${JSON.stringify(address)}).then(r => r.blob()).then(b => navigator.clipboard.write([new ClipboardItem({ 'image/png': b })]))`,
      )
    },
  }
}
