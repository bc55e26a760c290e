import { isObject, isText } from '../shared/json'
import type { JsonObject } from '../types'

const MIN_BUDGET = 1024
const BUDGETS: Readonly<Record<string, number>> = { minimal: 1024, low: 4096, medium: 10_000, high: 20_000 }
const LARGEST_BUDGET = 32_000

/**
 * How the model is asked to think. Newer Claude models decide themselves and take an effort; all others, and the services
 * that only speak their protocol, take a budget of tokens.
 */
export function thinkingFields(reasoning: unknown, model: string, maxTokens: number, allowed: boolean): JsonObject {
  const effort = isObject(reasoning) && isText(reasoning.effort) ? reasoning.effort.toLowerCase() : undefined
  if (effort === 'none') return {}
  if (thinksAdaptively(model)) {
    const display = isObject(reasoning) && reasoning.summary ? { display: 'summarized' } : {}
    return {
      ...(allowed && isObject(reasoning) ? { thinking: { type: 'adaptive', ...display } } : {}),
      ...(effort ? { output_config: { effort: adaptiveEffort(effort) } } : {}),
    }
  }
  // The budget counts towards the answer's tokens.
  const budget = Math.min(BUDGETS[effort ?? ''] ?? LARGEST_BUDGET, Math.floor(maxTokens / 2))
  return effort && allowed && budget >= MIN_BUDGET ? { thinking: { type: 'enabled', budget_tokens: budget } } : {}
}

const adaptiveEffort = (effort: string) => (effort === 'minimal' ? 'low' : effort === 'ultra' ? 'max' : effort)

function claudeVersion(model: string): number {
  const [, major, minor = '0'] = /claude-[a-z]+-(\d{1,2})(?:[-.](\d{1,2}))?(?!\d)/i.exec(model) ?? []
  return major ? Number(major) + Number(minor) / 100 : 0
}

const thinksAdaptively = (model: string): boolean => claudeVersion(model) >= 4.06

/** Since this version Claude refuses "temperature" and "top_p". */
export const takesSampling = (model: string): boolean => claudeVersion(model) < 4.07

/** The newer ones refuse to be told which tool to call. */
export const takesForcedToolChoice = (model: string): boolean =>
  !(/claude-(opus|sonnet)-/i.test(model) && claudeVersion(model) >= 5.05) &&
  !(/claude-fable-/i.test(model) && claudeVersion(model) >= 5.01)

export const takesOutputFormat = (model: string): boolean => claudeVersion(model) >= 4.05
