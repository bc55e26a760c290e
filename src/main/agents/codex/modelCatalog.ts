/*
 * Writes a catalog of models for Codex when its own doesn't fit a session, because the window is
 * too small there or because subagents are to choose among certain models. It starts from the
 * catalog that Codex has built in, changes or adds the entries in question, and stores the result
 * as a file whose path is the answer. What Codex says of itself is read once and kept, and the
 * files are named by their content, so equal requests share one. If anything fails, the session
 * goes on without such a file.
 */
import { createHash } from 'node:crypto'
import fs from 'node:fs/promises'
import path from 'node:path'
import { atomicWriteFileSync } from '@marnu/host-files/atomicFiles'
import type { CatalogModel } from '@marnu/maker-shared/modelCatalog'
import { isRecord, type JsonRecord, parseJsonRecord, textOf } from '@marnu/maker-shared/records'
import { errorText } from '../../foundation/errorCode'
import type { Logger } from '../../foundation/types'
import type { AppServerHost } from './appServer/appServerHost'
import type { CodexHosts } from './appServer/hosts'
import { readFallbackInstructions } from './fallbackInstructions'

/** Codex takes a model that it doesn't know for one with this window, and gives no model a larger one than it has by its catalog. */
const DEFAULT_WINDOW = 272_000
const KEPT_CATALOGS = 20

export interface CatalogRequest {
  /** The session's. */
  readonly model: string
  /**
   * In tokens. It only has an effect when it is larger than what the catalog allows the model.
   */
  readonly window: number
  /** What Codex may give to subagents. It chooses among what it finds in its catalog. */
  readonly forSubagents: readonly CatalogModel[]
}

export interface ModelCatalogs {
  /** The file of a catalog that says so. Nothing when Codex' own does. */
  find(host: AppServerHost, request: CatalogRequest): Promise<string | undefined>
}

export function createModelCatalogs(
  { runCodex, appHome }: Pick<CodexHosts, 'runCodex' | 'appHome'>,
  log: Pick<Logger, 'warn'>,
): ModelCatalogs {
  const readBundled = once(async () => parseCodexModelCatalog(await runCodex(['debug', 'models', '--bundled'])))
  // The argument counts only for the first successful call: the instructions read from that host
  // then serve all later ones.
  const readInstructions = once((host: AppServerHost) => readFallbackInstructions(host, appHome))

  return {
    async find(host, { model, window, forSubagents }) {
      // The cheap way out: with a window of up to 272,000 and no models for subagents, Codex isn't
      // even run.
      if (window <= DEFAULT_WINDOW && !forSubagents.length) return undefined
      try {
        const bundled = await readBundled()
        // A model that Codex knows keeps its whole entry. Only for others are the fallback
        // instructions needed, and so they are read only then.
        const describe = async (slug: string) =>
          bundled.find((known) => known.slug === slug) ?? unknownModel(slug, await readInstructions(host))
        const own = await describe(model)
        // With 400,000 asked for and 272,000 in the entry this is true. An entry without a maximum
        // gives NaN, which makes it false and leaves the entry as it is.
        const isWider = window > Number(own.max_context_window)
        if (!isWider && !forSubagents.length) return undefined
        // The session's own model is described above already and would otherwise appear twice. The
        // others are numbered after it is taken out: of A, B and C in a session with A, B gets
        // priority 2 and C gets 3. What the offer says goes over what Codex knows.
        const offered: readonly JsonRecord[] = await Promise.all(
          forSubagents
            .filter(({ id }) => id !== model)
            .map(async (offer, index) => ({ ...(await describe(offer.id)), ...offerOf(offer), priority: index + 2 })),
        )
        const wider: JsonRecord = isWider ? { ...own, max_context_window: window, context_window: window } : own
        const named = [wider, ...offered]
        // Entries that are described anew are dropped here, so that the built-in one doesn't stand
        // beside its replacement.
        const others = bundled
          .filter(({ slug }) => !named.some((one) => one.slug === slug))
          // Nobody serves them here.
          .map((one) => (forSubagents.length ? { ...one, visibility: 'hide' } : one))
        return await persistCatalog(appHome, JSON.stringify({ models: [...others, ...named] }))
      } catch (error) {
        log.warn('Codex goes on with its own catalog of models', { model, window, error: errorText(error) })
        return undefined
      }
    },
  }
}

