/** Gateways put the maker's name in front of a model's id. */
const bareId = (model: string) => (model.split('/').at(-1) ?? model).toLowerCase()

/** Patterns are ids, with a "*" where anything may stand: behind, or on both sides. */
export function listsModel(patterns: readonly string[] | undefined, model: string): boolean {
  const id = bareId(model)
  return patterns?.some((pattern) => matches(id, pattern)) === true
}

function matches(id: string, pattern: string): boolean {
  if (!pattern.endsWith('*')) return id === pattern
  return pattern.startsWith('*') ? id.includes(pattern.slice(1, -1)) : id.startsWith(pattern.slice(0, -1))
}

export function forModel<T>(table: Readonly<Record<string, T>> | undefined, model: string): T | undefined {
  return Object.entries(table ?? {}).find(([pattern]) => listsModel([pattern], model))?.[1]
}
