/*
 * Picks the platform's factory for system entries and passes it the start command worked out from
 * the same deps; the table needs a key for each platform that facts can report.
 */
import type { ShellSystemEntries } from '../../types'
import type { Programs } from '../programs'
import type { DesktopDeps } from '../types'
import { createLinuxEntries } from './linux'
import { createMacEntries } from './mac'
import { startCommandOf } from './startCommand'
import { createWindowsEntries } from './windows'

const byPlatform = { linux: createLinuxEntries, darwin: createMacEntries, win32: createWindowsEntries }

export const createSystemEntries = (deps: DesktopDeps, programs: Programs): ShellSystemEntries =>
  byPlatform[deps.facts.platform](deps, programs, startCommandOf(deps))
