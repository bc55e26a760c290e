/*
 * Turns a wanted size or aspect ratio into the size text for an image model, or throws
 * INVALID_ARGS. A ratio is first looked up among the fixed sizes; otherwise a size is computed and
 * sent through the same check as one that was given directly. Nothing is kept between calls.
 */
import { MediaFailure } from './answers'

/** The pictures that the older models know by their sides. */
const LEGACY_SIZES: Readonly<Record<string, string>> = { '1:1': '1024x1024', '3:2': '1536x1024', '2:3': '1024x1536' }

export const SIZE_RULE =
  'size must have sides that are multiples of 16 and at most 3840, a ratio of at most 3:1, and 655360 to 8294400 pixels'

/**
 * The digit after the 1 decides: gpt-image-1.5 is an older one, gpt-image-10 is not.
 */
const isOlderGptImage = (model: string) => /gpt-image-1(?![\d])/.test(model)
const takesAnySize = (model: string) => /gpt-image-(?:[2-9]|\d\d)/.test(model)

const invalid = (message: string) => new MediaFailure(message, { code: 'INVALID_ARGS' })

/** Answers the size; throws for one that the model doesn't make. */
export function validateSize(model: string, size: string): string {
  if (size === 'auto') return size
  const [, width, height] = (/^(\d{1,6})x(\d{1,6})$/.exec(size) ?? []).map(Number)
  if (width === undefined || height === undefined) throw invalid('size must be auto or WIDTHxHEIGHT')
  if (!width || !height) throw invalid('size dimensions must be positive')
  const [shorter, longer] = [Math.min(width, height), Math.max(width, height)]
  const pixels = width * height
  const isMade =
    width % 16 === 0 &&
    height % 16 === 0 &&
    longer <= 3840 &&
    longer / shorter <= 3 &&
    pixels >= 655_360 &&
    pixels <= 8_294_400
  // The limits bind only models that takesAnySize matches; for others any well-formed positive
  // size passes.
  if (takesAnySize(model) && !isMade) throw invalid(SIZE_RULE)
  return size
}

/** A size of about one and a half million pixels with these sides. */
export function aspectSize(model: string, ratio: string): string {
  const known = ratio === 'auto' ? ratio : LEGACY_SIZES[ratio]
  if (known) return known
  if (isOlderGptImage(model)) {
    throw invalid('This model supports only 1:1, 3:2 and 2:3; choose another model for this aspect ratio.')
  }
  const [, width, height] = /^(\d{1,5}(?:\.\d{1,2})?):(\d{1,5}(?:\.\d{1,2})?)$/.exec(ratio) ?? []
  if (width === undefined || height === undefined) throw invalid('aspect_ratio must be width:height')
  // Hundredths make decimals whole, so that a common divisor can be found: 2.35:1 becomes 235:100,
  // then 47:20.
  const [w, h] = [Math.round(Number(width) * 100), Math.round(Number(height) * 100)]
  if (!w || !h) throw invalid('aspect_ratio dimensions must be positive')
  const divisor = greatestCommonDivisor(w, h)
  const [wide, high] = [(w / divisor) * 16, (h / divisor) * 16]
  // A whole scale keeps the ratio exact and both sides multiples of 16: 16:9 gives 256x144, a root
  // of about 6.5, scale 7 and so 1792x1008.
  const scale = Math.max(1, Math.round(Math.sqrt((1536 * 1024) / (wide * high))))
  return validateSize(model, `${wide * scale}x${high * scale}`)
}

const greatestCommonDivisor = (a: number, b: number): number => (b ? greatestCommonDivisor(b, a % b) : a)
