import type { CatalogModel } from '@marnu/maker-shared/modelCatalog'
import { modelBrand } from '@marnu/model-providers/modelBrands'

/** What makers are called beside the name that they use everywhere, by their key. */
const OTHER_NAMES: Readonly<Record<string, string>> = {
  google: '谷歌',
  deepseek: '深度求索',
  qwen: '通义千问 通義千問 阿里 Alibaba',
  moonshot: '月之暗面',
  zhipu: '智谱 智譜 Z.ai',
}

/** Whether a model is meant by these words, in whatever order: of its name, its id, its description and who makes it. */
export function matchesModelSearch({ id, name, description = '' }: CatalogModel, query: string): boolean {
  const brand = modelBrand(id)
  const known = [id, name, description, brand?.label ?? '', OTHER_NAMES[brand?.key ?? ''] ?? '']
  const text = known.join(' ').toLowerCase().replace(/\s+/g, '')
  return query
    .toLowerCase()
    .split(/\s+/)
    .every((word) => text.includes(word))
}
