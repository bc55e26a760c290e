/*
 * Turns the texts of recipe and guide files into checked objects, keyed by recipe id or by site.
 * Both ways of loading go through the same parsing, which throws with the file's name in the
 * message: the strict way lets that error out, the lenient one collects it and goes on with the
 * next file.
 */
import { createHash } from 'node:crypto'
import type * as z from 'zod'
import { errorText } from '../../foundation/errorCode'
import { type Recipe, type RecipeFiles, recipeSchema, type SiteGuide, siteGuideSchema } from './format'

export interface RecipeLayer {
  readonly recipes: ReadonlyMap<string, Recipe>
  readonly siteGuides: ReadonlyMap<string, SiteGuide>
}

export interface UserRecipeLayer extends RecipeLayer {
  /** Changes with the files. */
  readonly version: string
  readonly diagnostics: readonly string[]
}

/** Fails with the first bad file. */
export function parseRecipes(files: RecipeFiles): Map<string, Recipe> {
  const recipes = new Map<string, Recipe>()
  for (const [file, text] of files) {
    const recipe = parseRecipe(file, text)
    if (recipes.has(recipe.id)) throw new Error(`duplicate recipe id "${recipe.id}" (${file})`)
    recipes.set(recipe.id, recipe)
  }
  return recipes
}

/** The same for the guides. Of one site the last guide counts. */
export const parseSiteGuides = (files: RecipeFiles): Map<string, SiteGuide> =>
  new Map([...files].map(([file, text]) => parseSiteGuide(file, text)).map((guide) => [guide.site, guide]))

/** What users and agents have written: a bad file costs only itself. */
export function buildUserRecipes(recipeFiles: RecipeFiles, guideFiles: RecipeFiles): UserRecipeLayer {
  const recipes = new Map<string, Recipe>()
  const siteGuides = new Map<string, SiteGuide>()
  const diagnostics: string[] = []
  const each = <T>(
    files: RecipeFiles,
    parse: (file: string, text: string) => T,
    keep: (it: T, file: string) => void,
  ) => {
    for (const [file, text] of files) {
      try {
        keep(parse(file, text), file)
      } catch (error) {
        diagnostics.push(errorText(error))
      }
    }
  }
  each(recipeFiles, parseRecipe, (recipe, file) => {
    // The order of the files decides: the first recipe with an id stays, while for guides below
    // the last one of a site replaces the others.
    if (recipes.has(recipe.id)) diagnostics.push(`duplicate user recipe id "${recipe.id}" (${file}); kept first`)
    else recipes.set(recipe.id, recipe)
  })
  each(guideFiles, parseSiteGuide, (guide) => siteGuides.set(guide.site, guide))
  return { recipes, siteGuides, version: versionOf(recipeFiles, guideFiles), diagnostics }
}

const parseRecipe = (file: string, text: string) => parse(`recipe ${file}`, text, recipeSchema)
const parseSiteGuide = (file: string, text: string) => parse(`siteguide ${file}`, text, siteGuideSchema)

function parse<T>(what: string, text: string, schema: z.ZodType<T>): T {
  let value: unknown
  try {
    value = JSON.parse(text)
  } catch (error) {
    throw new Error(`${what}: invalid JSON — ${errorText(error)}`)
  }
  const parsed = schema.safeParse(value)
  if (parsed.success) return parsed.data
  throw new Error(`${what}: ${issuesOf(parsed.error)}`)
}

/**
 * A path such as steps, 0, url becomes "steps.0.url: " with the message after it, and several
 * issues stand on one line.
 */
export const issuesOf = ({ issues }: z.ZodError): string =>
  issues.map(({ path, message }) => `${path.join('.')}: ${message}`).join('; ')

/**
 * Sorting makes the result independent of the order in which the files were read. Recipes and
 * guides stay two lists, so a file that moves from one to the other changes the result too. Of the
 * digest 16 hex digits are kept, which are 64 bits.
 */
const versionOf = (...files: readonly RecipeFiles[]): string =>
  createHash('sha256')
    .update(JSON.stringify(files.map((map) => [...map].sort())))
    .digest('hex')
    .slice(0, 16)
