/*
 * Stores which groups of tools the user has switched off, by project and for all projects, and
 * answers which are off in a folder. The window changes the settings through the served requests,
 * while other code asks switchedOffIn; both go through one settings file. Folders are turned into
 * a project identity before each lookup or change, so a worktree shares the entry of its project.
 * Only what is off is stored, so a project without an entry has all groups on, apart from those
 * off everywhere.
 */
import path from 'node:path'
import { TOOL_GROUPS, type ToolGroup, toolServerChannels } from '@marnu/maker-shared/channels'
import { projectFolderOf } from '@marnu/maker-shared/managedWorktrees'
import { projectIdentityOf } from '@marnu/maker-shared/projectKeys'
import { recordOf } from '@marnu/maker-shared/records'
import { requireBoolean, requireEnum, requireString } from '../foundation/arguments'
import { createOverrideSettingsFile } from '../foundation/overrideSettings'
import type { Router } from '../foundation/router'
import type { Logger } from '../foundation/types'

export interface ToolGroupsOptions {
  readonly router: Pick<Router, 'serve'>
  readonly settingsDir: () => string
  /** Agents learn of their tools when their process starts. */
  readonly onChanged: () => void
  readonly log: Logger
}

export interface ToolGroups {
  switchedOffIn(folder: string): readonly ToolGroup[]
  dispose(): void
}

interface ToolGroupSettings {
  /** By project: what the user has switched off there. */
  readonly switchedOff: Readonly<Record<string, readonly ToolGroup[]>>
  /** In no project. */
  readonly offEverywhere: readonly ToolGroup[]
}

/** Which of the app's own tools the agents get in a project. */
export function createToolGroups({ router, settingsDir, onChanged, log }: ToolGroupsOptions): ToolGroups {
  const file = createOverrideSettingsFile<ToolGroupSettings>({
    filePath: () => path.join(settingsDir(), 'tool-groups.json'),
    defaults: { switchedOff: {}, offEverywhere: [] },
    // What the file holds is read as unknown data: unusable parts become empty instead of failing.
    normalize: (value) => {
      const { switchedOff, offEverywhere } = recordOf(value)
      return { switchedOff: readSwitchedOff(switchedOff), offEverywhere: readGroups(offEverywhere) }
    },
    log,
    label: 'tool groups',
  })
  const switchedOffIn = (folder: string): readonly ToolGroup[] => {
    file.invalidateIfChanged()
    const { switchedOff, offEverywhere } = file.read()
    // The Set keeps a group from appearing twice when it is off both everywhere and in this
    // project. A switch in the project therefore can't bring back what is off everywhere.
    return [...new Set([...offEverywhere, ...(switchedOff[projectOf(folder)] ?? [])])]
  }
  const { toolGroups } = toolServerChannels
  const stopServing = router.serve(
    { toolGroups },
    {
      toolGroups: {
        list(_, folder) {
          const off = switchedOffIn(requireString(folder, 'folder'))
          return TOOL_GROUPS.filter((group) => !off.includes(group))
        },
        async setEnabled(_, folder, asked, isEnabled) {
          // All arguments come from the window untyped and are checked before the file is touched,
          // so a bad call changes nothing and announces nothing.
          const project = projectOf(requireString(folder, 'folder'))
          const group = requireEnum(asked, TOOL_GROUPS, 'group')
          const isOn = requireBoolean(isEnabled, 'isEnabled')
          await file.updateAtomic(({ value }) => {
            const { [project]: off = [], ...others } = value.switchedOff
            // The group is taken out first and added again only when it goes off, so repeating a
            // switch makes no duplicate. From ['teams'], documents off gives ['teams',
            // 'documents']; teams on then gives ['documents'].
            const left = [...off.filter((one) => one !== group), ...(isOn ? [] : [group])]
            // When the last group is on again, the entry of the project goes too, so no empty
            // lists gather in the file.
            return { switchedOff: left.length ? { ...others, [project]: left } : others }
          })
          // Comes after the awaited update, so that a listener who reads the settings finds the
          // new state. If the update fails, nobody is told.
          onChanged()
        },
        listOffEverywhere() {
          file.invalidateIfChanged()
          return file.read().offEverywhere
        },
        async setEnabledEverywhere(_, asked, isEnabled) {
          const group = requireEnum(asked, TOOL_GROUPS, 'group')
          const isOn = requireBoolean(isEnabled, 'isEnabled')
          await file.updateAtomic(({ value }) => {
            const others = value.offEverywhere.filter((one) => one !== group)
            return { offEverywhere: isOn ? others : [...others, group] }
          })
          onChanged()
        },
      },
    },
  )
  return { switchedOffIn, dispose: stopServing }
}

/** A worktree of the app belongs to the project that it was made from. */
const projectOf = (folder: string): string => projectIdentityOf(projectFolderOf(folder))

const readSwitchedOff = (value: unknown): ToolGroupSettings['switchedOff'] =>
  Object.fromEntries(Object.entries(recordOf(value)).map(([project, groups]) => [project, readGroups(groups)]))

/**
 * Filters the known groups rather than the stored value. This drops unknown names and duplicates,
 * gives the order of TOOL_GROUPS, and turns anything but an array into an empty list.
 */
const readGroups = (value: unknown): readonly ToolGroup[] =>
  TOOL_GROUPS.filter((group) => Array.isArray(value) && value.includes(group))
