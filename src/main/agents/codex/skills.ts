/*
 * Asks a leased Codex host for the skills of one working folder, drops those that are disabled,
 * switched off or not meant for users, and returns the rest sorted by name. The lease supplies
 * both the host and `skillsOff`, and it is given back whether the request succeeds or fails.
 */
import path from 'node:path'
import type { AgentSkill, AgentSkillQuery } from '../../engine/types'
import type { CodexHosts } from './appServer/hosts'

interface SkillRecord {
  readonly name: string
  readonly description: string
  readonly path: string
  readonly scope: string
  readonly enabled: boolean
}

const LIST_LIMIT_MS = 10_000
const SOURCES: Readonly<Record<string, AgentSkill['source']>> = { system: 'builtin', repo: 'project', user: 'user' }

/** The skills that Codex offers in a folder, as far as a user would call them. */
export async function listCodexSkills(
  hosts: CodexHosts,
  { workingDir, forceReload = false }: AgentSkillQuery,
): Promise<readonly AgentSkill[]> {
  const { host, skillsOff, release } = await hosts.lease('models', { skillsIn: workingDir })
  try {
    const params = { cwds: [workingDir], forceReload }
    const { data } = await host.request<{ data: readonly { cwd: string; skills: readonly SkillRecord[] }[] }>(
      'skills/list',
      params,
      { timeoutMs: LIST_LIMIT_MS },
    )
    // The entry for exactly this folder wins, else the first one; a reply without entries yields
    // an empty list.
    const { skills = [] } = data.find(({ cwd }) => cwd === workingDir) ?? data[0] ?? {}
    return skills
      .filter((skill) => isPaletteVisibleCodexSkill(skill) && !skillsOff.includes(path.dirname(skill.path)))
      .map(({ name, description, scope }) => ({ name, description, source: SOURCES[scope] ?? 'user' }))
      .sort((a, b) => a.name.localeCompare(b.name))
  } finally {
    release()
  }
}

/** Codex' own skills serve Codex, all but the one that makes others; those of plugins come with the plugin. */
export function isPaletteVisibleCodexSkill({ name, path, scope, enabled }: Omit<SkillRecord, 'description'>): boolean {
  if (!enabled || scope === 'admin') return false
  // Backslashes become slashes and a final slash goes, so that the patterns below have one form to
  // match.
  const place = path.replaceAll('\\', '/').replace(/\/$/, '')
  // Hides `/h/plugins/cache/a/b/c/skills/d`, for example: exactly three folders must stand between
  // `cache` and `skills`.
  if (scope !== 'system') return !/(?:^|\/)plugins\/cache\/[^/]+\/[^/]+\/[^/]+\/skills(?:\/|$)/i.test(place)
  return (
    name.toLowerCase() === 'skill-creator' && /(?:^|\/)skills\/\.system\/skill-creator(?:\/skill\.md)?$/i.test(place)
  )
}
