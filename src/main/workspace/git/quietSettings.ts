import os from 'node:os'
import type { Settings } from './programSettings'

/** There are no hooks below a file that is no folder. */
const NO_HOOKS: Settings = [['core.hooksPath', os.devNull]]

/** The user's hooks, and programs that watch the files, don't run. */
export const QUIET_SETTINGS: Settings = [...NO_HOOKS, ['core.fsmonitor', 'false']]

const asArguments = (settings: Settings) => settings.flatMap(([name, value]) => ['-c', `${name}=${value}`])

export const QUIET: readonly string[] = asArguments(QUIET_SETTINGS)

/** The hooks of a repository are for what its user does. Their exit code would also count as that of a checkout. */
export const WITHOUT_HOOKS: readonly string[] = asArguments(NO_HOOKS)
