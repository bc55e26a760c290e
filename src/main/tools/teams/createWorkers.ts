/*
 * Makes a batch of workers for a lead and sums up how it went. A request that fails doesn't stop
 * those after it, unless the hard limit was the reason: then the loop ends and the rest counts as
 * skipped. The counts go into a report in Chinese, next to the result of each request.
 */
import { isIpcError } from '@marnu/maker-shared/ipcErrors'
import type { WorkerRequest } from '@marnu/maker-shared/teams'
import { errorText } from '../../foundation/errorCode'
import type { Teams } from '../../teams'

/**
 * Successes, failures and skipped ones add up to `requestCount`. `limit` is there only when the
 * hard limit has ended the batch.
 */
interface Batch {
  readonly requestCount: number
  readonly successCount: number
  readonly failureCount: number
  readonly skippedCount: number
  readonly limit?: { readonly workerHardLimit: number; readonly occupiedSlots: number }
}

/** Makes one worker after the other. What the limit of the team has no place for is not tried. */
export async function createWorkers(all: Teams, leadSessionId: string, requests: readonly WorkerRequest[]) {
  const results: Readonly<Record<string, unknown>>[] = []
  let failureCount = 0
  let limit: Batch['limit']
  for (const request of requests) {
    try {
      const { id, sessionId, label, worktreeBranch: branch } = await all.createWorker(leadSessionId, request)
      results.push({ ok: true, worker_id: id, session_id: sessionId, label, ...(branch && { branch }) })
    } catch (error) {
      const errorCode = isIpcError(error) ? error.code : 'INTERNAL'
      results.push({ ok: false, errorCode, message: errorText(error) })
      failureCount++
      if (errorCode !== 'WORKER_LIMIT_HARD_EXCEEDED') continue
      const { workerHardLimit } = all.limits()
      // Listed after the failure, so the workers that this batch has just made are counted.
      limit = { workerHardLimit, occupiedSlots: (await all.list(leadSessionId)).length }
      break
    }
  }
  const requestCount = requests.length
  // Each request that was tried has left one result. If the third of 5 meets the limit, 3 results
  // with 1 failure give 2 successes and 2 skipped.
  const [successCount, skippedCount] = [results.length - failureCount, requestCount - results.length]
  const batch = { requestCount, successCount, failureCount, skippedCount, ...(limit && { limit }) }
  return { results, user_report: buildUserReport(batch) }
}

/** What the lead's agent reads in these words, and passes on to the user in his language. */
export function buildUserReport({ requestCount, successCount, failureCount, skippedCount, limit }: Batch): string {
  const base = `本批请求创建 ${requestCount} 个 Worker，实际创建成功 ${successCount} 个，创建失败 ${failureCount} 个，未尝试 ${skippedCount} 个，共 ${failureCount + skippedCount} 个未创建`
  return limit
    ? `${base}；当前 hard limit 为 ${limit.workerHardLimit}，已占用 ${limit.occupiedSlots} 个槽位。可在协同设置中提高 hard limit、复用已有 Worker，或归档不再需要的 Worker 后分批执行剩余任务。`
    : `${base}。请按逐项结果核对每个 Worker 的真实终态。`
}
