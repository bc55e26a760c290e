/*
 * Feeds small handwritten snapshots to the builders and compares whole texts, so that indentation,
 * numbering and the order of marks count as well. `PAGE` serves the tests of role snapshots; the
 * others bring their own lines. The last test is about where labels go on a picture.
 */
import { expect, test } from 'vitest'
import { planAnnotations } from './annotations'
import { buildAiSnapshot, buildRoleSnapshot, compactSnapshotTree, hideFieldTexts } from './snapshotText'

/**
 * Two buttons look the same once the quotes around the second are read away, and the link has both
 * a colon and escaped quotes in its name.
 */
const PAGE = `- main:
  - heading "Shop" [level=1]
  - list:
    - listitem:
      - button "Buy"
    - listitem:
      - 'button "Buy"'
  - 'link "Help: all \\"about\\" it"':
    - /url: /help
  - list:
    - listitem: sold out
  - button "Sell" [disabled]`

test('each thing of a page gets a name, and what looks the same a number', () => {
  const { snapshot, refs } = buildRoleSnapshot(PAGE)
  expect(snapshot).toBe(`- main:
  - heading "Shop" [ref=e1] [level=1]
  - list:
    - listitem:
      - button "Buy" [ref=e2]
    - listitem:
      - button "Buy" [ref=e3] [nth=1]
  - link "Help: all \\"about\\" it" [ref=e4]:
    - /url: /help
  - list:
    - listitem: sold out
  - button "Sell" [ref=e5] [disabled]`)
  // The first "Buy" has `nth: 0` here but no mark in the text, since 0 is not written. What is
  // alone of its kind has no `nth`.
  expect(Object.fromEntries(refs)).toEqual({
    e1: { role: 'heading', name: 'Shop' },
    e2: { role: 'button', name: 'Buy', nth: 0 },
    e3: { role: 'button', name: 'Buy', nth: 1 },
    e4: { role: 'link', name: 'Help: all "about" it' },
    e5: { role: 'button', name: 'Sell' },
  })
})

// Refs are counted after the filter: without the heading, the first "Buy" is e1 instead of e2.
test.each([
  [
    'interactive',
    { interactive: true },
    '- button "Buy" [ref=e1]\n- button "Buy" [ref=e2] [nth=1]\n- link "Help: all \\"about\\" it" [ref=e3]\n- button "Sell" [ref=e4] [disabled]',
  ],
  ['the top', { maxDepth: 0 }, '- main:'],
  [
    'nothing that is empty',
    { compact: true, maxDepth: 1 },
    '- main:\n  - heading "Shop" [ref=e1] [level=1]\n  - link "Help: all \\"about\\" it" [ref=e2]:\n  - button "Sell" [ref=e3] [disabled]',
  ],
])('a part of a page: %s', (_, options, shown) => {
  // In the last case both lists go as empty containers, while `main` stays because the heading
  // below it has a ref.
  expect(buildRoleSnapshot(PAGE, options).snapshot).toBe(shown)
})

test('an empty page says so', () => {
  expect(buildRoleSnapshot('').snapshot).toBe('(empty)')
  expect(buildAiSnapshot('- paragraph [ref=e2]: Hello', { interactive: true }).snapshot).toBe(
    '(no interactive elements)',
  )
})

test('a text is not lost with the container that holds it', () => {
  const page =
    '- generic [ref=e1]:\n  - generic [ref=e2]: Read me\n  - generic [ref=e3] [cursor=pointer]\n  - generic [ref=e4]:\n    - img "A cat" [ref=e5]'
  // e1 and e4 have neither name nor text and go. e2 stays for its text and e3 for its pointer, and
  // what is left keeps its old indentation.
  expect(buildAiSnapshot(page, { compact: true }).snapshot).toBe(
    '  - generic [ref=e2]: Read me\n  - generic [ref=e3] [cursor=pointer]\n    - img "A cat" [ref=e5]',
  )
  expect(compactSnapshotTree('- list:\n  - item:\n    - b [ref=e1]\n- list:\n  - item:\n- text: Hi')).toBe(
    '- list:\n  - item:\n    - b [ref=e1]\n- text: Hi',
  )
})

test('only what stands in fields is hidden', () => {
  const page =
    '- textbox "Code: 12" [ref=e1]: "12"\n- \'textbox "Pass: word"\': a b\n- text: "12"\n- textbox "City" [ref=e3]: Rome'
  // The value is compared without its JSON quotes, so `"12"` matches 12. The same 12 stays in the
  // field's name and in the plain text, which is no field.
  expect(hideFieldTexts(page, (value) => ['12', 'a b'].includes(value))).toBe(
    '- textbox "Code: 12" [ref=e1]: [hidden]\n- \'textbox "Pass: word"\': [hidden]\n- text: "12"\n- textbox "City" [ref=e3]: Rome',
  )
})

test('labels stand where the picture shows their things, and no more than fit', () => {
  const at = (ref: string, y: number) => ({ ref, x: 10, y, width: 20, height: 10 })
  const things = [at('e1', 10), at('e2', 110), at('e3', 120), at('e4', 900)]
  const viewport = { width: 500, height: 300 }
  const plan = planAnnotations(things, { space: 'viewport', scroll: { x: 0, y: 100 }, viewport, maxLabels: 1 })
  expect(plan.overlayItems.map(({ ref }) => ref)).toEqual(['e2'])
  // Scrolled by 100, the things stand at -90, 10, 20 and 800 in a view 300 high. Only e2 and e3
  // are in sight, and e3 is one label too many, so three are skipped.
  expect(plan.annotations.map(({ ref, y }) => [ref, y])).toEqual([
    ['e1', -90],
    ['e2', 10],
    ['e4', 800],
  ])
  expect(plan.skipped).toBe(3)
  expect(() => planAnnotations([], { space: 'element' })).toThrow('elementRect is required')
})
