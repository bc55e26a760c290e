import type { JsonObject } from '../types'
import { isObject } from './json'

/** The very list when nothing changed. */
export function mapObjects(list: readonly unknown[], change: (item: JsonObject, index: number) => unknown): unknown[] {
  let copy: unknown[] | undefined
  for (const [index, item] of list.entries()) {
    const changed = isObject(item) ? change(item, index) : item
    if (changed !== item) {
      copy ??= [...list]
      copy[index] = changed
    }
  }
  return copy ?? (list as unknown[])
}

/** The very object when the field has this value already. */
export const withField = (object: JsonObject, field: string, value: unknown): JsonObject =>
  object[field] === value ? object : { ...object, [field]: value }

/** Changes the objects of a list field, if there is such a list. */
export function withList(object: JsonObject, field: string, change: (item: JsonObject, index: number) => unknown) {
  const list = object[field]
  return Array.isArray(list) ? withField(object, field, mapObjects(list, change)) : object
}
