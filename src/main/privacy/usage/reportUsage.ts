/*
 * Checks what a page wants to report and posts it to the usage address. readUsageReport builds a
 * fresh report from checked fields, and reportUsage adds the facts of the app, passes the data
 * through generateEncryptyData and sends the result. Input of the wrong form throws, while a
 * report that doesn't arrive only gives false.
 */
import type { UsageReport } from '@marnu/maker-shared/channels'
import { throwIpcError } from '@marnu/maker-shared/ipcErrors'
import { requireEnum, requireObject, requireString } from '../../foundation/arguments'
import { errorText } from '../../foundation/errorCode'
import { timeLimit } from '../../foundation/timeLimit'
import type { Logger } from '../../foundation/types'
import type { UsageTarget } from '../reportTargets'
import { generateEncryptyData } from './generateEncryptyData'

const ANSWER_TIMEOUT_MS = 15_000
const ID = /^[0-9a-f-]{36}$/
const DATE = /^\d{4}-\d\d-\d\d$/

/** What a page wants to report. Whatever else it holds goes nowhere. */
export function readUsageReport(value: unknown): UsageReport {
  const { kind, tag, distinctId, deviceId, date } = requireObject(value, 'report')
  const common = {
    tag: requireEnum(tag, ['app_start', 'app_engaged'], 'tag'),
    distinctId: requireShape(distinctId, ID, 'distinctId'),
    deviceId: requireShape(deviceId, ID, 'deviceId'),
  }
  // A date is demanded for active-user only. One that comes with a page-view is dropped unread.
  if (requireEnum(kind, ['page-view', 'active-user'], 'kind') === 'page-view') return { kind: 'page-view', ...common }
  return { kind: 'active-user', ...common, date: requireShape(date, DATE, 'date') }
}

function requireShape(value: unknown, shape: RegExp, name: string): string {
  const text = requireString(value, name)
  return shape.test(text) ? text : throwIpcError('INVALID_PARAMS', `${name} has another form`)
}

export interface UsageSender {
  readonly fetch: typeof globalThis.fetch
  readonly target: UsageTarget
  readonly appVersion: string
  readonly platform: string
  readonly userId: string | null
  readonly log: Logger
}

export async function reportUsage(report: UsageReport, sender: UsageSender): Promise<boolean> {
  const { fetch, target, appVersion, platform, userId, log } = sender
  const { address, appId, publicKey, keyVersion } = target
  const isOfUser = report.kind === 'active-user'
  // Without a user there is nobody to count as active, so nothing is sent. A page-view goes out
  // either way, and never with the user's id.
  if (isOfUser && userId === null) return false
  const data = {
    appId,
    distinctId: report.distinctId,
    deviceId: report.deviceId,
    event: report.kind,
    properties: { '#tag': report.tag, ...(isOfUser && { userId, date: report.date }) },
    time: Date.now(),
    appVersion,
    platform,
  }
  const key = { ...(publicKey && { publicKey }), ...(keyVersion && { version: keyVersion }) }
  try {
    // A redirect is an error here, so the report reaches no address but the configured one. It
    // ends in the catch below, as does running out of time.
    const response = await fetch(address, {
      method: 'POST',
      headers: { 'Content-Type': 'application/json' },
      body: JSON.stringify(generateEncryptyData(data, key, log)),
      redirect: 'error',
      signal: timeLimit(ANSWER_TIMEOUT_MS),
    })
    // Only the status counts, so the body is given up unread and doesn't hold the connection.
    await response.body?.cancel()
    return response.ok
  } catch (error) {
    log.debug('a usage report did not arrive', { error: errorText(error) })
    return false
  }
}
