/*
 * Builds one settings file for each entry of GROUPS and answers the requests of pages for them.
 * createSmallSettings turns a group's description into an override file whose directory is chosen
 * whenever its path is asked for, then replaces two of those files with versions that migrate or
 * tidy up. serveSettings takes the finished set, so pages go through the replacements too, and it
 * hands back one function that removes the handlers.
 */
import path from 'node:path'
import { createLogger } from '../logger'
import { createOverrideSettingsFile, type OverrideSettingsFile } from '../overrideSettings'
import type { Router } from '../router'
import { createStops } from '../stops'
import { agentResources } from './agentResources'
import { android } from './android'
import { appLanguage } from './appLanguage'
import { claudeCodeCompaction, createPiCompactionMigration, piCompaction } from './compaction'
import { createLspModeReader, type LspModeSettings } from './languageServers'
import { mediaModels } from './mediaModels'
import { memory } from './memory'
import { privacy } from './privacy'
import { type SettingsGroup, serveSettingsGroup } from './settingsGroup'
import { readTidied, subagentModels } from './subagentModels'
import { turnResumption } from './turnResumption'
import { voiceInput } from './voiceInput'
import { windowBehavior } from './windowBehavior'

export type { AndroidSettings } from './android'
export { registerAppLanguageRequests } from './appLanguage'
export type { MediaModelSettings } from './mediaModels'
export type { PrivacySettings } from './privacy'
export type { WindowBehaviorSettings } from './windowBehavior'

/** The settings of the app, each group with a file of its own. A new one needs no more than its line here. */
const GROUPS = {
  agentResources,
  android,
  appLanguage,
  claudeCodeCompaction,
  mediaModels,
  memory,
  piCompaction,
  privacy,
  subagentModels,
  turnResumption,
  voiceInput,
  windowBehavior,
}

/**
 * Works out the value type of each file from its group, so an entry added to GROUPS is typed here
 * without another declaration.
 */
type SettingsFiles = {
  readonly [Name in keyof typeof GROUPS]: (typeof GROUPS)[Name] extends SettingsGroup<infer T>
    ? OverrideSettingsFile<T>
    : never
}

/**
 * The language-server mode stands apart from the groups: it can be read here, but has no store to
 * write through.
 */
export interface SmallSettings extends SettingsFiles {
  readLspModeSettings(): LspModeSettings
}

export interface SmallSettingsOptions {
  readonly userDataDir: string
  /** The active owner's directory, or null without an owner. */
  readonly ownerDir: () => string | null
  readonly ownerScopeKey?: () => string
}

/** Nothing is read before it is asked for. */
export function createSmallSettings({ userDataDir, ownerDir, ownerScopeKey }: SmallSettingsOptions): SmallSettings {
  // The owner is looked up inside filePath and not here, because one store outlives a change of
  // owner. With a path fixed at this point, it would go on using the previous owner's file.
  const open = <T extends object>(group: SettingsGroup<T>, enter?: (directory: string) => void) => {
    const { name, defaults, parse, whose } = group
    return createOverrideSettingsFile<T>({
      filePath() {
        // What belongs to owners is the computer's while there is none.
        const directory = (whose === 'owner' && ownerDir()) || userDataDir
        // The hook receives the directory just chosen, before the path is returned, so it can act
        // ahead of any access through that path.
        enter?.(directory)
        return path.join(directory, `${name}-settings.json`)
      },
      defaults,
      normalize: parse,
      log: createLogger('settings'),
      label: name,
      ...(whose === 'owner' && ownerScopeKey && { scopeKey: ownerScopeKey }),
    })
  }
  const files = Object.fromEntries(
    Object.entries(GROUPS).map(([name, group]) => [name, open<object>(group)]),
  ) as unknown as SettingsFiles
  // The order matters: the two entries after the spread replace the plain files of the same name.
  // readTidied is given the plain file, whose own readState is unchanged, so the replacement does
  // not call itself.
  return {
    ...files,
    piCompaction: open(piCompaction, createPiCompactionMigration(files.claudeCodeCompaction)),
    subagentModels: { ...files.subagentModels, readState: () => readTidied(files.subagentModels) },
    readLspModeSettings: createLspModeReader(path.join(userDataDir, 'lsp-mode-settings.json')),
  }
}

/** Lets pages read and change the settings. The answer takes the handlers away again. */
export function serveSettings(router: Pick<Router, 'handle'>, settings: SettingsFiles): () => void {
  const stops = createStops(createLogger('settings'))
  for (const [name, group] of Object.entries(GROUPS)) {
    // A group without pages adds only a function that does nothing.
    stops.add(serveSettingsGroup<object>(router, group, settings[name as keyof SettingsFiles]))
  }
  return stops.dispose
}
