/*
 * Gives the router a loader in place of a finished service, so the package code is imported and
 * PiPackages built only at the first load. Later calls share that one promise.
 */
import { piPackageChannels } from '@marnu/maker-shared/channels'
import type { Router } from '../../../foundation/router'
import type { PiPackages, PiPackagesOptions } from '.'

interface LaterOptions extends PiPackagesOptions {
  readonly router: Pick<Router, 'serve' | 'serveLater' | 'push'>
}

export interface LaterPackages {
  readonly load: () => Promise<PiPackages>
  readonly dispose: () => void
}

/** Who never looks at the packages needs nothing of them. */
export function servePackagesLater(options: LaterOptions): LaterPackages {
  let packages: Promise<PiPackages> | undefined
  const load = () => {
    packages ??= import('.').then(({ PiPackages }) => new PiPackages(options))
    return packages
  }
  options.router.serveLater(piPackageChannels, load)
  // Without a load there is nothing to dispose of. One still under way is disposed of when it
  // ends.
  return { load, dispose: () => void packages?.then((loaded) => loaded.dispose()) }
}
