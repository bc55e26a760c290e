/**
 * The encrypted reasoning of the upstream travels as the signature of a thinking block, which the agent gives back
 * untouched. The prefix names the provider that can read it.
 */
const MARK = 'responses-reasoning:'

export const signReasoning = (prefix: string, encryptedContent: string): string => prefix + MARK + encryptedContent

/** Nothing for a signature of another provider, which this one would refuse. */
export function readReasoning(prefix: string, signature: unknown): string | undefined {
  const start = prefix + MARK
  return typeof signature === 'string' && signature.startsWith(start) ? signature.slice(start.length) : undefined
}

export function defaultSignaturePrefix(model: string): string {
  const slash = model.indexOf('/')
  return slash > 0 ? model.slice(0, slash + 1) : ''
}
