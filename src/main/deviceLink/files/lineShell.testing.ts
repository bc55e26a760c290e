/*
 * Bundles the page script for direct lines and opens that page's surroundings for real: a local
 * page server, a hidden browser and the sites it may reach. The script must be built into the same
 * folder that is then served, and closing removes that folder.
 */
import { rmSync } from 'node:fs'
import path from 'node:path'
import { build } from 'esbuild'
import { createEndedSites } from '../../../shell/endedSites'
import { browserProgram } from '../../../shell/findBrowser'
import { createHiddenPages } from '../../../shell/hiddenPages'
import { createPageServer } from '../../../shell/pageServer'
import { createSites } from '../../../shell/sites'
import type { DirectLinesOptions } from './directLines'

/** The script of the page that holds direct lines, as the build makes it. */
export async function buildLinePage(folder: string): Promise<string> {
  // The entry point is relative, so the process has to run from the folder that contains src. The
  // key linePage gives the output its name.
  await build({
    entryPoints: { linePage: 'src/bridge/linePage/main.ts' },
    ...{ bundle: true, format: 'iife', target: 'chrome120', outdir: folder },
  })
  return path.join(folder, 'linePage.js')
}

/** The real browser for direct lines, and the sites that it reaches. */
export async function openLineShell(folder: string) {
  const server = await createPageServer(folder)
  const profileDir = path.join(folder, 'line-browser')
  const endedSites = createEndedSites(profileDir)
  const linePages = createHiddenPages({
    ...{ program: () => browserProgram(process.env), profileDir, env: process.env, reachesComputers: true },
    ...{ serverPort: server.port, sites: server.sites, endedSites, log: () => {} },
  })
  // No windows take part here, so nothing needs to be admitted or forgotten for them.
  const windows = { admitSite: () => {}, forgetSite: () => {} }
  const shell: DirectLinesOptions['shell'] = {
    linePages,
    sites: createSites({ server: server.sites, windows, hidden: endedSites }),
  }
  return {
    shell,
    async close(): Promise<void> {
      await linePages.close()
      await server.close()
      // Comes after both closings, since the browser's profile lies in this folder. The retries
      // help where files are still held for a moment.
      rmSync(folder, { recursive: true, force: true, maxRetries: 5, retryDelay: 200 })
    },
  }
}
