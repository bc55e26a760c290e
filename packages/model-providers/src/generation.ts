/** A model's line and its place in it: "gpt-5.6-sol" is 5.6 of "gpt-|-sol". */
export interface ModelGeneration {
  readonly family: string
  readonly version: readonly number[]
}

const VENDOR_PREFIX = /^(?:openai|anthropic|google|x-ai|xai|deepseek|qwen)\//
/** "llama-70b", "mixtral-8x7b": the first number is a size and no version. */
const SIZE = /^[a-z/-]+\d+(?:\.\d+)?(?:x\d+(?:\.\d+)?)?[kmbt](?=[-_/.:]|$)/
/** The patterns take their time with long texts, and no version stands that far behind. */
const MAX_ID = 200
const VERSIONED = /^([a-z/-]*?)(\d{1,3}(?:[.-]\d{1,3}(?=[.-]|$))*)(\D.*)?$/

export function generation(modelId: string): ModelGeneration | undefined {
  const id = modelId.toLowerCase().replace(VENDOR_PREFIX, '')
  const match = id.length > MAX_ID || SIZE.test(id) ? null : VERSIONED.exec(id)
  if (!match) return undefined
  const [, before = '', version = '', after = ''] = match
  return { family: `${before}|${after}`, version: version.split(/[.-]/).map(Number) }
}

/** Rows are compared with every model of a provider. */
const known = new WeakMap<object, ModelGeneration | undefined>()

function generationOf(row: { readonly id: string }): ModelGeneration | undefined {
  if (!known.has(row)) known.set(row, generation(row.id))
  return known.get(row)
}

/** The rows of the same line with a lower version, the nearest one last. */
export function previousGenerations<T extends { readonly id: string }>(modelId: string, rows: readonly T[]): T[] {
  const own = generation(modelId)
  if (!own) return []
  return rows
    .flatMap((row) => {
      const other = generationOf(row)
      return other?.family === own.family ? [{ row, version: other.version }] : []
    })
    .filter(({ version }) => compareVersions(version, own.version) < 0)
    .sort((a, b) => compareVersions(a.version, b.version))
    .map(({ row }) => row)
}

function compareVersions(a: readonly number[], b: readonly number[]): number {
  for (let i = 0; i < Math.max(a.length, b.length); i++) {
    const difference = (a[i] ?? 0) - (b[i] ?? 0)
    if (difference) return difference
  }
  return 0
}
