/*
 * Pins down how reference prices are checked and picked, and which descriptions of a local model
 * file are accepted. Two bands that meet at 200,000 input tokens serve both the overlap cases and
 * the selection case, so a changed boundary rule shows up on both sides.
 */
import { expect, test } from 'vitest'
import { selectReferencePrice } from './referencePrices'
import { isLocalGgufVariant, validateReferencePrices } from './registryValidation'

const price = (fields: object) => ({
  currency: 'USD',
  effectiveFrom: '2026-01-01',
  inputPerMtok: 1,
  outputPerMtok: 2,
  ...fields,
})
const short = price({ maxInputTokens: 200_000 })
const long = price({ minInputTokens: 200_000, inputPerMtok: 3 })

// An end is exclusive: a band or a period may start exactly where another ends, while a start one
// token or one day earlier overlaps.
test.each([
  ['bands that touch', [short, long], undefined],
  [
    'bands that cross',
    [short, price({ minInputTokens: 199_999 })],
    'p[1] overlaps referencePrices[0] for the same currency and variant',
  ],
  ['times that touch', [price({ effectiveUntil: '2026-06-01' }), price({ effectiveFrom: '2026-06-01' })], undefined],
  [
    'times that cross',
    [price({ effectiveUntil: '2026-06-02' }), price({ effectiveFrom: '2026-06-01' })],
    'p[1] overlaps referencePrices[0] for the same currency and variant',
  ],
  ['a day that never was', [price({ effectiveFrom: '2026-02-30' })], 'p[0].effectiveFrom must be a calendar date'],
])('%s', (_, prices, fault) => {
  expect(validateReferencePrices(prices, 'p')).toBe(fault)
})

test('a request is priced by its date, size and variant, or not at all', () => {
  // Without a token count only the band that starts at zero is considered, hence the 1 for an
  // empty query.
  const select = (query: object) => selectReferencePrice([short, long], { date: '2026-05-05', ...query })?.inputPerMtok
  expect(select({})).toBe(1)
  expect(select({ inputTokens: 200_000 })).toBe(3)
  expect(select({ date: '2025-12-31' })).toBeUndefined()
  expect(select({ variant: 'priority' })).toBeUndefined()
})

test('a local model is one real model file', () => {
  const variant = {
    repo: 'org/model',
    file: 'q4/model-q4.gguf',
    quantization: 'Q4_K_M',
    sizeBytes: 5,
    verifiedAt: '2026-01-31',
  }
  // Each of these breaks a single rule of the valid variant; 2 ** 40 bytes is twice the allowed
  // maximum.
  const faults = [
    { file: '../model.gguf' },
    { file: 'q4/mmproj-model.gguf' },
    { repo: 'org' },
    { sizeBytes: 2 ** 40 },
    { more: 1 },
  ]
  expect(isLocalGgufVariant(variant)).toBe(true)
  // What the filter keeps are faults that were accepted, so a failure names them.
  expect(faults.filter((fault) => isLocalGgufVariant({ ...variant, ...fault }))).toEqual([])
})
