import { shortToolName } from '../shared/shortHash'

/** Messages allows names twice as long as Responses services do. Gives the agent its own name back. */
export function toolNameReader(names: readonly string[]): (wireName: string) => string {
  const own = new Map(names.map((name) => [shortToolName(name), name]))
  return (wireName) => own.get(wireName) ?? wireName
}
