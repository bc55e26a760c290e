/*
 * Serves the calls with which a page looks for convertible files and has them converted. `detect`
 * makes a plan and remembers it for its folder and agent; `convert` accepts only items that equal
 * a remembered one, so `detect` has to come first. Before writing, the plan is made again and must
 * still be the same. The write itself runs inside `carryTrust`, and each item's progress is pushed
 * to the page as it goes.
 */
import { isDeepStrictEqual } from 'node:util'
import { BoundedMap } from '@marnu/maker-shared/boundedMap'
import {
  type ConversionItem,
  type ConversionResult,
  type ConversionStep,
  type ConversionTarget,
  customizationChannels,
} from '@marnu/maker-shared/channels'
import { throwIpcError } from '@marnu/maker-shared/ipcErrors'
import { isRecord, textOf } from '@marnu/maker-shared/records'
import { errorCode, errorText } from '../../../foundation/errorCode'
import type { Router } from '../../../foundation/router'
import type { HostText, Logger } from '../../../foundation/types'
import type { PlannedItem } from './types'
import { ChangedMeanwhileError, writeTogether } from './write'

const { crossAgent } = customizationChannels
/**
 * Counts places, each a folder with an agent. Items of a place that is no longer remembered are
 * answered with `changed` until `detect` runs for it again.
 */
const MAX_REMEMBERED = 20
const MAX_DETAIL = 500

export interface ConversionOptions {
  readonly router: Pick<Router, 'serve' | 'push'>
  readonly text: HostText
  /**
   * Called twice for each accepted item, once by `detect` and once just before writing. The two
   * results are compared deeply, so equal files must give equal plans.
   */
  readonly plan: (workingDir: string, agentKind: ConversionTarget) => Promise<readonly PlannedItem[]>
  /** Sees to it that nobody is asked again about what is written. */
  readonly carryTrust: (workingDir: string, write: () => Promise<void>) => Promise<void>
  readonly log: Pick<Logger, 'info' | 'warn'>
}

type Place = Pick<ConversionStep, 'workingDir' | 'agentKind'>
type Outcome = Pick<ConversionStep, 'status' | 'detail'>

/** Carries the files of a project over from one agent to another. Only what a page was shown is written. */
export function registerCrossAgentConvertIpc({ router, text, plan, carryTrust, log }: ConversionOptions): () => void {
  const shown = new BoundedMap<string, readonly PlannedItem[]>(MAX_REMEMBERED)

  // The page gets the `shown` text and never the content that would be written. An obstacle is
  // given only when there are no files, since a detail can also describe a success.
  const toItem = ({ conversion, ...item }: PlannedItem): ConversionItem => {
    const { files, notes, outcome } = conversion
    const reason = outcome.detail && text(outcome.detail.key, outcome.detail.values)
    return {
      ...item,
      files: files.map((file) => ({ path: file.path, isNew: file.before === null, text: file.shown })),
      notes,
      ...(!files.length && reason && { obstacle: reason }),
    }
  }

  async function detect(place: Place): Promise<readonly ConversionItem[]> {
    const planned = await plan(place.workingDir, place.agentKind)
    // Replaces the earlier plan for this place, so items from an older view match only if they
    // look the same.
    shown.set(keyOf(place), planned)
    return planned.map(toItem)
  }

  async function convert(place: Place, given: unknown): Promise<Outcome> {
    const { workingDir, agentKind } = place
    // The whole item is compared, not just its id, so one that was altered on its way is refused.
    const known = shown.get(keyOf(place))?.find((item) => isSameItem(toItem(item), given))
    const changed: Outcome = { status: 'failed', detail: text('customizations.conversion.details.changed') }
    if (!known) return changed
    const now = (await plan(workingDir, agentKind)).find(({ id }) => id === known.id)
    // An item that is gone from the new plan falls back on the known one. If that had files, the
    // comparison below fails and the answer is `changed`; if it had none, its own reason is given.
    const { files, outcome } = (now ?? known).conversion
    const detail = outcome.detail && text(outcome.detail.key, outcome.detail.values)
    if (!files.length) return { status: outcome.status, ...(detail && { detail }) }
    // This covers the contents and `before` of each file too, so an edit to the source or the
    // target since `detect` stops the write.
    if (!isDeepStrictEqual(now, known)) return changed
    try {
      await carryTrust(workingDir, () => writeTogether(files, workingDir))
    } catch (error) {
      // A target that has come into being in the meantime counts as skipped, not as failed.
      if (errorCode(error) === 'EEXIST') {
        return { status: 'skipped', detail: text('customizations.conversion.details.targetExists') }
      }
      if (error instanceof ChangedMeanwhileError) return changed
      log.warn('a conversion was not written', { item: known.id, error: errorText(error) })
      const message = errorText(error).slice(0, MAX_DETAIL)
      return { status: 'failed', detail: text('customizations.conversion.details.writeFailed', { message }) }
    }
    return { status: outcome.status, ...(detail && { detail }) }
  }

  /** One after the other: each may change what the next one reads. */
  async function convertAll(place: Place, items: readonly unknown[]): Promise<ConversionResult> {
    const counts = { success: 0, skipped: 0, failed: 0 }
    for (const item of items) {
      const step = { ...place, itemId: idOf(item) }
      router.push(crossAgent.onStep, { ...step, status: 'running' })
      // A plan that throws fails only this item; without the catch, the remaining ones would never
      // run.
      const outcome = await convert(place, item).catch(
        (error): Outcome => ({ status: 'failed', detail: errorText(error).slice(0, MAX_DETAIL) }),
      )
      router.push(crossAgent.onStep, { ...step, ...outcome })
      // The status type also allows `running`, for which there is no counter.
      if (outcome.status !== 'running') counts[outcome.status]++
    }
    const { success: successCount, skipped: skippedCount, failed: failedCount } = counts
    return { total: items.length, successCount, skippedCount, failedCount }
  }

  log.info('registering maker:cross-agent:* IPC handlers')
  const stop = router.serve(crossAgent, {
    async detect(_caller, workingDir, agentKind) {
      const place = placeOf(workingDir, agentKind)
      return { items: place ? await detect(place) : [] }
    },
    convert(_caller, workingDir, agentKind, items) {
      const place = placeOf(workingDir, agentKind)
      // `detect` answers an unusable place with an empty list, but here the caller expects a
      // result with counts, so the call is refused.
      if (!place || !Array.isArray(items)) return throwIpcError('INVALID_ITEMS', 'a folder and its items are needed')
      return convertAll(place, items)
    },
  })
  log.info('maker:cross-agent:* IPC handlers registered')
  return stop
}

/**
 * As JSON, the two parts can't run into each other, whatever characters the folder's name has.
 */
const keyOf = ({ workingDir, agentKind }: Place) => JSON.stringify([workingDir, agentKind])

function placeOf(workingDir: unknown, agentKind: unknown): Place | undefined {
  const isKnown = agentKind === 'claude-code' || agentKind === 'codex'
  // The arguments come from the page unchecked; an empty folder is refused like an unknown agent.
  return typeof workingDir === 'string' && workingDir && isKnown ? { workingDir, agentKind } : undefined
}

/** The page sends back what it was shown, as it came over the wire. */
const isSameItem = (item: ConversionItem, given: unknown) => isDeepStrictEqual(JSON.parse(JSON.stringify(item)), given)

/**
 * An item without an id still gets its steps, under an empty one.
 */
const idOf = (item: unknown) => (isRecord(item) && textOf(item.id)) || ''
