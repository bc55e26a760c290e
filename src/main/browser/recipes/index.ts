/*
 * Joins the recipes and guides that come with the app with those in the user's folder, and answers
 * questions about them by id or host. Both layers are merged anew for each question, while saving
 * checks a recipe before it goes to the user's folder, where the next load finds it. Running takes
 * the recipe itself and not its id, so the caller looks it up first.
 */
import { readdir, readFile } from 'node:fs/promises'
import path from 'node:path'
import type { Logger } from '../../foundation/types'
import { type Recipe, recipeSchema, type SiteGuide, siteGuideSchema } from './format'
import { issuesOf, parseRecipes, parseSiteGuides, type RecipeLayer } from './parse'
import { type CallBrowser, runRecipe } from './run'
import { findUnsafeEvaluateInterpolations } from './templates'
import { loadUserBrowserRecipes, siteFolderOf, type WrittenRecipe, writeUserRecipe } from './userRecipes'

export interface SavedRecipe {
  readonly recipe: Recipe
  /** It came with the app. */
  readonly isShipped: boolean
  /**
   * True where a step brings its own `fn`, in evaluate or wait. An extract doesn't count, though
   * it also runs a script, since that one is built from its selectors.
   */
  readonly hasScripts: boolean
}

/** What is known of sites: jobs to do there, and notes. */
export interface BrowserRecipes {
  /** All of them, or those for a host. */
  list(host?: string): Promise<{ readonly recipes: readonly SavedRecipe[]; readonly siteGuides: readonly SiteGuide[] }>
  find(id: string): Promise<SavedRecipe | undefined>
  run(recipe: Recipe, inputs: Readonly<Record<string, unknown>>, targetId: string, call: CallBrowser): Promise<unknown>
  /** In place of the site's former one. */
  save(wanted: {
    readonly site: string
    readonly recipe: unknown
    readonly siteGuide?: unknown
  }): Promise<WrittenRecipe>
}

export interface BrowserRecipesOptions {
  /** What comes with the app. */
  readonly shippedDir: string
  /** The owner's own. */
  readonly userDir: () => string
  readonly log: Logger
}

export function createBrowserRecipes({ shippedDir, userDir, log }: BrowserRecipesOptions): BrowserRecipes {
  let shipped: Promise<RecipeLayer> | undefined

  /** The user's own come first, also in place of one that the app has. */
  async function load() {
    // The promise is kept, so calls at the same time share one reading of the shipped files. The
    // user's folder is asked for and loaded again each time, which lets a saved recipe show up
    // without a restart.
    shipped ??= loadShippedRecipes(shippedDir)
    const [ours, own] = await Promise.all([shipped, loadUserBrowserRecipes(userDir(), log)])
    const saved = (isShipped: boolean) => (recipe: Recipe) => ({
      ...{ recipe, isShipped },
      hasScripts: recipe.steps.some((step) => 'fn' in step && step.fn !== undefined),
    })
    const others = [...ours.recipes.values()].filter(({ id }) => !own.recipes.has(id))
    // A later entry of a Map replaces an earlier one, so the user's guide wins over the app's for
    // the same site.
    return {
      recipes: [...[...own.recipes.values()].map(saved(false)), ...others.map(saved(true))],
      siteGuides: [...new Map([...ours.siteGuides, ...own.siteGuides]).values()],
    }
  }

  return {
    async list(site) {
      const { recipes, siteGuides } = await load()
      if (site === undefined) return { recipes, siteGuides }
      // An address is cut down to its host; where that gives undefined, no recipe or guide matches
      // and both lists are empty.
      const host = siteFolderOf(site)
      return {
        recipes: recipes.filter(({ recipe }) => recipe.match.some((one) => isOfSite(host, one))),
        siteGuides: siteGuides.filter((guide) => isOfSite(host, guide.site)),
      }
    },
    find: async (id) => (await load()).recipes.find(({ recipe }) => recipe.id === id),
    run: runRecipe,
    async save({ site, recipe, siteGuide }) {
      const [parsed, guide] = [recipeSchema.safeParse(recipe), siteGuideSchema.optional().safeParse(siteGuide)]
      if (!parsed.success) return { ok: false, message: `recipe: ${issuesOf(parsed.error)}` }
      if (!guide.success) return { ok: false, message: `siteguide: ${issuesOf(guide.error)}` }
      // This comes before the write, so a refused recipe leaves the former one in place.
      const unsafe = findUnsafeEvaluateInterpolations(parsed.data)
      if (unsafe.length) return { ok: false, message: unsafe.join('\n') }
      const wanted = { site, recipe: parsed.data, ...(guide.data && { siteGuide: guide.data }) }
      return writeUserRecipe(wanted, userDir(), log)
    },
  }
}

async function loadShippedRecipes(dir: string): Promise<RecipeLayer> {
  const read = async (folder: string) => {
    // Sorted, so that which guide counts for a site doesn't hang on the order in which the disk
    // lists the files.
    const names = (await readdir(path.join(dir, folder))).filter((name) => name.endsWith('.json')).sort()
    const texts = await Promise.all(names.map((name) => readFile(path.join(dir, folder, name), 'utf8')))
    return new Map(names.map((name, index) => [name, texts[index] ?? '']))
  }
  const [recipes, guides] = await Promise.all([read('recipes'), read('siteGuides')])
  return { recipes: parseRecipes(recipes), siteGuides: parseSiteGuides(guides) }
}

/** A site's name stands for all hosts below it. */
const isOfSite = (host: string | undefined, site: string): boolean =>
  host !== undefined && (host === site || host.endsWith(`.${site}`) || site.endsWith(`.${host}`))
