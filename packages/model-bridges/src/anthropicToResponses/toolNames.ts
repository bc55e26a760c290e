import { shortName } from '../shared/shortHash'

/** Responses services take no longer names; Messages allows twice as much. */
const MAX_NAME_LENGTH = 64

export const wireToolName = (name: string): string => shortName(name, MAX_NAME_LENGTH)

/** Gives the agent its own name back. */
export function toolNameReader(names: readonly string[]): (wireName: string) => string {
  const own = new Map(names.filter((name) => name.length > MAX_NAME_LENGTH).map((name) => [wireToolName(name), name]))
  return (wireName) => own.get(wireName) ?? wireName
}
