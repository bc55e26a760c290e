/*
 * Takes a picture of a tab with its secret fields covered and brings it to a size that can be
 * handed on. On request it also measures the interactive things whose refs the tab knows, lets
 * planAnnotations place them, and draws their refs on the picture. Labels are drawn before the
 * picture is made smaller, and the reported boxes are scaled by the same factors, so both still
 * fit each other.
 */
import { textOf } from '@marnu/maker-shared/records'
import type { Locator, PageScreenshotOptions } from 'playwright-core'
import { type Annotation, type Box, planAnnotations } from './annotations'
import { bounded } from './numbers'
import type { PageFields } from './protocol'
import { PageRefusal } from './refusal'
import { INTERACTIVE_ROLES } from './snapshotText'
import type { Tab } from './tab'
import { findTarget, translateLocatorError } from './targets'

const SHOT_MS = 20_000
const JPEG_QUALITY = 85
/** Models see no more than this, and nobody wants to wait for a picture of many megabytes. */
const MAX_SIDE = 2000
const MAX_BYTES = 5 * 1024 * 1024
/** Things to look for on one picture. */
const MAX_LOOKED_FOR = 400

/** A picture of the page, of all of it, or of one thing. What people type in secret is covered. */
export async function takeScreenshot(tab: Tab, request: PageFields): Promise<Readonly<Record<string, unknown>>> {
  const { page, secrets } = tab
  // Any other type, also an unknown one, gives a PNG without an error.
  const type = request.type === 'jpeg' ? 'jpeg' : 'png'
  const [ref, css] = [textOf(request.ref), textOf(request.element)]
  const isWhole = request.fullPage === true
  if ((ref || css) && isWhole) {
    throw new PageRefusal('fullPage is not supported for element screenshots', { status: 400 })
  }
  // The mask is worked out anew for each picture: once the page is marked as holding a secret,
  // secrets.fields() covers all text fields and not only those that look secret. `quality` is left
  // out for PNG, because Playwright refuses it there.
  const options: PageScreenshotOptions = {
    type,
    ...(type === 'jpeg' && { quality: JPEG_QUALITY }),
    timeout: bounded(request.timeoutMs, 500, 60_000, SHOT_MS),
    mask: secrets.fields(),
    maskColor: '#808080',
    // One point of the page is one of the picture.
    scale: 'css',
  }
  if (ref || css) {
    // A CSS selector wins over a ref if both are given, and first() takes the first match where
    // several would otherwise be an error.
    const { element, label } = css
      ? { element: page.locator(css).first(), label: css }
      : findTarget(tab, 'screenshot', { ref })
    const picture = await element.screenshot(options).catch((error) => {
      throw translateLocatorError(error, label)
    })
    return request.labels === true ? addLabels(tab, picture, type, { element }) : makeSmall(picture, type, [])
  }
  const picture = await page.screenshot({ ...options, fullPage: isWhole })
  return request.labels === true ? addLabels(tab, picture, type, { isWhole }) : makeSmall(picture, type, [])
}

type PictureType = 'png' | 'jpeg'
/**
 * With neither of them set, the picture shows the viewport.
 */
interface Part {
  readonly element?: Locator
  readonly isWhole?: boolean
}

/** Writes on the picture what the things on it are called. */
async function addLabels(tab: Tab, picture: Buffer, type: PictureType, { element, isWhole }: Part) {
  // What the page itself says of this it could make up.
  const { cssLayoutViewport: shown } = await (await tab.devtools).send('Page.getLayoutMetrics')
  const [scroll, viewport] = [
    { x: shown.pageX, y: shown.pageY },
    { width: shown.clientWidth, height: shown.clientHeight },
  ]
  // boundingBox() counts from the corner of the viewport. With the page scrolled down by 800, a
  // box at y 120 lies at 920 in the document. A thing that is not visible has no box and gives
  // undefined.
  const inDocument = (box: Box | null): Box | undefined =>
    (box && { ...box, x: box.x + scroll.x, y: box.y + scroll.y }) || undefined
  const elementRect = element && inDocument(await element.boundingBox())
  // The roles are filtered first, so the limit counts interactive things only.
  const refs = [...(tab.known?.refs ?? [])]
    .filter(([, { role }]) => INTERACTIVE_ROLES.has(role))
    .slice(0, MAX_LOOKED_FOR)
  const boxes = await Promise.all(
    refs.map(async ([ref]) => {
      const { element } = findTarget(tab, 'screenshot', { ref })
      // This waits for none that is gone.
      const [thing] = await element.elementHandles().catch(() => [])
      const place = inDocument((await thing?.boundingBox().catch(() => null)) ?? null)
      // A handle keeps its element alive in the page until it is let go.
      await thing?.dispose()
      return place ? [{ ref, ...place }] : []
    }),
  )
  const plan = planAnnotations(boxes.flat(), {
    space: elementRect ? 'element' : isWhole ? 'document' : 'viewport',
    ...{ scroll, viewport },
    ...(elementRect && { elementRect }),
  })
  // Only the planned overlay items are drawn and counted, but the answer lists all annotations of
  // the plan.
  const labelled = new Set(plan.overlayItems.map(({ ref }) => ref))
  const drawn = await drawLabels(
    picture,
    plan.annotations.filter(({ ref }) => labelled.has(ref)),
  )
  const fitted = await makeSmall(drawn, type, plan.annotations)
  return { ...fitted, labels: true, labelsCount: labelled.size, labelsSkipped: plan.skipped }
}

