import type { GhostManifest } from '@marnu/maker-shared/ghosts/manifest'
import { foldCase } from '@marnu/maker-shared/textMatches'
import type { InstalledGhost } from '../types'

type Named = Pick<InstalledGhost, 'key' | 'namespace' | 'manifest'>

/** Names that a reader takes for the same. */
const readAs = (name: string) => foldCase(name.normalize('NFKC')).replace(/\s+/g, ' ').trim()

/** The manifest with a name that none of the others has: its maker chose the name, only the id is sure to be its own. */
export function withDistinctName(
  { key, namespace, manifest }: Named,
  others: readonly Pick<Named, 'key' | 'manifest'>[],
): GhostManifest {
  const { id, name, mainView } = manifest
  if (!others.some((other) => other.key !== key && readAs(other.manifest.name) === readAs(name))) return manifest
  const distinct = (title: string) => `${title} (${namespace === null ? id : `${namespace}/${id}`})`
  return {
    ...{ ...manifest, name: distinct(name) },
    ...(mainView?.title && { mainView: { ...mainView, title: distinct(mainView.title) } }),
  }
}
