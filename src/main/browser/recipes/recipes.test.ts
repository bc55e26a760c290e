/*
 * Covers recipes from their text to their run: parsing, templates, the folder of a site, saving
 * and the steps in a tab. The browser is replaced by a function that records what it's asked and
 * answers with a fixed result, and user folders are made below one temporary root that goes at the
 * end. The shipped recipes are the app's real ones, so some checks depend on what lies in
 * resources/browser.
 */
import { existsSync, mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import os from 'node:os'
import path from 'node:path'
import { afterAll, expect, test, vi } from 'vitest'
import type { BrowserRuntimeRequest } from '../types'
import type { Recipe } from './format'
import { createBrowserRecipes } from './index'
import { buildUserRecipes, parseRecipes, parseSiteGuides } from './parse'
import { fillTemplate, findUnsafeEvaluateInterpolations } from './templates'
import { siteFolderOf } from './userRecipes'

const root = mkdtempSync(path.join(os.tmpdir(), 'recipes-'))
afterAll(() => rmSync(root, { recursive: true, force: true }))

const recipe: Recipe = {
  ...{ id: 'search', match: ['example.com'], description: 'Searches', output: '{{found}}' },
  inputs: { q: { required: true }, page: { required: false } },
  steps: [
    { action: 'navigate', url: 'https://example.com/?q={{q|url}}&p={{page}}' },
    { action: 'evaluate', as: 'found', fn: "() => find('{{q|js}}')" },
  ],
}
const open = (name: string) => {
  const userDir = path.join(root, name)
  const log = { warn: vi.fn() }
  // Resolved from the working directory, so the tests must be started where resources/browser
  // lies.
  const shippedDir = path.resolve('resources/browser')
  return { userDir, log, recipes: createBrowserRecipes({ shippedDir, userDir: () => userDir, log: log as never }) }
}

test('a bad file stops the shipped recipes, and costs the user only itself', () => {
  const files = new Map([
    ['a', JSON.stringify(recipe)],
    ['b', JSON.stringify({ ...recipe, description: 'another' })],
  ])
  expect(() => parseRecipes(files)).toThrow('duplicate recipe id "search" (b)')
  expect(() => parseRecipes(new Map([['x', '{']]))).toThrow(/^recipe x: invalid JSON — /)
  expect(() => parseRecipes(new Map([['x', JSON.stringify({ ...recipe, id: 1, output: 2 })]]))).toThrow(
    /^recipe x: id: .+; output: /,
  )
  expect(() => parseSiteGuides(new Map([['x', '{}']]))).toThrow(/^siteguide x: site: /)
  // The same two files as above, after a broken one: the first "search" is kept and the other two
  // files leave a line each.
  const layer = buildUserRecipes(new Map([['broken', '{'], ...files]), new Map())
  expect(layer.recipes.get('search')?.description).toBe('Searches')
  expect(layer.diagnostics).toEqual([
    expect.stringContaining('recipe broken: invalid JSON'),
    'duplicate user recipe id "search" (b); kept first',
  ])
})

test('no input becomes a part of a script', () => {
  const steps: Recipe['steps'] = [
    { action: 'navigate', url: '{{q}}' },
    { action: 'evaluate', fn: "f('{{q|url}}', {{q}}, '{{q|js}}', {{q}})" },
    { action: 'wait', fn: "'{{q|js}}'" },
  ]
  // Steps count from 0, and the navigate at 0 isn't looked at because its url is no script. {{q}}
  // stands twice in step 1 but is named once; the wait passes with |js.
  expect(findUnsafeEvaluateInterpolations({ steps })).toEqual([
    expect.stringMatching(/^step 1 \(evaluate\): \{\{q\|url\}\}, \{\{q\}\} inside `fn` must use the \|js modifier/),
  ])
  // Holds what could end a literal or its script: the three quotes, ${, a backslash, a line break,
  // a closing script tag and U+2028.
  const hostile = `'"\`\${alert(1)}\\\n</script>\u2028`
  for (const quote of [`'`, '"', '`']) {
    const script = fillTemplate(`return ${quote}{{q|js}}${quote}`, { q: hostile })
    expect(script).not.toContain('</script')
    // Running the script shows that the escapes give back exactly the same text in each kind of
    // quotes.
    expect(new Function(script)()).toBe(hostile)
  }
})

test.each([
  ['https://Example.com/a', 'example.com'],
  ['example.com', 'example.com'],
  ['../../etc', undefined],
  ['..', undefined],
  ['', undefined],
])('the site %j has the folder %j', (site, folder) => expect(siteFolderOf(site)).toBe(folder))

test('a recipe that an agent keeps is found for its site and takes the place of a shipped one', async () => {
  const { recipes, userDir, log } = open('kept')
  const shipped = await recipes.list()
  expect(shipped.recipes.map(({ isShipped }) => isShipped)).toEqual([true, true])
  for (const guide of shipped.siteGuides) for (const id of guide.recipes) expect(await recipes.find(id)).toBeDefined()

  // The id of a shipped recipe, which this one hides: that is why the whole list below still has
  // two and not three.
  const own = { ...recipe, id: 'wikipedia-search' }
  expect(await recipes.save({ site: 'example.com', recipe: own })).toMatchObject({ ok: true })
  mkdirSync(path.join(userDir, 'broken'))
  writeFileSync(path.join(userDir, 'broken/recipe.json'), '{')
  expect(await recipes.list('www.example.com')).toMatchObject({ recipes: [{ recipe: own, isShipped: false }] })
  expect((await recipes.list()).recipes).toHaveLength(2)
  expect(log.warn).toHaveBeenCalledWith('user recipe layer diagnostics', expect.anything())

  expect(await recipes.save({ site: '../x', recipe })).toMatchObject({
    ok: false,
    message: expect.stringContaining(`invalid site "../x"`),
  })
  const unsafe = { ...recipe, steps: [{ action: 'evaluate', fn: '{{q}}' }] }
  expect(await recipes.save({ site: 'unsafe.com', recipe: unsafe })).toMatchObject({ ok: false })
  expect(existsSync(path.join(userDir, 'unsafe.com'))).toBe(false)
})

test('a recipe runs step by step with its inputs, and ends with the first that fails', async () => {
  const { recipes } = open('run')
  const asked: BrowserRuntimeRequest[] = []
  const run = (inputs: object, isFailing = false) =>
    recipes.run(recipe, { ...inputs }, 't', async (request) => {
      asked.push(request)
      const { action } = request
      if (isFailing) return { ok: false, action, errorCode: 'BROWSER_RUNTIME_ACTION_FAILED', message: 'no such host' }
      return { ok: true, action, data: { result: [1, 2] } }
    })
  // The output is one variable alone, so the array comes back as it is and not as JSON text.
  expect(await run({ q: "it's" })).toEqual([1, 2])
  // encodeURIComponent leaves the single quote as it is, while |js puts a backslash before it. The
  // page was left out and becomes an empty text.
  expect(asked).toEqual([
    { action: 'navigate', targetId: 't', url: "https://example.com/?q=it's&p=" },
    { action: 'act', targetId: 't', request: { kind: 'evaluate', fn: "() => find('it\\'s')" } },
  ])
  await expect(run({ q: 'a' }, true)).rejects.toThrow('step 0 (navigate): no such host')
  await expect(run({})).rejects.toThrow('search needs q')
  await expect(run({ q: 'a', z: 1 })).rejects.toThrow('search has no input z')
  // Two requests from the first run and one from the failing one; wrong inputs are refused before
  // the browser is asked.
  expect(asked).toHaveLength(3)
})
