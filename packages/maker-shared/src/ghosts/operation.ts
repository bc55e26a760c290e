/** What a call does: many plug-ins keep all that they can do behind one tool. */
export const operationOf = (tool: string, { name }: Readonly<Record<string, unknown>>): string =>
  tool === 'call_tool' && typeof name === 'string' && /^[\w-]{1,64}$/.test(name) ? name : tool