async function drawLabels(picture: Buffer, labels: readonly Annotation[]): Promise<Buffer> {
  const { default: sharp } = await import('sharp')
  const { width = 1, height = 1 } = await sharp(picture).metadata()
  const marks = labels.map(({ ref, x, y, width: w, height: h }) => {
    // Above the thing, where there is room: its text stays readable.
    const [left, top] = [Math.max(0, x), y >= 14 ? y - 14 : Math.max(0, y)]
    // Roughly 7 points for each sign and 6 for the margins: a ref of three signs gets 27.
    const wide = ref.length * 7 + 6
    return (
      `<rect x="${x}" y="${y}" width="${w}" height="${h}" fill="none" stroke="#d00" stroke-width="1.5"/>` +
      `<rect x="${left}" y="${top}" width="${wide}" height="14" fill="#d00"/>` +
      `<text x="${left + 3}" y="${top + 11}" font-family="sans-serif" font-size="11" fill="#fff">${ref}</text>`
    )
  })
  // As large as the picture, so that one unit of the drawing is one pixel and the boxes need no
  // conversion.
  const svg = `<svg xmlns="http://www.w3.org/2000/svg" width="${width}" height="${height}">${marks.join('')}</svg>`
  return sharp(picture)
    .composite([{ input: Buffer.from(svg) }])
    .toBuffer()
}

/** Makes it small enough, and moves what is said of places on it along. */
async function makeSmall(picture: Buffer, type: PictureType, annotations: readonly Annotation[]) {
  const { default: sharp } = await import('sharp')
  const { width: wide = 1, height: high = 1 } = await sharp(picture).metadata()
  if (Math.max(wide, high) <= MAX_SIDE && picture.length <= MAX_BYTES) return answerOf(picture, type, annotations)
  // Keeps the proportions: 1200 by 4000 becomes 600 by 2000. A picture that is only too heavy
  // keeps its measures.
  const small = sharp(picture).resize({ width: MAX_SIDE, height: MAX_SIDE, fit: 'inside', withoutEnlargement: true })
  const asItWas = await small.clone().toBuffer({ resolveWithObject: true })
  // JPEG is the second resort, for a picture that is still too heavy after resizing. The type in
  // the answer then has to change with it.
  const isLarge = asItWas.data.length > MAX_BYTES
  const { data, info } = isLarge
    ? await small.jpeg({ quality: JPEG_QUALITY }).toBuffer({ resolveWithObject: true })
    : asItWas
  // At 600 by 2000 out of 1200 by 4000 both factors are 0.5, so a box at x 100, y 3000 moves to
  // 50, 1500.
  const [across, down] = [info.width / wide, info.height / high]
  const moved = annotations.map(({ ref, x, y, width, height }) => ({
    ref,
    ...{ x: x * across, y: y * down, width: width * across, height: height * down },
  }))
  return answerOf(data, isLarge ? 'jpeg' : type, moved)
}

/**
 * Rounding comes last, after scaling, so that errors do not add up. Without annotations the key is
 * missing.
 */
const answerOf = (data: Buffer, type: PictureType, annotations: readonly Annotation[]) => ({
  mimeType: `image/${type}`,
  data,
  ...(annotations.length && {
    annotations: annotations.map((one) =>
      Object.fromEntries(
        Object.entries(one).map(([key, value]) => [key, typeof value === 'number' ? Math.round(value) : value]),
      ),
    ),
  }),
})
