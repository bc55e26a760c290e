/*
 * Sets the shape and the size limits of recipes and site guides with zod, and derives the types
 * from the same schemas, so that a change here alters both the check at run time and what the
 * compiler accepts.
 */
import * as z from 'zod'

const name = z.string().min(1).max(200)
const text = z.string().max(20_000)
const script = z.string().min(1).max(50_000)
const timeoutMs = z.number().int().min(0).max(120_000).optional()

/**
 * The action picks the one variant that a step is checked against. Keys that the variant doesn't
 * know are dropped without an error, and a wait may come with no condition at all.
 */
const stepSchema = z.discriminatedUnion('action', [
  z.object({ action: z.literal('navigate'), url: z.string().min(1).max(8000) }),
  z.object({
    ...{ action: z.literal('wait'), loadState: z.enum(['domcontentloaded', 'load']).optional() },
    ...{ selector: z.string().max(2000).optional(), fn: script.optional(), timeoutMs },
  }),
  z.object({
    ...{ action: z.literal('extract'), as: name },
    extract: z.object({ fields: z.record(name, z.string().min(1).max(2000)) }),
  }),
  z.object({ action: z.literal('evaluate'), fn: script, as: name.optional(), timeoutMs }),
])

/** One job on a site, step by step. */
export const recipeSchema = z.object({
  id: name,
  match: z.array(name).min(1).max(100),
  description: text,
  inputs: z.record(name, z.object({ required: z.boolean() })),
  steps: z.array(stepSchema).min(1).max(100),
  output: text,
})

/** What is worth knowing of a site. */
export const siteGuideSchema = z.object({
  site: name,
  auth: text,
  entry: z.record(name, z.string().max(8000)),
  recipes: z.array(name).max(1000),
  notes: text,
})

export type Recipe = z.infer<typeof recipeSchema>
export type RecipeStep = z.infer<typeof stepSchema>
export type SiteGuide = z.infer<typeof siteGuideSchema>

/** By file: its text. */
export type RecipeFiles = ReadonlyMap<string, string>
