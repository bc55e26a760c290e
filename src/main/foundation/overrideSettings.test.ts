/*
 * Exercises the settings file against a real directory that is made anew for each test.
 * Expectations look both at what a store returns, which may come from its memory, and at the JSON
 * on disk, which holds only overrides. Several stores opened on one path stand for separate
 * processes, since each remembers its own last reading.
 */
import fs from 'node:fs'
import path from 'node:path'
import { afterEach, beforeEach, expect, it } from 'vitest'
import { createLogger } from './logger'
import { createOverrideSettingsFile, type OverrideSettingsOptions } from './overrideSettings'
import { makeTestDir } from './testProcesses'

interface Settings {
  readonly size: number
  readonly name: string
  readonly tags: readonly string[]
}

const defaults: Settings = { size: 3, name: 'a', tags: [] }

let directory: string
let file: string
beforeEach(() => {
  directory = makeTestDir()
  file = path.join(directory, 'settings.json')
})
afterEach(() => fs.rmSync(directory, { recursive: true, force: true }))

/**
 * The given options are spread last, so a test can replace even the path or the normalizer.
 */
function open(options: Partial<OverrideSettingsOptions<Settings>> = {}) {
  return createOverrideSettingsFile<Settings>({
    filePath: () => file,
    defaults,
    // Must return every key, valid or defaulted, and nothing else: keys missing from its result
    // vanish from the file with the next write.
    normalize(value) {
      const { size, name, tags } = value as Partial<Settings>
      return {
        size: typeof size === 'number' ? size : defaults.size,
        name: typeof name === 'string' ? name : defaults.name,
        tags: Array.isArray(tags) ? tags : [],
      }
    },
    log: createLogger('test'),
    label: 'test',
    ...options,
  })
}

const stored = () => JSON.parse(fs.readFileSync(file, 'utf8'))

it('keeps only what the user changed', () => {
  const store = open()
  expect(store.readState()).toEqual({ value: defaults, defaults, isCustomized: false, customizedKeys: [] })
  store.write('size', 5)
  // The empty tags equal their default, so only the name joins the customized keys.
  store.writePatch({ name: 'b', tags: [] })
  expect(store.readState()).toMatchObject({ value: { size: 5, name: 'b' }, customizedKeys: ['size', 'name'] })
  store.writePatch({ size: 3, name: 'a' }, { preserveDefaults: true })
  expect(stored()).toEqual({ size: 3, name: 'a' })
  // A plain write of a default removes the key, while the untouched name stays although it equals
  // its default, because it was kept on purpose before.
  store.write('size', 3)
  expect(stored()).toEqual({ name: 'a' })
  store.reset()
  expect(open().readState().isCustomized).toBe(false)
})

it('reads defaults for wrong values and forgets unknown keys with the next write', () => {
  fs.writeFileSync(file, '{"size":"big","name":"b","gone":1}')
  const store = open()
  expect(store.read()).toEqual({ size: 3, name: 'b', tags: [] })
  // Even an empty patch rewrites the file here. The stored "big" differs from its normalized 3,
  // which is the default, so size goes too.
  store.writePatch({})
  expect(stored()).toEqual({ name: 'b' })
})

it('loses no change of another process', () => {
  const mine = open()
  const theirs = open()
  // Fills this store's memory before the other one writes, so the later write has to notice the
  // change and read again.
  mine.read()
  theirs.write('name', 'theirs')
  mine.write('size', 9)
  expect(stored()).toEqual({ size: 9, name: 'theirs' })
  // Reading alone would return the remembered value, without the new size.
  theirs.invalidateIfChanged()
  expect(theirs.read().size).toBe(9)
})

it('runs updates one after another and lays them over what was written meanwhile', async () => {
  const store = open()
  const add = (tag: string) =>
    store.updateAtomic(async ({ value }) => {
      await new Promise((resolve) => setTimeout(resolve, 5))
      return { tags: [...value.tags, tag] }
    })
  const updates = [add('x'), store.updateAtomic(() => Promise.reject(new Error('no'))), add('y')]
  // Runs at once, while the first update still waits its 5 ms. That update's patch holds tags
  // alone, so the 7 survives.
  store.write('size', 7)
  const results = await Promise.allSettled(updates)
  expect(results.map((result) => result.status)).toEqual(['fulfilled', 'rejected', 'fulfilled'])
  expect(stored()).toEqual({ size: 7, tags: ['x', 'y'] })
  // Replacing the file would change its inode; an equal one shows that the empty patch wrote
  // nothing.
  const before = fs.statSync(file).ino
  expect(await store.updateAtomic(() => ({}))).toEqual({ size: 7, name: 'a', tags: ['x', 'y'] })
  expect(fs.statSync(file).ino).toBe(before)
})

it('refuses an update that was begun under another owner', async () => {
  let owner = 'ann'
  const store = open({ scopeKey: () => owner, filePath: () => path.join(directory, `${owner}.json`) })
  const update = store.updateAtomic(async () => {
    // The owner changes while the patch is being computed, after the first check has passed, so
    // the second check must catch it.
    owner = 'bob'
    return { size: 1 }
  })
  await expect(update).rejects.toMatchObject({ code: 'PRECONDITION_FAILED' })
  expect(store.read()).toEqual(defaults)
  expect(fs.readdirSync(directory)).toEqual([])
})

it('sets a file that was cut in half aside, or leaves it where it must be kept', () => {
  fs.writeFileSync(file, '{"size":8,"na')
  const careful = open({ preserveUnreadableFile: true })
  expect(careful.read()).toEqual(defaults)
  // The refusal comes before anything is renamed or written.
  expect(() => careful.write('size', 1)).toThrow('not replaced')
  expect(fs.readFileSync(file, 'utf8')).toBe('{"size":8,"na')

  const store = open()
  expect(store.read()).toEqual(defaults)
  store.write('size', 1)
  expect(stored()).toEqual({ size: 1 })
  expect(fs.readFileSync(`${file}.unreadable`, 'utf8')).toBe('{"size":8,"na')
})

it('a write that fails leaves file and value as they were', () => {
  const store = open()
  store.write('size', 4)
  const blocked = path.join(directory, 'blocked')
  // A plain file stands where a directory would be needed, so nothing can be created below it.
  fs.writeFileSync(blocked, '')
  const unwritable = open({ filePath: () => path.join(blocked, 'settings.json') })
  expect(unwritable.read()).toEqual(defaults)
  expect(() => unwritable.write('size', 1)).toThrow()
  expect(unwritable.read()).toEqual(defaults)
  expect(store.read().size).toBe(4)
})

it('does not read a file over its limit', () => {
  // This makes 111 bytes, over the limit of 50.
  fs.writeFileSync(file, JSON.stringify({ name: 'x'.repeat(100) }))
  expect(open({ maxBytes: 50 }).read()).toEqual(defaults)
})
