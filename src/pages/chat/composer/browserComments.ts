/*
 * Writes the comments that a user made on web pages into the message that is sent. Each comment
 * becomes one quote chip of plain text, and its screenshot, if there is one, joins the
 * attachments. Both happen in one pass, because the text names the screenshot by its number among
 * the pictures. The draft that is passed in stays unchanged, and the result has no browserComments
 * field. For a sent message, the screenshots are told from the other files by path.
 */
import { COMMENTS_HEADING } from '@marnu/maker-shared/webBrowserView'
import type { BrowserComment, ComposerAttachment, ComposerDocument, ComposerDraft } from '../../stores/composerDrafts'
import { annotationRegions } from '../pictures/annotation/annotationRegions'

/**
 * The draft as it is sent: its comments on pages stand below its text, and their pictures come after the attached ones. What
 * pages say is in them, so they are quotes, which name neither files nor commands and allow nothing.
 */
export function withBrowserComments({ browserComments = [], ...draft }: ComposerDraft): ComposerDraft {
  if (!browserComments.length) return draft
  // A copy, since the loop below pushes to it and the list of the draft must not change.
  const attachments = [...draft.attachments]
  const quotes = browserComments.map((comment) => {
    if (comment.screenshot) attachments.push(comment.screenshot)
    // Counted right after the push, so that it is the number of this very screenshot, from 1 and
    // without other files: after one attached picture and one PDF, the first screenshot is image
    // 2.
    const place = attachments.filter(({ category }) => category === 'image').length
    return quoteOf(describeComment(comment, comment.screenshot && place))
  })
  const paragraph = (...content: readonly object[]) => ({ type: 'paragraph', content })
  const comments = [paragraph({ type: 'text', text: COMMENTS_HEADING }), paragraph(...quotes)]
  const text: ComposerDocument = { type: 'doc', content: [...(draft.text?.content ?? []), ...comments] }
  return { ...draft, text, attachments }
}

/** The files of a sent message without those that come with its comments. */
export const withoutScreenshots = (
  attachments: readonly ComposerAttachment[],
  { browserComments = [] }: Pick<ComposerDraft, 'browserComments'>,
): readonly ComposerAttachment[] =>
  attachments.filter(({ path }) => !browserComments.some(({ screenshot }) => screenshot?.path === path))

const quoteOf = (text: string) => ({ type: 'quoteChip', attrs: { text } })

const percent = (part: number) => `${Math.round(part * 100)} %`

/** What the page says is between quotation marks, on one line. */
const said = (text: string | null | undefined) => (text ? JSON.stringify(text) : undefined)

function describeComment(comment: BrowserComment, picture: number | undefined): string {
  const { number, text, url, target, change, screenshot } = comment
  const { designBaseline, region, viewport } = target
  const { styles = {}, sources = {} } = designBaseline ?? {}
  const changes = Object.entries(change.styles).map(([property, value]) => {
    const source = sources[property] ? `, from ${said(sources[property])}` : ''
    return `${property}: ${value} (now ${styles[property] ?? 'unknown'}${source})`
  })
  // An empty string is a change too and shows as ""; only undefined means that no other text is
  // wanted.
  if (change.text !== undefined) changes.push(`text: ${said(change.text) ?? '""'} (now ${said(designBaseline?.text)})`)
  const place = region && `${region.x}, ${region.y}, ${region.width} × ${region.height}`
  const marked = annotationRegions(screenshot?.annotation?.strokes ?? []).map(
    ({ x0, y0, x1, y1 }) =>
      `${percent(x0)} to ${percent(x1)} from the left, ${percent(y0)} to ${percent(y1)} from the top`,
  )
  // The lines come out in this order. A fact that is undefined or an empty string gets no line, so
  // without changes there is no "Wanted instead".
  const facts = {
    Page: url,
    Target: [target.kind, target.targetRole ?? target.targetTag, said(target.targetLabel)].filter(Boolean).join(' '),
    'Selected text': said(target.selectedText),
    Selector: target.targetSelector,
    Path: target.targetPath,
    'Nearby text': said(target.nearbyText),
    Place: place && `${place} in a window of ${viewport.width} × ${viewport.height}`,
    Theme: target.themeVariant,
    'Wanted instead': changes.join('; '),
    Screenshot: picture && `image ${picture} of this message, marker ${target.markerNumber}`,
    'Marked on the screenshot': marked.join('; '),
  }
  const lines = Object.entries(facts).flatMap(([name, fact]) => (fact ? [`${name}: ${fact}`] : []))
  // A comment without words of its own is headed by its changes, as in "2. color: red (now blue)".
  return [`${number}. ${text || changes.join('; ')}`, ...lines].join('\n')
}
