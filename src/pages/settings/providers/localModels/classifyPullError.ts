import { isKnownNotGguf } from '@marnu/maker-shared/localModelReferences'

/** In the order in which a text is searched for them. */
const SIGNS = {
  'not-gguf': /not gguf|not compatible with llama\.cpp/,
  unauthorized: /401|unauthorized|gated|access denied/,
  'not-found': /404|not found|file does not exist|no such host/,
  refused: /not reachable|econnrefused|connection refused/,
} as const

export type PullErrorClass = keyof typeof SIGNS | 'generic'

/** What the user can do about a failed download. */
export function classifyPullError(error: string, reference: string): PullErrorClass {
  if (isKnownNotGguf(reference)) return 'not-gguf'
  const text = error.toLowerCase()
  const classes = Object.keys(SIGNS) as (keyof typeof SIGNS)[]
  return classes.find((name) => SIGNS[name].test(text)) ?? 'generic'
}
