/*
 * Turns the pictures that a theme names into absolute paths, each with a revision and, where they
 * are found, the bounds of what is visible in it. The returned function inspects the pictures of
 * one theme in parallel. All its calls share one bounded cache keyed by absolute path, so asking
 * again about an unchanged picture that is still cached costs a stat instead of a read and a
 * measurement.
 */
import fs from 'node:fs/promises'
import path from 'node:path'
import { readBoundedFileFollowLinks } from '@marnu/host-files/boundedReads'
import { BoundedMap } from '@marnu/maker-shared/boundedMap'
import type { LocalTheme } from '@marnu/maker-shared/channels'
import { BRAND_IMAGES, type VisibleBounds } from '@marnu/maker-shared/themeBrand'
import type { ThemeFile } from './themeFile'

const MAX_IMAGE_BYTES = 8 * 1024 * 1024
const MAX_KNOWN = 500

interface KnownImage {
  /** Another one means that the file has changed. */
  readonly revision: string
  readonly bounds: VisibleBounds | undefined
}

type BrandOf = Pick<LocalTheme, 'brand' | 'brandRevisions' | 'brandBounds'>

/** Tells of the pictures that a theme brings along. One that isn't there, or is damaged, costs the theme nothing else. */
export function createBrandImages(findBounds: (picture: Uint8Array) => Promise<VisibleBounds | undefined>) {
  const known = new BoundedMap<string, KnownImage>(MAX_KNOWN)

  async function inspect(file: string): Promise<KnownImage | undefined> {
    const status = await fs.stat(file).catch(() => undefined)
    if (!status?.isFile()) return undefined
    // A file of 2048 bytes changed at 1700000000000 gives "2048:1700000000000"; a change in either
    // part makes the cached entry stale.
    const revision = `${status.size}:${status.mtimeMs}`
    const before = known.get(file)
    if (before?.revision === revision) return before
    const picture = await readBoundedFileFollowLinks(file, MAX_IMAGE_BYTES).catch(() => null)
    if (!picture) return undefined
    // Undefined bounds are remembered too, so a picture without them isn't measured again at each
    // call.
    const image = { revision, bounds: await findBounds(picture) }
    known.set(file, image)
    return image
  }

  /** The theme's file names them from its own folder, or by their whole paths. */
  return async (folder: string, brand: ThemeFile['brand']): Promise<BrandOf> => {
    const found = await Promise.all(
      BRAND_IMAGES.map(async (name) => {
        // With the folder /t, "logo.png" becomes /t/logo.png, while an absolute path stays as it
        // is.
        const file = brand?.[name] && path.resolve(folder, brand[name])
        const image = file && (await inspect(file))
        return image ? [{ name, file, ...image }] : []
      }),
    )
    const images = found.flat()
    if (!images.length) return {}
    // If this is empty, the spread below gets 0 and adds no brandBounds key.
    const cut = images.flatMap(({ name, bounds }) => (bounds ? [[name, bounds]] : []))
    return {
      brand: Object.fromEntries(images.map(({ name, file }) => [name, file])),
      brandRevisions: Object.fromEntries(images.map(({ name, revision }) => [name, revision])),
      ...(cut.length && { brandBounds: Object.fromEntries(cut) }),
    }
  }
}
