/*
 * Finds projects that the recent folders reach by more than one path. The latest paths are
 * resolved side by side and grouped by the place they lead to, and groups of one are dropped. A
 * list holds the links in sorted order and then the real folder, if that was among the recent ones
 * too.
 */
import { realpath } from 'node:fs/promises'
import { setTimeout as wait } from 'node:timers/promises'
import { isNetworkPath } from '@marnu/host-files/places'
import { normalizeProjectKey, projectIdentityOf } from '@marnu/maker-shared/projectKeys'
import type { OwnerWork } from '../foundation/ownerWork'
import { FOLLOW_LIMIT_MS, MAX_FOLLOWED } from './limits'

/**
 * Projects that are known by several folders. Sessions keep the folder as it was chosen, but git, which tells where a
 * worktree lies, follows links.
 */
export async function listLinkedProjects({ db }: Pick<OwnerWork, 'db'>): Promise<readonly (readonly string[])[]> {
  const rows = await db.query<{ path: string }>(
    'SELECT path FROM recent_workdirs ORDER BY last_used_at DESC, path LIMIT ?',
    [MAX_FOLLOWED],
  )
  const places = await Promise.all(
    rows.map(async ({ path }) => ({ path, place: projectIdentityOf(await follow(path)) })),
  )
  const projects = new Map<string, Map<string, string>>()
  for (const { path, place } of places) {
    const key = normalizeProjectKey(path)
    if (!key) continue
    const keys = projects.get(place) ?? new Map<string, string>()
    // Keyed by identity, so two spellings of one path count once and make no group by themselves.
    projects.set(place, keys.set(projectIdentityOf(path), key))
  }
  return [...projects].flatMap(([place, keys]) => {
    if (keys.size < 2) return []
    const links = [...keys].flatMap(([identity, key]) => (identity === place ? [] : [key])).toSorted()
    const own = keys.get(place)
    return [own ? [...links, own] : links]
  })
}

function follow(folder: string): Promise<string> {
  if (isNetworkPath(folder)) return Promise.resolve(folder)
  // A folder that can't be resolved, or not in time, stands for itself. The timer doesn't keep the
  // process alive.
  return Promise.race([realpath(folder).catch(() => folder), wait(FOLLOW_LIMIT_MS, folder, { ref: false })])
}
