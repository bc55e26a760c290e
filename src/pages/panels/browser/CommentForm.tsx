/*
 * Shows a small form next to a chosen point of the page, where the user writes a comment and can
 * try out another text, colour or font size. Each trial is kept in `change` and handed to
 * `onPreview` at once, while the written words stay here until `submit` gives both to `onAdd`. The
 * fields for the look appear if the capture is `immediate` and has a baseline, whose values they
 * show until the user overrides them.
 */
import type { PageCapture, ProposedChange } from '@marnu/maker-shared/webBrowserView'
import { type FormEvent, type KeyboardEvent, useLayoutEffect, useRef, useState } from 'react'
import { useText } from '../../texts'
import { Button } from '../../ui/Button'
import styles from './Browser.module.css'
import type { CommentSaid } from './usePageComments'

const EDGE_PX = 8
const BESIDE_PX = 16
const COLORS = { color: 'color', 'background-color': 'background' } as const

interface CommentFormProps {
  readonly capture: PageCapture
  /** The address of the page. */
  readonly url: string
  readonly zoom: number
  readonly onPreview: (change: ProposedChange) => void
  readonly onAdd: (said: CommentSaid) => Promise<void>
  readonly onCancel: () => void
}

/** What the user says about the place that they have chosen, and how it could look instead. */
export function CommentForm({ capture, url, zoom, onPreview, onAdd, onCancel }: CommentFormProps) {
  const t = useText()
  const form = useRef<HTMLFormElement>(null)
  /** The page can go on while this is written. */
  const [capturedAt] = useState(url)
  const [text, setText] = useState('')
  // Holds what the user has altered and nothing else. A property that is missing here falls back
  // to the baseline in its field.
  const [change, setChange] = useState<ProposedChange>({ styles: {} })
  const [isAdding, setIsAdding] = useState(false)
  const { point, designBaseline, immediate } = capture
  // Compares with `undefined` because an emptied text field gives `''`, and taking the text away
  // is a change too. Blanks alone in the comment don't count.
  const isSaid = text.trim() !== '' || change.text !== undefined || Object.keys(change.styles).length > 0

  // Beside the place, and all of it to be seen.
  useLayoutEffect(() => {
    const box = form.current
    // There is no `offsetParent` while the form isn't displayed, and then nothing can be measured.
    const room = box?.offsetParent
    if (!box || !room) return
    // The lower edge is applied last, so it wins where the form is larger than its room. With 300
    // px of room and a form of 200, `most` is 100: a wanted 150 becomes 92. With `most` at 5, the
    // inner result is -3 and the form stands at 8.
    const within = (wanted: number, most: number) => `${Math.max(EDGE_PX, Math.min(wanted, most - EDGE_PX))}px`
    // The point is in units of the page and the form is not, so the zoom comes first and the
    // distance after it: 100 at a zoom of 1.5 gives 166.
    box.style.left = within(point.x * zoom + BESIDE_PX, room.clientWidth - box.offsetWidth)
    box.style.top = within(point.y * zoom + BESIDE_PX, room.clientHeight - box.offsetHeight)
  }, [point, zoom])

  // All trials go through here, so that what is shown in the page and what is sent later are the
  // same object.
  const tryOut = (next: ProposedChange) => {
    setChange(next)
    onPreview(next)
  }
  // Copies the styles tried before, as a new colour must not drop a size already chosen.
  const tryStyle = (property: keyof ProposedChange['styles'], value: string) =>
    tryOut({ ...change, styles: { ...change.styles, [property]: value } })
  // Runs with an event from the form, and without one when Enter is pressed in the textarea.
  const submit = async (event?: FormEvent) => {
    event?.preventDefault()
    // Enter in the textarea calls this directly and passes by the disabled button, so the
    // conditions are asked again here.
    if (!isSaid || isAdding) return
    setIsAdding(true)
    // Sends the address from when the form opened, even if `url` has changed since.
    await onAdd({ url: capturedAt, text: text.trim(), change })
  }
  const onKeyDown = (event: KeyboardEvent) => {
    // Keys typed here must not reach the key handlers of components around the form.
    event.stopPropagation()
    // While an input method is composing, Enter and Escape belong to it and not to the form.
    if (event.nativeEvent.isComposing) return
    if (event.key === 'Escape') onCancel()
    else if (event.key === 'Enter' && !event.shiftKey && event.target instanceof HTMLTextAreaElement) void submit()
    else return
    event.preventDefault()
  }
  return (
    <form
      ref={form}
      aria-label={t('rightSidebar.browser.comment.start')}
      className={styles.comment}
      onSubmit={submit}
      onKeyDown={onKeyDown}
    >
      <textarea
        className={styles.address}
        aria-label={t('rightSidebar.browser.comment.what')}
        placeholder={t('rightSidebar.browser.comment.what')}
        rows={2}
        value={text}
        // biome-ignore lint/a11y/noAutofocus: the user has pointed at a place to write this
        autoFocus
        onChange={({ target }) => setText(target.value)}
      />
      {immediate && designBaseline && (
        <>
          {designBaseline.text !== null && (
            <label className={styles.change}>
              {t('rightSidebar.browser.comment.text')}
              <input
                className={styles.address}
                value={change.text ?? designBaseline.text}
                onChange={({ target }) => tryOut({ ...change, text: target.value })}
              />
            </label>
          )}
          {(['color', 'background-color'] as const).map((property) => (
            <label key={property} className={styles.change}>
              {t(`rightSidebar.browser.comment.${COLORS[property]}`)}
              <input
                type="color"
                value={change.styles[property] ?? hexOf(designBaseline.styles[property])}
                onChange={({ target }) => tryStyle(property, target.value)}
              />
            </label>
          ))}
          <label className={styles.change}>
            {t('rightSidebar.browser.comment.size')}
            <input
              type="number"
              step="any"
              min={1}
              max={400}
              value={change.styles['font-size']?.replace('px', '') ?? sizeOf(designBaseline.styles['font-size'])}
              onChange={({ target }) => target.value && tryStyle('font-size', `${target.value}px`)}
            />
          </label>
        </>
      )}
      <div className={styles.answers}>
        <Button onClick={onCancel}>{t('ui.cancel')}</Button>
        <Button type="submit" variant="primary" disabled={!isSaid || isAdding}>
          {t('rightSidebar.browser.comment.add')}
        </Button>
      </div>
    </form>
  )
}

/**
 * Rounds to one decimal: `13.333px` becomes 13.3. What can't be read as a number gives `NaN`,
 * which turns into an empty field, as does 0.
 */
const sizeOf = (size = '') => Math.round(Number.parseFloat(size) * 10) / 10 || ''

/** Fields for colors know no other form, and none that is transparent. */
function hexOf(color = ''): string {
  // Takes the numbers in their order: `rgb(255, 128, 0)` gives 255, 128 and 0 with an alpha of 1,
  // and so `#ff8000`. An alpha between 0 and 1 is dropped, while one of exactly 0 gives white.
  const [red, green, blue, alpha = 1] = (color.match(/[\d.]+/g) ?? []).map(Number)
  if (!color.startsWith('rgb') || alpha === 0) return '#ffffff'
  return `#${[red, green, blue].map((part = 0) => Math.round(part).toString(16).padStart(2, '0')).join('')}`
}
