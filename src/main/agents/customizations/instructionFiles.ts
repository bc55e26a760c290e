/*
 * Lists the instruction files that Claude Code, Codex and Pi read for a working folder. It first
 * builds a list of places, each with a folder and candidate names, then goes through them in order
 * and takes at most one file from each. Missing files pass silently, and other faults are
 * collected beside the items, so one bad file doesn't end the scan.
 */
import fs from 'node:fs'
import path from 'node:path'
import { isWithin, realPath } from '@marnu/host-files/places'
import type { CustomizationProblem } from '@marnu/maker-shared/channels'
import { PI_GLOBAL_CONTEXT_FILE_NAMES as PI_NAMES } from '../pi/globalContext'
import { foldersBelowHome, foldersUpToRoot } from '../shared/folderRoots'
import { listFolder, problemOf, realPathWithin } from './customizationFiles'
import { projectRoot } from './customizationSources'
import type { CustomizationItem, CustomizationItems, ScanHomes } from './types'

interface Place extends Pick<CustomizationItem, 'agentKind' | 'scope'> {
  readonly folder: string
  /** Of these names the agent reads the first that is there. */
  readonly names: readonly string[]
}

/**
 * The order decides: where both are regular files, the override is listed and AGENTS.md is not.
 */
const CODEX_NAMES = ['AGENTS.override.md', 'AGENTS.md']

/** The files whose text an agent is told at the start of each conversation in a folder, the user's own first. */
export function scanInstructions(workingDir: string, homes: ScanHomes): CustomizationItems {
  const folder = realPath(workingDir)
  const root = projectRoot(folder)
  const above = foldersBelowHome(folder, realPath(homes.user)).toReversed()
  const places: readonly Place[] = [
    { agentKind: 'claude-code', scope: 'global', folder: homes['claude-code'], names: ['CLAUDE.md'] },
    ...above.flatMap((at) => claudePlaces(at)),
    { agentKind: 'codex', scope: 'user', folder: homes.codex, names: CODEX_NAMES },
    ...foldersUpToRoot(folder, root)
      .toReversed()
      .map((at): Place => ({ agentKind: 'codex', scope: 'repo', folder: at, names: CODEX_NAMES })),
    { agentKind: 'pi', scope: 'user', folder: homes.pi, names: PI_NAMES },
    ...above.map((at): Place => ({ agentKind: 'pi', scope: 'repo', folder: at, names: PI_NAMES })),
  ]
  const items: CustomizationItem[] = []
  const errors: CustomizationProblem[] = []
  for (const { agentKind, scope, folder: at, names } of places) {
    const ofUser = scope === 'global' || scope === 'user'
    // Folders between the home and the repository lie outside the root, so each is its own bound.
    // With the repository /home/me/work/app, a link in /home/me/work may not lead out of
    // /home/me/work.
    const limit = ofUser ? undefined : isWithin(root, at) ? root : at
    for (const name of names) {
      const file = path.join(at, name)
      try {
        if (!fs.statSync(realPathWithin(file, limit)).isFile()) continue
        items.push({
          agentKind,
          kind: 'instructions',
          scope,
          name,
          absolutePath: file,
          mdPath: file,
          files: [],
          ...(ofUser ? {} : { workingDir }),
        })
        // Reached only for a regular file. A folder of that name, a missing file or a fault lets
        // the next name have its turn.
        break
      } catch (error) {
        const problem = problemOf(agentKind, file, error)
        if (problem) errors.push(problem)
      }
    }
  }
  return { items, errors }
}

/**
 * Claude Code reads these side by side, so each file is a place of its own with one name, not a
 * choice among several.
 */
function claudePlaces(at: string): Place[] {
  const place = (folder: string, name: string): Place => ({
    agentKind: 'claude-code',
    scope: 'project',
    folder,
    names: [name],
  })
  return [
    place(at, 'CLAUDE.md'),
    place(path.join(at, '.claude'), 'CLAUDE.md'),
    place(at, 'CLAUDE.local.md'),
    ...listRules(path.join(at, '.claude/rules')).map((name) => place(path.join(at, '.claude/rules'), name)),
  ]
}

function listRules(folder: string): string[] {
  try {
    // Just names are taken, from this folder and not from those below. Where each leads is checked
    // later, when scanInstructions resolves it.
    const names = listFolder(folder).map(({ name }) => name)
    return names.filter((name) => name.endsWith('.md'))
  } catch {
    return [] // Most projects have none.
  }
}
