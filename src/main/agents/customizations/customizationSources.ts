/*
 * Works out in which folders each agent looks for skills, commands and subagents, without reading
 * what is in them. Each builder joins the user's own folders with those of the projects, walking
 * from the real working folder up to the project root. Project entries carry that root as
 * containWithin, the bound for links; the user's entries have none. The root comes from
 * projectRoot, on which reading and writing of project files rely too.
 */
import path from 'node:path'
import { findRepository, realPath } from '@marnu/host-files/places'
import { foldersUpToRoot } from '../shared/folderRoots'
import type { CustomizationSource, ScanHomes } from './types'

const CLAUDE_FOLDERS = [
  ['skill', 'skills'],
  ['command', 'commands'],
  ['agent', 'agents'],
] as const

/** Read by several agents. */
const AGENTS_SKILLS = '.agents/skills'

/**
 * Each folder on the way up gives three entries, one for each kind, whether or not the folder
 * exists. The walk starts from the real path, while workingDir keeps the path as it was asked for.
 */
export function buildClaudeSources(workingDirs: readonly string[], configDir: string): CustomizationSource[] {
  const global = CLAUDE_FOLDERS.map(
    ([kind, name]): CustomizationSource => ({
      agentKind: 'claude-code',
      kind,
      scope: 'global',
      dir: path.join(configDir, name),
    }),
  )
  const ofProjects = wholePaths(workingDirs).flatMap((workingDir) => {
    const containWithin = projectRoot(workingDir)
    return foldersUpToRoot(realPath(workingDir), containWithin).flatMap((at) =>
      CLAUDE_FOLDERS.map(
        ([kind, name]): CustomizationSource => ({
          agentKind: 'claude-code',
          kind,
          scope: 'project',
          dir: path.join(at, '.claude', name),
          workingDir,
          containWithin,
        }),
      ),
    )
  })
  return [...global, ...ofProjects]
}

/**
 * Skills come from two places at each level, the shared one and Codex's own, but agents from one.
 */
export function buildCodexSources(workingDirs: readonly string[], homes: ScanHomes): CustomizationSource[] {
  const common = { agentKind: 'codex', scope: 'user' } as const
  const ofUser: readonly CustomizationSource[] = [
    { ...common, kind: 'skill', dir: path.join(homes.user, '.agents/skills') },
    { ...common, kind: 'skill', dir: path.join(homes.codex, 'skills') },
    { ...common, kind: 'agent', dir: path.join(homes.codex, 'agents') },
  ]
  const ofProjects = wholePaths(workingDirs).flatMap((workingDir) => {
    const containWithin = projectRoot(workingDir)
    return foldersUpToRoot(realPath(workingDir), containWithin).flatMap((at): CustomizationSource[] => {
      const place = { agentKind: 'codex', scope: 'repo', workingDir, containWithin } as const
      return [
        { ...place, kind: 'skill', dir: path.join(at, AGENTS_SKILLS) },
        { ...place, kind: 'skill', dir: path.join(at, '.codex/skills') },
        { ...place, kind: 'agent', dir: path.join(at, '.codex/agents') },
      ]
    })
  })
  return [...ofUser, ...ofProjects]
}

export function buildPiSources(workingDirs: readonly string[], homes: ScanHomes): CustomizationSource[] {
  const common = { agentKind: 'pi', kind: 'skill' } as const
  const ofProjects = wholePaths(workingDirs).flatMap((workingDir): CustomizationSource[] => {
    const folder = realPath(workingDir)
    const containWithin = projectRoot(workingDir)
    const ancestors = foldersUpToRoot(folder, containWithin).map((at) => path.join(at, AGENTS_SKILLS))
    // Pi's own folder counts just in the working folder itself, while the shared one is taken from
    // each level up to the root.
    const places = [path.join(folder, '.pi/skills'), ...ancestors]
    return places.map((dir) => ({
      ...common,
      scope: 'repo',
      dir,
      workingDir,
      runtimeStatus: 'discovered',
      containWithin,
    }))
  })
  const ofUser = [path.join(homes.pi, 'skills'), path.join(homes.user, '.agents/skills')]
  return [...ofUser.map((dir): CustomizationSource => ({ ...common, scope: 'user', dir })), ...ofProjects]
}

/**
 * Relative paths are dropped, and '/a/b/' and '/a/b' become one. Links aren't resolved here, so
 * two paths to the same folder remain two.
 */
const wholePaths = (folders: readonly string[]) => [
  ...new Set(folders.filter((folder) => path.isAbsolute(folder)).map((folder) => path.resolve(folder))),
]

/** The nearest repository around a folder, or the folder itself. A linked worktree is one of its own. */
export function projectRoot(workingDir: string): string {
  // Resolved first because callers compare the root with real paths; a root that ran through a
  // link would make its own files seem outside.
  const folder = realPath(workingDir)
  return findRepository(folder) ?? folder
}
