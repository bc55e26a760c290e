import type { ScheduleCycle } from '@marnu/maker-shared/scheduleCycles'

const PARAMETER = /\[\[(\w+)\]\]/g

export const TEMPLATE_CATEGORIES = ['project', 'everyday'] as const

type TemplateId = 'pullRequests' | 'tests' | 'dependencies' | 'week' | 'page' | 'topic'

/** What a schedule can begin as. Its words lie in the texts, with the parameters in their prompt. */
export interface ScheduleTemplate {
  readonly id: TemplateId
  readonly category: (typeof TEMPLATE_CATEGORIES)[number]
  readonly cycle: Partial<ScheduleCycle> & Pick<ScheduleCycle, 'mode'>
  /** In the prompt as "[[name]]". */
  readonly parameter?: 'address' | 'topic'
  /** All runs know what the earlier ones have found. */
  readonly isPersistent?: boolean
  readonly useWorktree?: boolean
  readonly isSilent?: boolean
}

export const TEMPLATES: readonly ScheduleTemplate[] = [
  { id: 'pullRequests', category: 'project', cycle: { mode: 'weekdays', hour: 8, minute: 30 } },
  { id: 'tests', category: 'project', cycle: { mode: 'daily', hour: 2 }, useWorktree: true },
  { id: 'dependencies', category: 'project', cycle: { mode: 'weekly', weekday: 1, hour: 9 }, useWorktree: true },
  { id: 'week', category: 'project', cycle: { mode: 'weekly', weekday: 5, hour: 16 } },
  {
    id: 'page',
    category: 'everyday',
    cycle: { mode: 'daily', hour: 9 },
    parameter: 'address',
    isPersistent: true,
    isSilent: true,
  },
  {
    id: 'topic',
    category: 'everyday',
    cycle: { mode: 'weekdays', hour: 8 },
    parameter: 'topic',
    isPersistent: true,
  },
]

/** A parameter that nobody knows stays as it is written. */
export const applyTemplateParams = (text: string, values: Readonly<Record<string, string>>): string =>
  text.replace(PARAMETER, (whole, key: string) => (Object.hasOwn(values, key) ? (values[key] ?? '').trim() : whole))
