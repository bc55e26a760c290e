import { isRecord } from './records'

/** In the order in which they are offered. */
export const TASK_TAG_COLORS = [
  'red',
  'orange',
  'yellow',
  'green',
  'blue',
  'purple',
  'pink',
  'gray',
  'white',
  'none',
] as const
export type TaskTagColor = (typeof TASK_TAG_COLORS)[number]

/** A label that the user has made for sessions. */
export interface TaskTag {
  readonly id: string
  readonly name: string
  /** The user has named it; the names of the others follow the language. */
  readonly nameCustomized?: boolean
  readonly color: TaskTagColor
  /** Raised by every change. */
  readonly revision: number
  readonly sortOrder?: number | null
  readonly favoriteOrder: number | null
}

export const MAX_TASK_TAGS = 32
export const TASK_TAG_LIMITS = { id: 128, name: 80 } as const

/** The sound ones among the first entries of a list, in their order. */
export function normalizeTaskTags(value: unknown, limit = MAX_TASK_TAGS): TaskTag[] {
  return Array.isArray(value) ? value.slice(0, limit).filter(isTaskTag).sort(compareTaskTags) : []
}

export function compareTaskTags(a: TaskTag, b: TaskTag): number {
  const last = Number.MAX_SAFE_INTEGER
  return (
    (a.sortOrder ?? last) - (b.sortOrder ?? last) ||
    (a.favoriteOrder ?? last) - (b.favoriteOrder ?? last) ||
    compareTexts(a.name, b.name) ||
    compareTexts(a.id, b.id)
  )
}

function isTaskTag(value: unknown): value is TaskTag {
  if (!isRecord(value)) return false
  const { id, name, nameCustomized, color, revision, sortOrder, favoriteOrder } = value
  const isText = (text: unknown, maxLength: number) => typeof text === 'string' && text.length <= maxLength
  return (
    isText(id, TASK_TAG_LIMITS.id) &&
    isText(name, TASK_TAG_LIMITS.name) &&
    (nameCustomized === undefined || typeof nameCustomized === 'boolean') &&
    TASK_TAG_COLORS.some((known) => known === color) &&
    typeof revision === 'number' &&
    (sortOrder === undefined || sortOrder === null || (Number.isSafeInteger(sortOrder) && Number(sortOrder) >= 0)) &&
    (favoriteOrder === null || Number.isSafeInteger(favoriteOrder))
  )
}

/** Letter by letter and not by language, so that every computer has the same order. */
function compareTexts(a: string, b: string): number {
  const [left, right] = [[...a], [...b]]
  const place = left.findIndex((letter, index) => letter !== right[index])
  if (place < 0) return left.length - right.length
  return (left[place]?.codePointAt(0) ?? 0) - (right[place]?.codePointAt(0) ?? -1)
}
