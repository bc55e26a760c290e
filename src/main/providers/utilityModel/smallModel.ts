import type { CatalogModel } from '@marnu/maker-shared/modelCatalog'

/** What makers call their small models. */
const SMALL = /(^|[^a-z])(haiku|mini|nano|flash|lite|small|fast|air|instant)([^a-z]|$)/i

const priceOf = ({ cost }: CatalogModel) => cost?.output ?? Number.POSITIVE_INFINITY

const byPrice = (a: CatalogModel, b: CatalogModel) => Math.sign(priceOf(a) - priceOf(b)) || 0

/** The model for a short text: a small one that is not known to cost more than the session's own, else that one. */
export function chooseSmallModel(models: readonly CatalogModel[], ownId: string | undefined): CatalogModel | undefined {
  const own = models.find(({ id }) => id === ownId)
  const [small] = models.filter(({ id, status }) => SMALL.test(id) && !status).toSorted(byPrice)
  if (!small) return own ?? models.toSorted(byPrice)[0]
  const isDearer = own !== undefined && small.cost !== undefined && priceOf(small) > priceOf(own)
  return isDearer ? own : small
}
