/*
 * Describes the recipe tools to agents, and lists and runs the recipes themselves. A run opens a
 * tab of its own, lets `recipes.run` work in it through the same `ask`, and closes it again. If
 * the run fails on a page that wants a login, the tab stays open and its id goes back with the
 * error, so that the sign-in can be handed to the user.
 */
import { recordOf } from '@marnu/maker-shared/records'
import * as z from 'zod'
import type { BrowserRecipes, BrowserRuntimeRequest, BrowserRuntimeResult, SavedRecipe } from '../../browser/types'
import { errorText } from '../../foundation/errorCode'
import { errorPayload, type ToolResult } from '../framework'
import { detectLoginWall } from './inputHandoff'
import { resultContent } from './resultContent'

const id = z.string().min(1).max(200)
const json = z.record(z.string(), z.unknown())

export const RECIPES_TEXT =
  'Lists what is known of web sites: recipes, each of which does one job there in one call, and notes on the site. Look here before you work on a site.'
export const recipesShape = { site: z.string().max(500).optional().describe('Such as github.com.') }

export const RUN_TEXT = 'Does the job of a recipe, in a tab that closes afterwards, and answers what came of it.'
export const runShape = { id, inputs: json.optional().describe('By name, as the recipe says.') }

export const SAVE_TEXT = [
  'Keeps a recipe for a site, and notes on it, for later conversations. They take the place of what was kept for this site before.',
  'recipe: { id, match: [hosts], description, inputs: { name: { required } }, steps, output }.',
  'steps: { action: "navigate", url }, { action: "wait", loadState | selector | fn }, { action: "extract", as, extract: { fields: { name: "css" } } } keeps the texts of these parts, { action: "evaluate", fn, as } runs a function on the page and keeps its answer.',
  'url, fn and output can name inputs and what was kept: {{name}}, {{name|url}} in addresses, {{name|js}} within a string of a script.',
  'siteGuide: { site, auth, entry: { name: address }, recipes: [ids], notes }.',
  'Never write down what is secret or belongs to the user.',
].join('\n')
/**
 * `siteGuide` may be left out, but a recipe is required. Its inside is not checked by this shape,
 * which takes an object with whatever keys.
 */
export const saveShape = { site: z.string().min(1).max(500), recipe: json, siteGuide: json.optional() }

type Ask = (request: BrowserRuntimeRequest) => Promise<BrowserRuntimeResult>

export async function listRecipes(recipes: BrowserRecipes, site: string | undefined): Promise<ToolResult> {
  const known = await recipes.list(site)
  // Steps and output are left out because an agent needs just the id, description and inputs to
  // choose a recipe and call it.
  const briefly = known.recipes.map(({ recipe: { steps: _, output: __, ...about } }) => about)
  return { content: resultContent({ recipes: briefly, siteGuides: known.siteGuides }) }
}

export async function runRecipe(
  recipes: BrowserRecipes,
  { recipe }: SavedRecipe,
  inputs: z.infer<typeof json>,
  ask: Ask,
): Promise<ToolResult> {
  // The tab starts out blank, so it is the recipe's own steps that lead to the site.
  const opened = await ask({ action: 'open', url: 'about:blank' })
  if (!opened.ok) return errorPayload(opened.errorCode, opened.message, recordOf(opened.data))
  const targetId = String(opened.data.targetId)
  // Stays true if `detectLoginWall` itself throws, so the tab is closed then too.
  let mayClose = true
  try {
    // The `await` has to stand inside the `try`: a bare promise would reject after the `catch` was
    // left, and the tab would close while the recipe still ran.
    return { content: resultContent({ output: await recipes.run(recipe, inputs, targetId, ask) }) }
  } catch (error) {
    // There the user can sign in.
    const loginWall = await detectLoginWall(ask, targetId)
    mayClose = !loginWall
    // Where there is no login wall, the last argument is undefined and the error names no tab,
    // since that tab is about to close.
    return errorPayload('RECIPE_FAILED', errorText(error), loginWall && { targetId, loginWall })
  } finally {
    // The closing is awaited, so the result reaches the caller after it.
    if (mayClose) await ask({ action: 'close', targetId })
  }
}
