/*
 * Starts the plug-in tools for tests without anything real behind them. By default one weather
 * plug-in is installed, its setup is ready and its calls succeed, while keeping a file fails, so a
 * test with attachments has to bring its own `files`. Calls are collected in `called`, and `state`
 * lets a test exchange the plug-ins while the tools are running.
 */
import type { GhostManifest } from '@marnu/maker-shared/ghosts/manifest'
import type { GhostCall, InstalledGhost } from '../../ghosts/types'
import type { ConsentDeps, ConsentReview } from '../framework'
import { createGhostTools, type GhostToolsOptions } from '.'

/**
 * The empty `card` still counts as one, so a call with this manifest also looks for its place in
 * the conversation.
 */
export const WEATHER: GhostManifest = {
  ...{ schemaVersion: 3, id: 'weather', name: 'Weather', version: '1.0.0', description: 'Tells the weather.' },
  tools: [{ name: 'forecast', description: 'For a town.', parameters: { type: 'object' } }],
  manual: { items: [{ name: 'Towns', description: 'Which there are', dir: 'manual' }] },
  card: {},
}

/**
 * `more` is spread last and can replace any field. A different `revision` stands for another
 * version of the same plug-in; a test that reads the manual needs a real `dir`.
 */
export const installedGhost = (
  manifest: GhostManifest = WEATHER,
  more: Partial<InstalledGhost> = {},
): InstalledGhost => ({
  ...{ key: `_root__${manifest.id}`, manifest, dir: '/nowhere', enabled: true, builtin: false, namespace: null },
  trust: { level: 'unverified', publisherSigned: false, publisherVerified: false, reviewed: false },
  revision: 'first',
  ...more,
})

/** The server with stand-ins for all that lies behind it. What a plug-in is asked arrives in `called`. */
export function startGhostTools(
  consent: ConsentDeps,
  reviewer: ConsentReview,
  options: Partial<GhostToolsOptions> & { readonly ghosts?: readonly InstalledGhost[] } = {},
) {
  const called: GhostCall[] = []
  const state = { ghosts: options.ghosts ?? [installedGhost()] }
  // The options come last, so a test's own functions replace these. With its own `calls`, `called`
  // stays empty.
  const tools = createGhostTools({
    access: {
      // Reads `state` at each call, not once, so an exchange is seen at the next lookup.
      list: () => state.ghosts,
      find(reference) {
        const ghost = state.ghosts.find(({ manifest }) => manifest.id === reference)
        return ghost ? { ok: true, ghost } : { ok: false, errorCode: 'GHOST_NOT_FOUND', message: 'gone' }
      },
    },
    calls: {
      async callGhostTool(call) {
        called.push(call)
        return { ok: true, result: { sky: 'blue' } }
      },
    },
    // The token spells out its plug-in and folder, so a test can tell what was opened.
    openDeposit: async (ghostKey, folder) => `${ghostKey} in ${folder}`,
    isPathAllowed: () => true,
    ensureSetup: async () => ({ ok: true }),
    describeNamedFiles: async () => '',
    showMedia: async () => {},
    assessSetup: () => ({ state: 'ready' }),
    connectAccount: async () => ({ ok: true }),
    files: { keep: async () => Promise.reject(new Error('nothing is kept')), pathOf: () => '' },
    forge: {} as never,
    // Texts come back as their keys, independent of the language.
    text: (key) => key,
    consent,
    ...reviewer,
    ...options,
  })
  return { tools, called, state }
}
