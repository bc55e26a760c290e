/*
 * Runs the settings against real files in a temporary directory, first through the stores and then
 * through a router, as pages would. Each test gets an empty directory, fills it with store where
 * it needs earlier content, and calls open to build the settings. Calling open again on the same
 * directory stands for a restart: nothing cached in the earlier stores is carried over, so the
 * second answer shows what really reached the disk.
 */
import fs from 'node:fs'
import path from 'node:path'
import { settingsChannels } from '@marnu/maker-shared/channels'
import { afterEach, beforeEach, describe, expect, it, vi } from 'vitest'
import type { AppWindow, Shell } from '../../../shell/types'
import { createHostTexts } from '../hostTexts'
import { createRouter } from '../router'
import { makeTestDir } from '../testProcesses'
import { createSmallSettings, registerAppLanguageRequests, serveSettings } from '.'

let directory: string
beforeEach(() => {
  directory = makeTestDir()
})
afterEach(() => fs.rmSync(directory, { recursive: true, force: true }))

/**
 * A string is written as it stands, which lets a test store broken JSON; other content is
 * serialized first.
 */
const store = (name: string, content: unknown) =>
  fs.writeFileSync(path.join(directory, name), typeof content === 'string' ? content : JSON.stringify(content))

/**
 * Without an owner, the groups that belong to owners also use this directory, so tests can find
 * their files there.
 */
const open = (ownerDir: () => string | null = () => null) => createSmallSettings({ userDataDir: directory, ownerDir })

// Reading mends values instead of failing: 1e9 is cut to the upper limit of 32, while 'high' and
// the text 'true' give way to defaults. 'tray' is a valid choice for Windows but not for Linux, so
// the same word survives in one field and becomes null in the other.
it('mends stored values that do not fit', () => {
  store('agent-resource-settings.json', {
    maxConcurrentCommands: 1e9,
    processPriority: 'high',
    capToolchainThreads: 'true',
  })
  store('window-behavior-settings.json', { linuxCloseBehavior: 'tray', windowsCloseBehavior: 'tray' })
  const settings = open()
  expect(settings.agentResources.read()).toEqual({
    maxConcurrentCommands: 32,
    processPriority: 'normal',
    capToolchainThreads: false,
  })
  expect(settings.windowBehavior.read()).toMatchObject({ linuxCloseBehavior: null, windowsCloseBehavior: 'tray' })
})

// The first read of pi's settings takes over 55 from Claude Code. Changing Claude Code to 66
// afterwards leaves pi at 55, even for newly opened settings, so the takeover happens once and is
// kept on disk.
it("starts pi with an owner's own threshold of Claude Code, once", () => {
  let owner = 'ann'
  const ownerDir = () => path.join(directory, owner)
  for (const name of ['ann', 'bob']) fs.mkdirSync(path.join(directory, name))
  const settings = open(ownerDir)
  settings.claudeCodeCompaction.write('claudeCodeAutoCompactPct', 55)
  expect(settings.piCompaction.read()).toEqual({ piAutoCompactPct: 55 })
  settings.claudeCodeCompaction.write('claudeCodeAutoCompactPct', 66)
  expect(open(ownerDir).piCompaction.read()).toEqual({ piAutoCompactPct: 55 })
  // The same settings object now serves bob, whose directory is still empty, so pi reports its
  // default of 80 as not customized.
  owner = 'bob'
  expect(settings.piCompaction.readState()).toMatchObject({ value: { piAutoCompactPct: 80 }, isCustomized: false })
  // Bob's pi settings have been read already, which used up his one takeover. The 40 written now
  // therefore must not reach them.
  settings.claudeCodeCompaction.write('claudeCodeAutoCompactPct', 40)
  expect(open(ownerDir).piCompaction.read()).toEqual({ piAutoCompactPct: 80 })
})

// The provider 'x' has no model and 'gone' is not a known key, so both must vanish from the file
// as well as from the answer. The valid routing choice has to survive the rewrite.
it('tidies up a subagent provider without a model', () => {
  store('subagent-model-settings.json', { claudeCodeProviderId: 'x', codexSmartSubagentRouting: true, gone: 1 })
  expect(open().subagentModels.readState().customizedKeys).toEqual(['codexSmartSubagentRouting'])
  const stored = fs.readFileSync(path.join(directory, 'subagent-model-settings.json'), 'utf8')
  expect(JSON.parse(stored)).toEqual({ codexSmartSubagentRouting: true })
})

