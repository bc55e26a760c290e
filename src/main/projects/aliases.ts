/*
 * Keeps the names that a user gives to projects, in a table of the owner. Several spellings of a
 * key can mean the same project, so setProjectAlias compares them by projectKeyComparisonKey,
 * writes under the key it was given and deletes the other rows. Each change ends with a push of
 * the whole list, newest first.
 */
import { type ProjectAlias, sidebarOrderChannels } from '@marnu/maker-shared/channels'
import { projectKeyComparisonKey } from '@marnu/maker-shared/projectKeys'
import type { OwnerWork } from '../foundation/ownerWork'
import { MAX_ALIAS_CHARS } from './limits'

interface AliasRow {
  readonly projectKey: string
  readonly alias: string
  readonly updatedAt: number
}

export async function listProjectAliases({ db }: Pick<OwnerWork, 'db'>): Promise<readonly ProjectAlias[]> {
  const rows = await db.query<AliasRow>(
    `SELECT project_key AS projectKey, alias, updated_at AS updatedAt FROM project_aliases ORDER BY updated_at DESC`,
  )
  return rows.map((row) => ({ ...row, updatedAt: new Date(row.updatedAt).toISOString() }))
}

/** Names a project, or gives it its own name back. Null without a name. */
export async function setProjectAlias(
  owner: OwnerWork,
  projectKey: string,
  name: string,
  now = Date.now(),
): Promise<ProjectAlias | null> {
  // White space is joined before the cut, so "  My   app " becomes "My app". A name of blanks ends
  // up empty and so removes the alias.
  const alias = name.replace(/\s+/g, ' ').trim().slice(0, MAX_ALIAS_CHARS)
  const identity = projectKeyComparisonKey(projectKey)
  const known = await listProjectAliases(owner)
  const former = known.filter((one) => projectKeyComparisonKey(one.projectKey) === identity)
  // The new name is there before others go, so that a crash between the two loses none.
  if (alias) {
    await owner.db.exec('INSERT OR REPLACE INTO project_aliases (project_key, alias, updated_at) VALUES (?, ?, ?)', [
      projectKey,
      alias,
      now,
    ])
  }
  // With a name, the row just written is spared. Without one, every spelling goes.
  const obsolete = former.map((one) => one.projectKey).filter((key) => !alias || key !== projectKey)
  if (obsolete.length) {
    await owner.db.exec('DELETE FROM project_aliases WHERE project_key IN (SELECT value FROM json_each(?))', [
      JSON.stringify(obsolete),
    ])
  }
  owner.push(sidebarOrderChannels.localDb.projectAliases.onChanged, await listProjectAliases(owner))
  return alias ? { projectKey, alias, updatedAt: new Date(now).toISOString() } : null
}
