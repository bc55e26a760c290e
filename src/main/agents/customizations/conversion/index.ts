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
const MAX_REMEMBERED = 20
const MAX_DETAIL = 500

export interface ConversionOptions {
  readonly router: Pick<Router, 'serve' | 'push'>
  readonly text: HostText
  readonly plan: (workingDir: string, agentKind: ConversionTarget) => Promise<readonly PlannedItem[]>
  /** Sees to it that nobody is asked again about what is written. */
  readonly carryTrust: (workingDir: string, write: () => Promise<void>) => Promise<void>
  readonly log: Pick<Logger, 'info' | 'warn'>
}

interface Detection {
  readonly workingDir: string
  readonly agentKind: ConversionTarget
  readonly planned: readonly PlannedItem[]
}

type Outcome = Omit<ConversionStep, 'itemId'>

/** Carries the files of a project over from one agent to another. Only what a page was shown is written. */
export function registerCrossAgentConvertIpc({ router, text, plan, carryTrust, log }: ConversionOptions): () => void {
  const shown = new BoundedMap<string, Detection>(MAX_REMEMBERED)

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

  async function detect(workingDir: string, agentKind: ConversionTarget): Promise<readonly ConversionItem[]> {
    const detection: Detection = { workingDir, agentKind, planned: await plan(workingDir, agentKind) }
    shown.set(JSON.stringify([workingDir, agentKind]), detection)
    return detection.planned.map(toItem)
  }

  async function convert(given: unknown): Promise<Outcome> {
    const known = [...shown.values()].flatMap(({ planned, ...place }) =>
      planned.flatMap((item) => (isSameItem(toItem(item), given) ? [{ ...place, item }] : [])),
    )[0]
    const changed: Outcome = { status: 'failed', detail: text('customizations.conversion.details.changed') }
    if (!known) return changed
    const now = (await plan(known.workingDir, known.agentKind)).find(({ id }) => id === known.item.id)
    const { files, outcome } = (now ?? known.item).conversion
    const detail = outcome.detail && text(outcome.detail.key, outcome.detail.values)
    if (!files.length) return { status: outcome.status, ...(detail && { detail }) }
    if (!isDeepStrictEqual(now, known.item)) return changed
    try {
      await carryTrust(known.workingDir, () => writeTogether(files, known.workingDir))
    } catch (error) {
      if (errorCode(error) === 'EEXIST') {
        return { status: 'skipped', detail: text('customizations.conversion.details.targetExists') }
      }
      if (error instanceof ChangedMeanwhileError) return changed
      log.warn('a conversion was not written', { item: known.item.id, error: errorText(error) })
      const message = errorText(error).slice(0, MAX_DETAIL)
      return { status: 'failed', detail: text('customizations.conversion.details.writeFailed', { message }) }
    }
    return { status: outcome.status, ...(detail && { detail }) }
  }

  /** One after the other: each may change what the next one reads. */
  async function convertAll(items: readonly unknown[]): Promise<ConversionResult> {
    const counts = { success: 0, skipped: 0, failed: 0 }
    for (const item of items) {
      const itemId = idOf(item)
      router.push(crossAgent.onStep, { itemId, status: 'running' })
      const outcome = await convert(item).catch(
        (error): Outcome => ({ status: 'failed', detail: errorText(error).slice(0, MAX_DETAIL) }),
      )
      router.push(crossAgent.onStep, { itemId, ...outcome })
      if (outcome.status !== 'running') counts[outcome.status]++
    }
    const { success: successCount, skipped: skippedCount, failed: failedCount } = counts
    return { total: items.length, successCount, skippedCount, failedCount }
  }

  log.info('registering maker:cross-agent:* IPC handlers')
  const stop = router.serve(crossAgent, {
    async detect(_caller, workingDir, agentKind) {
      const isKnown = agentKind === 'claude-code' || agentKind === 'codex'
      return {
        items: typeof workingDir === 'string' && workingDir && isKnown ? await detect(workingDir, agentKind) : [],
      }
    },
    convert(_caller, items) {
      if (!Array.isArray(items)) return throwIpcError('INVALID_ITEMS', 'a list of items is needed')
      return convertAll(items)
    },
  })
  log.info('maker:cross-agent:* IPC handlers registered')
  return stop
}

/** The page sends back what it was shown, as it came over the wire. */
const isSameItem = (item: ConversionItem, given: unknown) => isDeepStrictEqual(JSON.parse(JSON.stringify(item)), given)

const idOf = (item: unknown) => (isRecord(item) && textOf(item.id)) || ''
