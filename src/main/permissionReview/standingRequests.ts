/*
 * Joins the app's own standing permissions with the rules in the Claude settings of the folders
 * that sessions have used, and serves both as one list. Taking one back looks its id up in that
 * list, tries the app's store first and turns to the settings file when the store doesn't have it.
 * Both handlers answer with a list read at that moment.
 */
import { permissionReviewChannels, type StandingPermission } from '@marnu/maker-shared/channels'
import { throwIpcError } from '@marnu/maker-shared/ipcErrors'
import type { CaptureOwner } from '../foundation/ownerWork'
import type { Router } from '../foundation/router'
import { readClaudeRules, removeClaudeRule } from './claudeRules'
import type { StandingPermissions } from './standing'

/**
 * Bounds how many folders are searched for rules at each listing; those with the latest activity
 * win.
 */
const MAX_FOLDERS = 200

/** Lets the user see in one place what they have allowed for good, wherever that is kept, and take it back. */
export function serveStandingPermissions(
  router: Pick<Router, 'serve'>,
  captureOwner: CaptureOwner,
  standing: StandingPermissions,
  onClaudeRuleRemoved: () => void,
): () => void {
  // Grouping gives each folder once, however many sessions used it. Sessions on a remote host
  // don't count.
  async function list(): Promise<readonly StandingPermission[]> {
    const rows = await captureOwner().db.query<{ folder: string }>(
      `SELECT working_dir AS folder FROM sessions
       WHERE agent_kind = 'cc' AND working_dir <> '' AND remote_host_id IS NULL AND status <> 'deleted'
       GROUP BY working_dir ORDER BY max(updated_at) DESC LIMIT ${MAX_FOLDERS}`,
    )
    return [...standing.list(), ...(await readClaudeRules(rows.map(({ folder }) => folder)))]
  }
  return router.serve(permissionReviewChannels, {
    standingPermissions: {
      list,
      async takeBack(_caller, id) {
        // Only what is listed now can be taken back, so an id from an outdated page ends in
        // NOT_FOUND. The whole entry is needed below, since removing a rule takes more than the
        // id.
        const known = (await list()).find((one) => one.id === id)
        if (!known) throwIpcError('NOT_FOUND', 'this is not allowed any more')
        if (!standing.takeBack(known.id)) {
          await removeClaudeRule(known)
          onClaudeRuleRemoved()
        }
        return list()
      },
    },
  })
}
