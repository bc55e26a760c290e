/*
 * Joins page server, hidden pages, media files, sites, slots, runtime and calls around one
 * temporary folder, so that each opened set is apart from others. A map in memory takes the place
 * of the installed plug-ins. Installing, changing and removing write to it first and then tell the
 * listeners, through which the joined parts can follow. Whoever opens a set must close it, which
 * ends the parts and deletes the folder.
 */
import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import os from 'node:os'
import path from 'node:path'
import type { GhostManifest } from '@marnu/maker-shared/ghosts/manifest'
import { build } from 'esbuild'
import { createEndedSites } from '../../shell/endedSites'
import { browserProgram } from '../../shell/findBrowser'
import { createHiddenPages } from '../../shell/hiddenPages'
import { createPageServer } from '../../shell/pageServer'
import { createSites } from '../../shell/sites'
import { createMediaFiles } from '../media/mediaStore'
import { createMediaServer } from '../media/serveMedia'
import { createGhostCalls } from './calls'
import { createGhostRuntime, createGhostSlots } from './runtime'
import { createGhostSites, type GhostSitesOptions } from './site'
import type { InstalledGhost } from './types'

const log = { debug() {}, info() {}, warn() {}, error() {}, fatal() {} }

/**
 * A test that gives no database can use everything that doesn't read one.
 */
interface TestGhostOptions {
  readonly answerLimitMs?: number
  readonly db?: GhostSitesOptions['owner']['db']
}

/** The real sites, pages and calls of plug-ins, in a real browser, with plug-ins that a test writes itself. */
export async function openTestGhosts({ answerLimitMs, db }: TestGhostOptions = {}) {
  const dir = mkdtempSync(path.join(os.tmpdir(), 'marnu-ghosts-'))
  // The script is built into the folder that is also handed out as the app's path. Its source path
  // is relative, so tests have to run from the root of the package.
  await build({
    entryPoints: { ghostPage: 'src/bridge/ghostPage/main.ts' },
    ...{ bundle: true, format: 'iife', target: 'chrome120', outdir: path.join(dir, 'dist/bridge') },
  })
  // Comes before the hidden pages, which need its port and its sites.
  const server = await createPageServer(dir)
  const endedSites = createEndedSites(path.join(dir, 'hidden'))
  const hiddenPages = createHiddenPages({
    ...{ program: () => browserProgram(process.env), profileDir: path.join(dir, 'hidden'), env: process.env },
    ...{ serverPort: server.port, sites: server.sites, endedSites, log: () => {} },
    ...(answerLimitMs && { answerLimitMs }),
  })
  // There are no windows here, so admitting a site to them or forgetting it has nothing to do.
  const noWindows = { admitSite: () => {}, forgetSite: () => {} }
  const shell = {
    sites: createSites({ server: server.sites, windows: noWindows, hidden: endedSites }),
    ...{ hiddenPages, paths: { app: dir } as GhostSitesOptions['shell']['paths'] },
  }

  const ghosts = new Map<string, InstalledGhost>()
  const listeners = new Set<(ghosts: readonly InstalledGhost[]) => void>()
  const tell = () => {
    for (const listener of listeners) listener([...ghosts.values()])
  }
  const installed = {
    list: () => [...ghosts.values()],
    find: (key: string) => ghosts.get(key),
    onChanged(listener: (ghosts: readonly InstalledGhost[]) => void) {
      listeners.add(listener)
      return () => listeners.delete(listener)
    },
  }
  const files = createMediaFiles(dir)
  const shown: unknown[] = []
  const sites = createGhostSites({
    ...{ shell, installed, log, ownerDir: path.join(dir, 'owner') },
    owner: {
      // A getter, so that the error comes when something reads the database and not already while
      // this object is made.
      get db() {
        if (!db) throw new Error('this test has no database')
        return db
      },
    },
    media: {
      files,
      serve: createMediaServer(
        files,
        () => false,
        async () => null,
      ),
    },
    // Media and opened links land in the same array, in the order in which they came.
    showMedia: (media) => shown.push(media),
    openLink: (_ghost, url) => shown.push(url),
  })
  // Runtime and calls get the same slots that are returned, so what a test adds there reaches
  // both.
  const slots = createGhostSlots(log)
  const runtime = createGhostRuntime({ shell, installed, sites, slots, log })
  const calls = createGhostCalls({ installed, runtime, slots, log })

  return {
    ...{ dir, server, shell, installed, sites, slots, runtime, calls, files, shown },
    /** Writes its package, and installs it in place of the former one. */
    install(id: string, content: Readonly<Record<string, string>>, more: Partial<GhostManifest> = {}): InstalledGhost {
      const key = `_root__${id}`
      // Counts up with each installation over an existing one: "1", then "2". After a removal it
      // begins at "1" again.
      const revision = String(Number(ghosts.get(key)?.revision ?? 0) + 1)
      // Each revision has a folder of its own, so a file that the new package lacks isn't found
      // among those of the former.
      const folder = path.join(dir, 'packages', id, revision)
      for (const [name, text] of Object.entries(content)) {
        // Names may contain folders, such as "ui/panel.html".
        mkdirSync(path.dirname(path.join(folder, name)), { recursive: true })
        writeFileSync(path.join(folder, name), text)
      }
      const manifest = { ...{ schemaVersion: 3, id, name: id, version: '1.0.0' }, ...more } as GhostManifest
      const trust = { level: 'unverified', publisherSigned: false, publisherVerified: false, reviewed: false } as const
      const ghost = {
        ...{ key, manifest, dir: folder, enabled: true, builtin: false },
        namespace: null,
        trust,
        revision,
      }
      // Stored before the listeners hear of it, so that one that calls find gets the new state.
      ghosts.set(key, ghost)
      tell()
      return ghost
    },
    /** The user allows something, or takes it back: the package stays the same. */
    change(ghost: InstalledGhost, facts: Partial<InstalledGhost>): void {
      // Builds on the object that is passed in and not on the stored one: hand in the latest, or
      // earlier changes are lost.
      ghosts.set(ghost.key, { ...ghost, ...facts })
      tell()
    },
    remove(key: string): void {
      ghosts.delete(key)
      tell()
    },
    async close(): Promise<void> {
      // From the users down to what they use: calls and runtime end before the browser and the
      // server, and the folder goes last because the browser's profile lies in it.
      calls.dispose()
      await runtime.dispose()
      sites.dispose()
      await hiddenPages.close()
      await server.close()
      // Tries again a few times, as files of a browser that has just ended can still be held for a
      // moment.
      rmSync(dir, { recursive: true, force: true, maxRetries: 5, retryDelay: 200 })
    },
  }
}
