/*
 * Joins three bundled JSON files into one catalog through the catalog parser.
 */
import type { CatalogProvider, ModelCatalog, ModelRegistry } from '@marnu/maker-shared/modelCatalog'
import presets from '../../../resources/models/presets.json'
import providers from '../../../resources/models/providers.json'
import registry from '../../../resources/models/registry.json'
import { parseCatalogDocument } from './catalogDocument'

/** What the app knows without any network. */
export function shippedCatalog(): ModelCatalog {
  // The casts through unknown switch off compile-time checks of two files against their types, so
  // a changed shape there raises no type error.
  return parseCatalogDocument({
    providers: providers as unknown as CatalogProvider[],
    presets,
    modelRegistry: registry as unknown as ModelRegistry,
  })
}
