/*
 * Checks how a card's HTML and CSS are cleaned and how its buttons and links are read from the
 * result. The cleaning gives a still version and, where something animates, an animated one beside
 * it. The tests for actions pass the cleaned HTML on to projectGhostCardActions, as its positions
 * and ids depend on what the cleaning left. The last tests feed in long repetitive input to catch
 * patterns that get slow.
 */
import { expect, test } from 'vitest'
import { decodeText, projectGhostCardActions } from './cardActions'
import { cleanCard } from './cleanCard'
import { cleanCss } from './cleanCss'

const BLOB = `marnu-media://blobs/${'a'.repeat(64)}.png`

test.each([
  ['p{color:red}', 'p{color:red}', null],
  ['p{color:\\72 ed}', '', null],
  ['/* \\ */p{color:red}/* no end', 'p{color:red}', null],
  ['@IMPORT "x";', '', null],
  ['p{width:expression (1)}', '', null],
  ['p{}<//**/style><script>', '', null],
  [`p{background:url( '${BLOB}' )}`, `p{background:url("${BLOB}")}`, null],
  ['p{background:URL(https://evil.example/x)}', 'p{background:none}', null],
  ['p{background:url(https://evil.example/x', 'p{background:none', null],
  ['p{-webkit-animation: a 1s; color:red}', 'p{; color:red}', 'p{-webkit-animation: a 1s; color:red}'],
  ['@keyframes a{from{opacity:0}}p{color:red}', 'p{color:red}', '@keyframes a{from{opacity:0}}p{color:red}'],
  // What moves must not hide or move a button away.
  ['@keyframes a{from{position:fixed}}p{color:red}', 'p{color:red}', null],
  ['@keyframes a{from{opacity:0}', '', null],
  ['<@keyframes a{}/style><meta http-equiv=refresh>', '< /style><meta http-equiv=refresh>', expect.anything()],
  ['@keyframes "a"{from{opacity:0}}', '', null],
  ['@keyframes a{from{opacity:0}}p{color:red ! important}', 'p{color:red ! important}', null],
])('the styles %j become %j', (given, css, animatedCss) => {
  expect(cleanCss(given)).toEqual({ css, animatedCss })
})

test.each([
  ['&amp;&LT;&#65;&#x1F600;&nbsp;x', '&<A😀 x'],
  ['&#0;&#xD800;&#x110000;&copy;', '&#0;&#xD800;&#x110000;&copy;'],
])('the text of %s is %s', (html, text) => {
  expect(decodeText(html)).toBe(text)
})

test('a card keeps what it shows, and nothing that runs, loads or leads elsewhere', () => {
  const card = cleanCard(
    `<style>p{color:red}</style><p onclick="x()" style="animation:a 1s">Hello</p><script>evil()</script>
    <img src="https://evil.example/x.png"><img src="${BLOB}" onerror="x()"><img src="/media/${'b'.repeat(64)}.png">
    <iframe src="https://evil.example"></iframe><a href="https://evil.example">away</a><form action="x"><input></form>
    <svg viewBox="0 0 1 1"><path d="M0 0"/><foreignObject>x</foreignObject><style>p{}</style></svg>`,
    false,
  )
  const { html, animatedHtml } = card as Extract<typeof card, { ok: true }>
  // The style inside the svg has moved to the front, joined to the first by a line break, and the
  // animation is gone from the paragraph along with its onclick.
  expect(html).toMatch(/^<style>p{color:red}\np{}<\/style><p>Hello<\/p>/)
  expect(html).toContain(`<img src="${BLOB}" />`)
  expect(html).toContain(`<img src="marnu-media://blobs/${'b'.repeat(64)}.png" />`)
  expect(html).toContain('<svg viewBox="0 0 1 1">')
  expect(html).not.toMatch(/evil|script|iframe|form|input|onerror|onclick|href|foreign/i)
  expect(animatedHtml).toContain('<p style="animation:a 1s">')
})

// One character over the length limit; 60,000 characters, which pass that limit but hold too many
// elements; and a card with nothing to show once its script is removed.
test.each([
  [42, 'a string'],
  ['x'.repeat(64_001), 'longer'],
  ['<b>'.repeat(20_000), 'elements'],
  ['<script>x</script> <p></p>', 'nothing'],
])('a card that is none is refused', (html, reason) => {
  expect(cleanCard(html, false)).toEqual({ ok: false, reason: expect.stringContaining(reason) })
})

test('what can be pressed is known by its id, with the words that it stands for', () => {
  const html = `<style>button{color:red}</style>
    <button data-ghost-action="go" data-ghost-prompt="Say &quot;yes&quot;"><b>Go</b> on</button>
    <div data-ghost-action="stop" disabled aria-label="Stop it">x</div>
    <span data-ghost-action="not an id">no</span>
    <a data-ghost-link="https://example.org/a">There</a><a data-ghost-link="javascript:alert(1)">no</a>`
  // The same mayLink goes to the cleaning and to the reading.
  const ofCard = (mayLink: boolean) => {
    const card = cleanCard(html, mayLink)
    return card.ok ? projectGhostCardActions(card.html, mayLink) : []
  }
  const actions = [
    { id: 'go', label: 'Go on', prompt: 'Say "yes"', disabled: false },
    { id: 'stop', label: 'Stop it', disabled: true },
  ]
  expect(ofCard(false)).toEqual(actions)
  // The link is number 2 because two actions stand before it. The span with spaces in its id and
  // the javascript: link are skipped and take no number.
  expect(ofCard(true)).toEqual([
    ...actions,
    { id: 'link:2', label: 'There', url: 'https://example.org/a', disabled: false },
  ])
  // The 65th is dropped without an error.
  expect(projectGhostCardActions('<p data-ghost-action="a">x</p>'.repeat(65), false)).toHaveLength(64)
})

test.each([
  ['comments', '/*/'.repeat(20_000)],
  ['addresses', 'url('.repeat(15_000)],
  ['keyframes', '@keyframes a{'.repeat(4_500)],
  ['declarations', ';animation   '.repeat(4_500)],
])('a flood of %s takes no time', (_, css) => {
  const start = performance.now()
  // The flood stands both in a style element and in a style attribute. The cut at 64,000
  // characters keeps the card within the length limit, as a longer one would be refused before the
  // slow work could show.
  cleanCard(`<style>${css}</style><p style="${css}">x</p>`.slice(0, 64_000), true)
  // Generous for work that grows with the length of the input, but too short for patterns that
  // start over from each of the thousands of repeats.
  expect(performance.now() - start).toBeLessThan(500)
})
