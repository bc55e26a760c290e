import type { NativeModel, NativeOptions } from './adapters'

const LEVELS = ['minimal', 'low', 'medium', 'high', 'xhigh'] as const

/** Nothing switches thinking off, so a model that can't do without, or whose agent says nothing, gets a level. */
export function thinkingLevel(effort: unknown, model: NativeModel): NativeOptions['reasoning'] {
  if (!model.reasoning) return undefined
  const level = LEVELS.find((one) => one === effort) ?? (effort === 'max' || effort === 'ultra' ? 'xhigh' : undefined)
  if (level) return level
  const isOff = effort === 'none' || effort === 'off'
  return isOff && model.thinkingLevelMap?.off !== null ? undefined : isOff ? 'minimal' : 'medium'
}
