/*
 * Runs a recipe by turning its steps into browser requests, one after the other, and filling the
 * output template at the end. The inputs and the results of steps live in one set of named values,
 * so a step can use what an earlier one has found. The first request that fails ends the run, and
 * the steps before it aren't undone.
 */
import { textOf } from '@marnu/maker-shared/records'
import type { BrowserRuntimeRequest, BrowserRuntimeResult } from '../types'
import type { Recipe, RecipeStep } from './format'
import { fillOutput, fillTemplate, findUnsafeEvaluateInterpolations, type Values } from './templates'

export type CallBrowser = (request: BrowserRuntimeRequest) => Promise<BrowserRuntimeResult>

/** Does the steps in a tab that is open, and answers what the recipe is for. */
export async function runRecipe(recipe: Recipe, given: Values, targetId: string, call: CallBrowser): Promise<unknown> {
  // Saving checks this too, but shipped recipes are loaded without it and meet it here, before the
  // first request.
  const unsafe = findUnsafeEvaluateInterpolations(recipe)
  if (unsafe.length) throw new Error(unsafe.join('\n'))
  const values: Record<string, unknown> = inputsOf(recipe, given)
  for (const [index, step] of recipe.steps.entries()) {
    const result = await call({ ...requestOf(step, values), targetId })
    if (!result.ok) throw new Error(`step ${index} (${step.action}): ${result.message}`)
    if (result.data.blockedByDialog) throw new Error(`step ${index} (${step.action}): the page asks something in a box`)
    // A result under the name of an input takes its place for the later steps and the output.
    if ('as' in step && step.as) values[step.as] = result.data.result
  }
  return fillOutput(recipe.output, values)
}

/** One that may be left out is an empty text then. */
function inputsOf({ id, inputs }: Recipe, given: Values): Record<string, unknown> {
  const unknown = Object.keys(given).filter((name) => !Object.hasOwn(inputs, name))
  if (unknown.length) throw new Error(`${id} has no input ${unknown.join(', ')}`)
  const missing = Object.keys(inputs).filter((name) => inputs[name]?.required && !textOf(given[name])?.trim())
  if (missing.length) throw new Error(`${id} needs ${missing.join(', ')}`)
  return Object.fromEntries(Object.keys(inputs).map((name) => [name, given[name] ?? '']))
}

function requestOf(step: RecipeStep, values: Values): BrowserRuntimeRequest {
  if (step.action === 'navigate') return { action: 'navigate', url: fillTemplate(step.url, values) }
  if (step.action === 'extract') return act({ kind: 'evaluate', fn: readFields(step.extract.fields) })
  const { action, fn, timeoutMs } = step
  // Compared with undefined, so that a timeout of 0 is passed on and not dropped as missing.
  const how = { ...(fn && { fn: fillTemplate(fn, values) }), ...(timeoutMs !== undefined && { timeoutMs }) }
  if (action === 'evaluate') return act({ kind: 'evaluate', ...how })
  const { loadState, selector } = step
  return act({ kind: 'wait', ...how, ...(loadState && { loadState }), ...(selector && { selector }) })
}

const act = (request: Values): BrowserRuntimeRequest => ({ action: 'act', request })

/**
 * { title: 'h1' } gives the text of the first h1 as title, or null where there is none. Names and
 * selectors go in as JSON, so quotes in them don't end the script's strings.
 */
const readFields = (fields: Readonly<Record<string, string>>) =>
  `() => Object.fromEntries(${JSON.stringify(Object.entries(fields))}.map(([name, part]) => [name, document.querySelector(part)?.innerText ?? null]))`
