import { errorText } from '../foundation/errorCode'
import type { Logger } from '../foundation/types'
import type { DbClient, DbQueryBuilder } from './types'

export const MEDIA_REF_COMPENSATION_BUSY_RETRY_MS = 60_000

/** Settles what was left undone between the media store and the database. `busy` counts what somebody else works on. */
export type MediaRefReconcile = (
  ownerId: string,
  queryBuilder: DbQueryBuilder,
  isOwnerCurrent: () => boolean,
) => Promise<{ readonly busy: number }>

/** Runs the reconcile for an owner whose client has just been installed, and once more if something was busy. */
export async function startMediaRefCompensationReconcile(
  ownerId: string,
  client: DbClient,
  isOwnerCurrent: () => boolean,
  { reconcile, logger }: { readonly reconcile: MediaRefReconcile; readonly logger: Logger },
): Promise<void> {
  const run = async (failureText: string): Promise<number> => {
    if (!isOwnerCurrent()) return 0
    try {
      return (await reconcile(ownerId, client.queryBuilder, isOwnerCurrent)).busy
    } catch (error) {
      logger.warn(failureText, { userId: ownerId, error: errorText(error) })
      return 0
    }
  }
  const busy = await run('media reference compensation reconcile failed')
  if (busy <= 0 || !isOwnerCurrent()) return
  setTimeout(
    () => void run('delayed media reference compensation reconcile failed'),
    MEDIA_REF_COMPENSATION_BUSY_RETRY_MS,
  ).unref()
}
