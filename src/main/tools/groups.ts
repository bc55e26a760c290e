import path from 'node:path'
import { TOOL_GROUPS, type ToolGroup, toolServerChannels } from '@marnu/maker-shared/channels'
import { projectFolderOf } from '@marnu/maker-shared/managedWorktrees'
import { projectIdentityOf } from '@marnu/maker-shared/projectKeys'
import { isRecord } from '@marnu/maker-shared/records'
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

/** By project: what the user has switched off there. */
type SwitchedOff = Readonly<Record<string, readonly ToolGroup[]>>

/** Which of the app's own tools the agents get in a project. */
export function createToolGroups({ router, settingsDir, onChanged, log }: ToolGroupsOptions): ToolGroups {
  const file = createOverrideSettingsFile<{ readonly switchedOff: SwitchedOff }>({
    filePath: () => path.join(settingsDir(), 'tool-groups.json'),
    defaults: { switchedOff: {} },
    normalize: (value) => ({ switchedOff: readSwitchedOff(isRecord(value) ? value.switchedOff : undefined) }),
    log,
    label: 'tool groups',
  })
  const switchedOffIn = (folder: string): readonly ToolGroup[] => {
    file.invalidateIfChanged()
    return file.read().switchedOff[projectOf(folder)] ?? []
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
          const project = projectOf(requireString(folder, 'folder'))
          const group = requireEnum(asked, TOOL_GROUPS, 'group')
          const isOn = requireBoolean(isEnabled, 'isEnabled')
          await file.updateAtomic(({ value }) => {
            const { [project]: off = [], ...others } = value.switchedOff
            const left = [...off.filter((one) => one !== group), ...(isOn ? [] : [group])]
            return { switchedOff: left.length ? { ...others, [project]: left } : others }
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

function readSwitchedOff(value: unknown): SwitchedOff {
  const lists = Object.entries(isRecord(value) ? value : {})
  return Object.fromEntries(
    lists.map(([project, groups]) => [
      project,
      TOOL_GROUPS.filter((group) => Array.isArray(groups) && groups.includes(group)),
    ]),
  )
}
