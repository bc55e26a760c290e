/**
 * Splits a tool name by its prefix into origin and tool; a prefixed name with a part missing comes
 * back whole, as a plain one.
 */
export type ParsedToolName =
  | { readonly kind: 'mcp'; readonly server: string; readonly tool: string }
  | { readonly kind: 'dynamic'; readonly namespace?: string; readonly tool: string }
  | { readonly kind: 'collab'; readonly tool: string }
  | { readonly kind: 'plain'; readonly name: string }

/** Takes a tool's name apart into where the tool comes from and what it is called there. */
export function parseToolName(name: string): ParsedToolName {
  return parsePrefixed(name) ?? { kind: 'plain', name }
}

function parsePrefixed(name: string): ParsedToolName | undefined {
  for (const separator of ['__', ':']) {
    if (!name.startsWith(`mcp${separator}`)) continue
    const [, server, ...rest] = name.split(separator)
    // Later separators belong to the tool: 'mcp__files__read__all' gives the server 'files' and
    // the tool 'read__all'.
    const tool = rest.join(separator)
    return server && tool ? { kind: 'mcp', server, tool } : undefined
  }
  const [source, first, ...rest] = name.split(':')
  if (source === 'collab') {
    const tool = name.slice('collab:'.length)
    return tool ? { kind: 'collab', tool } : undefined
  }
  if (source !== 'dynamic' || !first) return undefined
  const tool = rest.join(':')
  if (tool) return { kind: 'dynamic', namespace: first, tool }
  // 'dynamic:run' is a tool without a namespace, but 'dynamic:run:' has an empty tool and stays
  // plain.
  return rest.length ? undefined : { kind: 'dynamic', tool: first }
}
