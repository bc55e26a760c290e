import type { ProviderView } from '@marnu/maker-shared/channels'
import { type CatalogModel, costAt } from '@marnu/maker-shared/modelCatalog'
import type { Translate } from '../texts'

/** What a model holds and costs, as far as it is known. */
export function modelFacts(t: Translate, model: CatalogModel, provider: ProviderView): readonly string[] {
  const cost = isPaidPerUse(provider) && model.cost ? costAt(model.cost, new Date()) : undefined
  return [
    ...contextFact(t, model),
    ...(cost && cost.input + cost.output > 0
      ? [t('settings.providers.models.price', { input: price(cost.input), output: price(cost.output) })]
      : []),
  ]
}

/** How much it can read at once, as far as that is known. */
export function contextFact(t: Translate, { contextLimit, contextWindow }: CatalogModel): readonly string[] {
  const window = contextLimit ?? contextWindow
  return window ? [t('settings.providers.models.context', { size: shortCount(window) })] : []
}

export const isPaidPerUse = ({ access, auth }: ProviderView) =>
  access?.kind !== 'subscription' && auth.method !== 'none'

/** 200000 is "200K", 1048576 "1M". */
export function shortCount(tokens: number): string {
  return tokens >= 1_000_000 ? `${Math.round(tokens / 100_000) / 10}M` : `${Math.round(tokens / 1000)}K`
}

/** Cheap models cost cents. */
function price(dollars: number): string {
  if (Number.isInteger(dollars)) return String(dollars)
  return dollars < 0.1 ? String(Number(dollars.toFixed(3))) : dollars.toFixed(2)
}

/** Reads what `shortCount` writes, and plain numbers. */
export function readTokenCount(text: string): number | undefined {
  const [, digits = '', unit = ''] = /^([\d.,\s]+)([km]?)$/i.exec(text.trim()) ?? []
  // Without a unit, dots and commas only part the thousands.
  const number = Number(unit ? digits.trim().replace(',', '.') : digits.replace(/[.,\s]/g, ''))
  const factor = { k: 1000, m: 1_000_000 }[unit.toLowerCase()] ?? 1
  return digits && number > 0 ? Math.round(number * factor) : undefined
}
