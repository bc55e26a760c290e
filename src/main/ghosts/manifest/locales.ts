/*
 * Checks the translation file of a plug-in, picks the file that suits the user's language, and
 * lays its texts over the manifest. The steps are separate: `findGhostLocale` gives only the entry
 * for a language, the content must pass `validateGhostLocale` against the same manifest, and the
 * result goes to `localizeGhostManifest`. Texts are matched by tool name, key or schema pointer,
 * and whatever has no translation keeps the manifest's own words.
 */
import type { GhostManifest } from '@marnu/maker-shared/ghosts/manifest'
import * as z from 'zod'
import { resolveGhostSchemaLocale } from './schemaTexts'

/**
 * A plug-in's texts in one language. They replace those of the manifest, by the names of what they belong to:
 * `{ "name": "…", "tools": { "search": { "description": "…", "parameters": { "/properties/query": { … } } } } }`.
 */
export type GhostLocale = z.infer<typeof locale>

/**
 * Trimmed before its length is checked, so a text of blanks is refused. No empty text gets
 * through, which is why a plain truth test is enough below to tell whether one is there.
 */
const text = z.string().trim().min(1).max(4000)
/**
 * The names are those of the manifest's own fields, because the object is spread over a secret,
 * connection or requirement as it stands.
 */
const described = z.strictObject({ label: text.optional(), hint: text.optional() })
const schemaText = z.strictObject({ title: text.optional(), description: text.optional() })

/**
 * A key that isn't listed refuses the file instead of being ignored, so a misspelt one comes to
 * the author's notice.
 */
const locale = z.strictObject({
  name: text.max(80).optional(),
  description: text.max(500).optional(),
  mainViewTitle: text.max(80).optional(),
  tools: z
    .record(
      z.string(),
      z.strictObject({ description: text.optional(), parameters: z.record(z.string(), schemaText).optional() }),
    )
    .optional(),
  manual: z.record(z.string(), z.strictObject({ name: text.optional(), description: text.optional() })).optional(),
  /** Of secrets, connections and requirements, by their keys. */
  labels: z.record(z.string(), described).optional(),
  recommendations: z
    .array(z.strictObject({ title: text, prompt: text }))
    .max(12)
    .optional(),
})

export function validateGhostLocale(
  value: unknown,
  manifest: GhostManifest,
): { readonly ok: true; readonly locale: GhostLocale } | { readonly ok: false; readonly reason: string } {
  const read = locale.safeParse(value)
  if (!read.success) {
    const [issue] = read.error.issues
    return { ok: false, reason: `${issue?.path.join('.')}: ${issue?.message}` }
  }
  // Only tool names are compared with the manifest. Labels, manual entries and schema pointers
  // that match nothing pass and have no effect. A manifest without tools refuses any tool named
  // here.
  const tools = manifest.tools?.map(({ name }) => name) ?? []
  const unknown = Object.keys(read.data.tools ?? {}).find((name) => !tools.includes(name))
  return unknown === undefined
    ? { ok: true, locale: read.data }
    : { ok: false, reason: `tools.${unknown}: no such tool` }
}

/** The file of the language, of its relative, or the English one. */
export function findGhostLocale(locales: GhostManifest['locales'], language: string): string | undefined {
  if (!locales) return undefined
  const wanted = language.toLowerCase()
  const [family] = wanted.split('-')
  const names = Object.keys(locales)
  // From the closest to the farthest: with files for `en` and `zh-CN`, `zh-TW` finds neither
  // itself nor plain `zh`, then takes `zh-CN` as its relative; `de` ends at `en`. Without an
  // English file it gets undefined.
  const found =
    names.find((name) => name.toLowerCase() === wanted) ??
    names.find((name) => name.toLowerCase() === family) ??
    names.find((name) => name.toLowerCase().split('-')[0] === family) ??
    names.find((name) => name.toLowerCase() === 'en')
  return found && locales[found]
}

/**
 * Builds a new manifest and leaves the given one unchanged; without a locale it returns the same
 * object. A title or recommendations count only where the manifest has a main view or
 * recommendations of its own, so a translation can't add such a part.
 */
export function localizeGhostManifest(manifest: GhostManifest, locale: GhostLocale | undefined): GhostManifest {
  if (!locale) return manifest
  const { labels = {}, tools = {}, manual = {}, mainViewTitle, recommendations } = locale
  // Labels go by key alone: one entry for `token` renames the secret, a node binding and a setup
  // requirement of that key together.
  const labelled = <T extends { readonly key: string }>(one: T): T => ({ ...one, ...labels[one.key] })
  const { network, node, setup, mainView } = manifest
  return {
    ...manifest,
    name: locale.name ?? manifest.name,
    ...(locale.description && { description: locale.description }),
    ...(mainView && mainViewTitle && { mainView: { ...mainView, title: mainViewTitle } }),
    ...(recommendations && manifest.recommendations && { recommendations }),
    ...(manifest.tools && {
      tools: manifest.tools.map((tool) => {
        const texts = tools[tool.name]
        if (!texts) return tool
        // Stays undefined for a tool without parameters, even if the locale has texts for them, so
        // that no `parameters` field is added below.
        const parameters = texts.parameters && resolveGhostSchemaLocale(tool.parameters, texts.parameters)
        return {
          ...tool,
          ...(texts.description && { description: texts.description }),
          ...(parameters !== undefined && { parameters: parameters as NonNullable<typeof tool.parameters> }),
        }
      }),
    }),
    ...(manifest.manual && {
      manual: { items: manifest.manual.items.map((item) => ({ ...item, ...manual[item.name] })) },
    }),
    ...(network && {
      network: {
        ...network,
        ...(network.secrets && { secrets: network.secrets.map(labelled) }),
        ...(network.connections && { connections: network.connections.map(labelled) }),
      },
    }),
    ...(node && {
      node: { ...node, ...(node.secretBindings && { secretBindings: node.secretBindings.map(labelled) }) },
    }),
    ...(setup && { setup: { requires: setup.requires.map(({ anyOf }) => ({ anyOf: anyOf.map(labelled) })) } }),
  }
}
