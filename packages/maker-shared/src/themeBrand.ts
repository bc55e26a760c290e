/** The pictures that a theme can bring along: at the window, and where the app would show its own name. */
export const BRAND_IMAGES = ['icon', 'logo'] as const
export type BrandImages<T> = { readonly [Name in (typeof BRAND_IMAGES)[number]]?: T }

/** The part of a picture in which anything can be seen. */
export interface VisibleBounds {
  readonly x: number
  readonly y: number
  readonly width: number
  readonly height: number
  readonly sourceWidth: number
  readonly sourceHeight: number
}
