/*
 * Builds the pictures of a theme either from the host's list or from what the page has stored, and
 * works out how one is cropped. Both ways ask for an image by each known name and leave out the
 * names without one; they differ in what they accept. A stored picture needs an address with the
 * prefix of served media, and its bounds count only when all six are finite numbers.
 */
import type { LocalTheme } from '@marnu/maker-shared/channels'
import { fileAddress } from '@marnu/maker-shared/fileAddress'
import { SERVED_MEDIA_PREFIX, shownAddressOf } from '@marnu/maker-shared/mediaAddress'
import { isRecord, textOf } from '@marnu/maker-shared/records'
import { BRAND_IMAGES, type BrandImages, type VisibleBounds } from '@marnu/maker-shared/themeBrand'

export interface BrandImage {
  readonly src: string
  /** The part of the picture to show. */
  readonly visibleBounds?: VisibleBounds
}

export type ThemeBrand = BrandImages<BrandImage>

/** The pictures as the page loads them. A changed file has another address. */
export function brandOf({ brand, brandRevisions, brandBounds }: LocalTheme): ThemeBrand | undefined {
  return brandOfEach((name) => {
    const file = brand?.[name]
    const address = file && shownAddressOf(fileAddress(file))
    if (!address) return undefined
    const visibleBounds = brandBounds?.[name]
    // The `&` continues a query, so the shown address must already have one.
    const src = `${address}&revision=${encodeURIComponent(brandRevisions?.[name] ?? '')}`
    return { src, ...(visibleBounds && { visibleBounds }) }
  })
}

/** Nothing but pictures that the host serves. */
export function storedBrand(stored: unknown): ThemeBrand | undefined {
  return brandOfEach((name) => {
    const image = isRecord(stored) ? stored[name] : undefined
    if (!isRecord(image)) return undefined
    const src = textOf(image.src)
    // Missing text is refused here too, as the optional call then gives undefined.
    if (!src?.startsWith(SERVED_MEDIA_PREFIX)) return undefined
    const bounds = isRecord(image.visibleBounds) ? image.visibleBounds : undefined
    // `Number.isFinite` converts nothing, so a number stored as text fails. Unsound bounds cost
    // only the crop: the picture stays and is shown whole.
    const isSound = bounds && BOUNDS.every((key) => Number.isFinite(bounds[key]))
    return { src, ...(isSound && { visibleBounds: bounds as unknown as VisibleBounds }) }
  })
}

const BOUNDS = ['x', 'y', 'width', 'height', 'sourceWidth', 'sourceHeight'] as const

function brandOfEach(imageOf: (name: (typeof BRAND_IMAGES)[number]) => BrandImage | undefined): ThemeBrand | undefined {
  const images = BRAND_IMAGES.flatMap((name) => {
    const image = imageOf(name)
    return image ? [[name, image]] : []
  })
  // Without a picture this is undefined and not an empty object, so callers can leave `brand` out.
  return images.length ? Object.fromEntries(images) : undefined
}

/** Cuts the empty edges off, as a value for the style `object-view-box`. */
export function viewBoxOf({ visibleBounds: bounds }: BrandImage): string | undefined {
  if (!bounds) return undefined
  const { x, y, width, height, sourceWidth, sourceHeight } = bounds
  // The shares to cut from top, right, bottom and left, in the order of `inset`. An x of 10 and a
  // width of 60 in a source 100 wide cut 10% at the left and 1 - 70 / 100 = 30% at the right.
  const edges = [y / sourceHeight, 1 - (x + width) / sourceWidth, 1 - (y + height) / sourceHeight, x / sourceWidth]
  return `inset(${edges.map((share) => `${(share * 100).toFixed(3)}%`).join(' ')})`
}
