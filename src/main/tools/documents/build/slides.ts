/*
 * Builds a PowerPoint deck in memory and returns its bytes. A first slide without body, bullets,
 * columns or metrics is drawn as a cover. Any other slide gets its title, its number and up to
 * three parts below each other: metrics, text and columns. The parts share the height between
 * them, and a running top position tells each where the one above has ended.
 */
import PptxGenJS from 'pptxgenjs'
import { DOCS_THEMES, type DocsTheme } from './documentThemes'
import type { Slide, SlidesJob } from './types'

// In inches, on a slide of 13.33 by 7.5.
const LEFT = 0.7
/**
 * LEFT and WIDTH make 12.63, which leaves 0.7 at the right as well.
 */
const WIDTH = 11.93
const CONTENT_TOP = 1.75
/**
 * Content ends at 1.75 + 5.1 = 6.85, just above the slide number at 6.95.
 */
const CONTENT_HEIGHT = 5.1
const GAP = 0.4

type Target = ReturnType<InstanceType<typeof PptxGenJS>['addSlide']>

/** A deck: the first slide without content stands as its cover. */
export async function buildSlides({ title, slides, theme: name }: SlidesJob): Promise<Uint8Array> {
  const theme = DOCS_THEMES[name]
  const deck = new PptxGenJS()
  deck.layout = 'LAYOUT_WIDE'
  deck.title = title
  deck.company = 'Marnu'
  deck.theme = { headFontFace: 'Calibri', bodyFontFace: 'Calibri' }
  slides.forEach((slide, index) => {
    const target = deck.addSlide()
    target.background = { color: theme.background }
    // Notes and a subtitle do not count as content. After a cover the next slide shows 2, since
    // numbers follow the place in the deck.
    if (index === 0 && !hasContent(slide)) addCover(target, slide, theme)
    else addContent(target, slide, theme, index + 1)
    if (slide.notes) target.addNotes(slide.notes)
  })
  // The copy owns a buffer of just its own length, which the thread can transfer whole. A Node
  // Buffer may be a view into a larger, shared one.
  return new Uint8Array((await deck.write({ outputType: 'nodebuffer' })) as Buffer)
}

const hasContent = ({ body, bullets, columns, metrics }: Slide) =>
  Boolean(body || bullets?.length || columns?.length || metrics?.length)

function addCover(target: Target, { title, subtitle }: Slide, theme: DocsTheme): void {
  target.addShape('rect', { x: 0, y: 0, w: 0.25, h: 7.5, fill: { color: theme.accent } })
  target.addText(title, {
    x: 1,
    y: 2.2,
    w: 11.3,
    h: 1.8,
    fontSize: 44,
    bold: true,
    color: theme.title,
    valign: 'bottom',
    fit: 'shrink',
  })
  if (subtitle)
    target.addText(subtitle, { x: 1, y: 4.2, w: 11.3, h: 1, fontSize: 20, color: theme.muted, valign: 'top' })
}

function addContent(target: Target, slide: Slide, theme: DocsTheme, number: number): void {
  const { title, subtitle, body, bullets = [], columns = [], metrics = [] } = slide
  target.addText(title, {
    x: LEFT,
    y: 0.45,
    w: WIDTH,
    h: 0.7,
    fontSize: 28,
    bold: true,
    color: theme.title,
    fit: 'shrink',
  })
  if (subtitle) target.addText(subtitle, { x: LEFT, y: 1.1, w: WIDTH, h: 0.45, fontSize: 16, color: theme.muted })
  target.addText(String(number), { x: 12.2, y: 6.95, w: 0.5, h: 0.3, fontSize: 10, color: theme.muted, align: 'right' })
  let top = CONTENT_TOP
  const parts = [metrics.length > 0, Boolean(body || bullets.length), columns.length > 0].filter(Boolean).length
  // Three parts get (5.1 - 0.8) / 3 = 1.43 each, two get 2.35, a single one 5.1. The lower bound
  // of 1 avoids a division by zero on a slide with a title alone.
  const height = (CONTENT_HEIGHT - GAP * (parts - 1)) / Math.max(1, parts)
  if (metrics.length) {
    // Metrics take 2 inches at most, since a few short lines need no more.
    addMetrics(target, metrics, theme, top, Math.min(height, 2))
    top += Math.min(height, 2) + GAP
  }
  if (body || bullets.length) {
    // Body and bullets share one text box, so they shrink together when they are too long.
    const texts = [
      ...(body ? [{ text: body, options: { breakLine: true, paraSpaceAfter: 10 } }] : []),
      ...bullets.map((text) => ({ text, options: { bullet: { indent: 18 }, breakLine: true, paraSpaceAfter: 8 } })),
    ]
    target.addText(texts, {
      x: LEFT,
      y: top,
      w: WIDTH,
      h: height,
      fontSize: 18,
      color: theme.body,
      valign: 'top',
      fit: 'shrink',
    })
    top += height + GAP
  }
  // Columns get what is left, not their equal share. Under metrics alone they start at 1.75 + 2 +
  // 0.4 = 4.15 and are 6.85 - 4.15 = 2.7 high.
  if (columns.length) addColumns(target, columns, theme, top, CONTENT_TOP + CONTENT_HEIGHT - top)
}

function addMetrics(
  target: Target,
  metrics: NonNullable<Slide['metrics']>,
  theme: DocsTheme,
  y: number,
  h: number,
): void {
  // Four metrics are (11.93 - 1.2) / 4 = 2.68 wide each. The count must not be zero, which the
  // caller checks.
  const w = (WIDTH - GAP * (metrics.length - 1)) / metrics.length
  metrics.forEach(({ value, label, detail }, index) => {
    const x = LEFT + index * (w + GAP)
    target.addShape('roundRect', { x, y, w, h, rectRadius: 0.08, fill: { color: theme.surface } })
    const texts = [
      { text: String(value), options: { fontSize: 30, bold: true, color: theme.accent, breakLine: true } },
      { text: label, options: { fontSize: 14, color: theme.body, breakLine: true } },
      ...(detail ? [{ text: detail, options: { fontSize: 11, color: theme.muted } }] : []),
    ]
    // The text is a second shape over the box, 0.1 narrower on both sides.
    target.addText(texts, { x: x + 0.1, y, w: w - 0.2, h, align: 'center', valign: 'middle', fit: 'shrink' })
  })
}

function addColumns(
  target: Target,
  columns: NonNullable<Slide['columns']>,
  theme: DocsTheme,
  y: number,
  h: number,
): void {
  const w = (WIDTH - GAP * (columns.length - 1)) / columns.length
  columns.forEach(({ title, body, bullets = [] }, index) => {
    const x = LEFT + index * (w + GAP)
    target.addShape('rect', { x, y, w, h: 0.04, fill: { color: theme.accent } })
    const texts = [
      { text: title, options: { fontSize: 18, bold: true, color: theme.title, breakLine: true, paraSpaceAfter: 8 } },
      ...(body ? [{ text: body, options: { breakLine: true, paraSpaceAfter: 8 } }] : []),
      ...bullets.map((text) => ({ text, options: { bullet: { indent: 14 }, breakLine: true, paraSpaceAfter: 6 } })),
    ]
    // The text starts 0.1 below the accent line and is shorter by as much, so its bottom edge
    // stays where the caller wanted it.
    target.addText(texts, {
      x,
      y: y + 0.1,
      w,
      h: h - 0.1,
      fontSize: 15,
      color: theme.body,
      valign: 'top',
      fit: 'shrink',
    })
  })
}