// The first read deletes the broken file and caches 'auto'. The 'off' stored afterwards is
// therefore invisible to the same reader, and only a newly opened one sees it.
it('deletes a broken language-server file and keeps its answer', () => {
  store('lsp-mode-settings.json', '{"mode":')
  const settings = open()
  expect(settings.readLspModeSettings()).toEqual({ mode: 'auto' })
  store('lsp-mode-settings.json', { mode: 'off' })
  expect(settings.readLspModeSettings()).toEqual({ mode: 'auto' })
  expect(open().readLspModeSettings()).toEqual({ mode: 'off' })
})

describe('requests', () => {
  // The tests below share this router, so those that call serveSettings also call stop at the end.
  // Requests go straight to dispatch, and the bridge only has to accept a listener.
  const router = createRouter({ bridge: { onCall: () => () => {} } } as unknown as Shell)
  const window = { isAlive: () => true } as AppWindow
  const call = (channel: { name: string }, ...args: unknown[]) =>
    router.dispatch({ kind: 'window', window }, channel.name, args)

  it('change agent resources and refuse what does not fit', () => {
    const stop = serveSettings(router, open())
    const { get, set, reset } = settingsChannels.agentResources
    expect(call(set, { key: 'maxConcurrentCommands', value: 4 })).toMatchObject({
      maxConcurrentCommands: 4,
      isCustomized: true,
      customizedKeys: ['maxConcurrentCommands'],
      defaults: { maxConcurrentCommands: 0 },
    })
    // Pages are treated more strictly than files: 33 is refused here, whereas a stored number that
    // is too large is cut to 32. 'toString' shows that a name inherited from Object.prototype does
    // not pass as a key.
    for (const [key, value, message] of [
      ['', 1, 'key required'],
      ['toString', 1, 'unknown key: toString'],
      ['maxConcurrentCommands', 2.5, 'maxConcurrentCommands must be an integer'],
      ['maxConcurrentCommands', 33, 'maxConcurrentCommands must be <= 32'],
      ['processPriority', 'high', 'processPriority must be one of normal/low/lowest'],
      ['capToolchainThreads', 1, 'capToolchainThreads must be a boolean'],
    ]) {
      expect(() => call(set, { key, value })).toThrow(`[INVALID_PARAMS] ${message}`)
    }
    // None of the refused changes may have touched the 4 that was set before them.
    expect(call(get)).toMatchObject({ maxConcurrentCommands: 4 })
    expect(call(reset)).toMatchObject({ maxConcurrentCommands: 0, isCustomized: false })
    stop()
    expect(() => call(get)).toThrow('nothing serves')
  })

  it('change how Claude Code works', () => {
    const stop = serveSettings(router, open())
    const { claudeCodeCompaction, subagentModels } = settingsChannels
    expect(call(claudeCodeCompaction.set, { claudeCodeAutoCompactPct: 60 })).toMatchObject({ isCustomized: true })
    // These cover a value below the range, one above it, a fraction, a number as text and a
    // missing value.
    for (const pct of [20, 99, 60.5, '60', undefined]) {
      expect(() => call(claudeCodeCompaction.set, { claudeCodeAutoCompactPct: pct })).toThrow('INVALID_PARAMS')
    }
    expect(call(subagentModels.set, { claudeCode: 'm', claudeCodeProviderId: 'p' })).toMatchObject({ claudeCode: 'm' })
    expect(() => call(subagentModels.set, { claudeCode: 1 })).toThrow('must be a valid string or null')
    // Read through new stores, the 60 proves that the accepted change was saved and the refused
    // ones were not.
    expect(open().claudeCodeCompaction.read()).toEqual({ claudeCodeAutoCompactPct: 60 })
    expect(() => call(settingsChannels.piCompaction.set, { piAutoCompactPct: 99 })).toThrow('INVALID_PARAMS')
    call(settingsChannels.piCompaction.set, { piAutoCompactPct: 70 })
    expect(open().piCompaction.read()).toEqual({ piAutoCompactPct: 70 })
    expect(call(subagentModels.reset)).toMatchObject({ claudeCode: null, claudeCodeProviderId: null })
    stop()
  })

  it('keep the language of the app', async () => {
    const onChange = vi.fn()
    const texts = createHostTexts()
    await texts.setLocale('ja')
    registerAppLanguageRequests(router, open().appLanguage, texts, onChange)
    const { getSync, getTexts, set } = settingsChannels.appLanguage
    expect(call(getTexts)).toMatchObject({ locale: 'ja', texts: { databaseStartup: {} } })
    call(set, 'ja')
    expect(open().appLanguage.read()).toEqual({ language: 'ja' })
    expect(() => call(set, 'fr')).toThrow('INVALID_PARAMS')
    call(set, null)
    expect(call(getSync)).toEqual({ language: null })
    // Only accepted changes are reported: 'fr' was refused before onChange could hear of it, and
    // going back to null counts as a change.
    expect(onChange.mock.calls).toEqual([['ja'], [null]])
  })
})