/** What the agent reads of a model before it chooses one. */
function offerOf({ id, name, description, contextWindow = DEFAULT_WINDOW, efforts }: CatalogModel): JsonRecord {
  // A description that would only repeat the id is null. Without a known window the default is
  // stated, both as the usual and as the largest one.
  return {
    display_name: name,
    description: description ?? (name === id ? null : name),
    visibility: 'list',
    supported_reasoning_levels: efforts.map((effort) => ({ effort, description: effort })),
    context_window: contextWindow,
    max_context_window: contextWindow,
  }
}

/** A failure is tried again by the next one who asks. */
function once<Args extends readonly unknown[], Result>(read: (...args: Args) => Promise<Result>) {
  let result: Promise<Result> | undefined
  return (...args: Args): Promise<Result> => {
    // The promise itself is kept, not its result, so those who ask while it is still running share
    // one reading.
    result ??= read(...args).catch((error) => {
      // Cleared before the error is passed on. Everyone who waited gets the failure, and the next
      // call starts afresh.
      result = undefined
      throw error
    })
    return result
  }
}

export function parseCodexModelCatalog(text: string): readonly JsonRecord[] {
  const models = parseJsonRecord(text)?.models
  if (!Array.isArray(models) || !models.length) {
    throw new Error('embedded Codex model catalog must contain a non-empty models array')
  }
  // One bad entry rejects the whole catalog, since entries are found and replaced by their slug.
  const invalid = models.findIndex((model) => !isRecord(model) || !textOf(model.slug))
  if (invalid >= 0) throw new Error(`embedded Codex model catalog has an invalid model at index ${invalid}`)
  return models
}

/** As Codex sees models that it doesn't know. */
const unknownModel = (slug: string, instructions: string): JsonRecord => ({
  slug,
  display_name: slug,
  description: null,
  supported_reasoning_levels: [],
  shell_type: 'unified_exec',
  visibility: 'none',
  supported_in_api: true,
  priority: 99,
  base_instructions: instructions,
  include_skills_usage_instructions: false,
  include_plugin_usage_instructions: false,
  include_apps_usage_instructions: false,
  supports_reasoning_summary_parameter: true,
  default_reasoning_summary: 'auto',
  support_verbosity: false,
  truncation_policy: { mode: 'bytes', limit: 10_000 },
  context_window: DEFAULT_WINDOW,
  max_context_window: DEFAULT_WINDOW,
  effective_context_window_percent: 95,
  experimental_supported_tools: [],
})

/** The same content is the same file. */
async function persistCatalog(home: string, text: string): Promise<string> {
  const folder = path.join(home, 'marnu-runtime', 'model-catalogs')
  await fs.mkdir(folder, { recursive: true, mode: 0o700 })
  // Any change in the content gives another name, so a file that a running thread was given is
  // never filled with something else.
  const file = path.join(folder, `catalog-${createHash('sha256').update(text).digest('hex')}.json`)
  const now = new Date()
  // This does two things at once: it marks the file as just used, and by failing it tells that
  // there is none yet.
  const isThere = await fs.utimes(file, now, now).then(
    () => true,
    () => false,
  )
  // A file that is there has the same content by its name and needs no writing.
  if (!isThere) atomicWriteFileSync(file, text)
  // Another thread that opens just now may have removed the same ones.
  await removeOldest(folder).catch(() => undefined)
  return file
}

async function removeOldest(folder: string): Promise<void> {
  const names = await fs.readdir(folder)
  // Counts all names in the folder. With 21 files, the one unused for longest goes.
  if (names.length <= KEPT_CATALOGS) return
  const files = await Promise.all(
    names.map(async (name) => ({ name, usedAt: (await fs.stat(path.join(folder, name))).mtimeMs })),
  )
  // Latest use first. The file just written or touched is thus among those at the front, which
  // stay.
  files.sort((a, b) => b.usedAt - a.usedAt)
  // With `force`, a file that is already gone is no error.
  await Promise.all(files.slice(KEPT_CATALOGS).map(({ name }) => fs.rm(path.join(folder, name), { force: true })))
}
