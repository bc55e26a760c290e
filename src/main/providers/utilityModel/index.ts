import { SESSION_PROVIDER_MODEL } from '@marnu/maker-shared/channels'
import { errorText } from '../../foundation/errorCode'
import { createLogger } from '../../foundation/logger'
import type { Network } from '../../foundation/network'
import type { Router } from '../../foundation/router'
import { timeLimit } from '../../foundation/timeLimit'
import type { ModelProxy } from '../../modelProxy'
import type { Providers } from '../types'
import { askModel, type ModelAnswer, ModelRefusal } from './askModel'
import { ANSWER_TIMEOUT_MS, VISIBILITY_TIMEOUT_MS } from './limits'
import { decodeModelRef, type ModelRoute } from './modelRefs'
import {
  findOfferedModel,
  findSmallModel,
  listOfferedModels,
  type OfferedModel,
  type Visibility,
} from './offeredModels'
import { createRefusedModels } from './refusedModels'
import type { RequestText, SessionModel, TextAttempt, TextFailure, TextRequest, UsedTokens } from './types'
import { createAuxiliaryModelSettings, serveAuxiliaryModelSettings } from './utilityModelSettings'

export type * from './types'

export interface UtilityModelOptions {
  readonly settingsDir: () => string
  readonly router: Pick<Router, 'serve'>
  readonly network: Pick<Network, 'fetch'>
  readonly modelProxy: Pick<ModelProxy, 'prepareMessages'>
  readonly providers: Pick<Providers, 'catalog' | 'listProviders'>
  /** The key with which a model is asked; null where a login stands for it. */
  readonly readKey: (route: ModelRoute) => string | null
  readonly noteUse: (used: UsedTokens) => void
}

export interface UtilityModel {
  /** Never rejects: why there is no text stands in the answer. */
  readonly requestText: RequestText
  dispose(): void
}

/** Small texts by a small model, outside of every session: titles, suggestions, verdicts. */
export function createUtilityModel(options: UtilityModelOptions): UtilityModel {
  const { settingsDir, router, network, modelProxy, providers } = options
  const log = createLogger('utility-model')
  const stopped = new AbortController()
  const refused = createRefusedModels(options.readKey)
  const settings = createAuxiliaryModelSettings(settingsDir)

  const { catalog } = providers
  const readVisibility = (isLenient = false) =>
    catalog.getModelVisibilityMirrorSnapshot(catalog.getActiveCatalog().providers, isLenient)

  const stopServing = serveAuxiliaryModelSettings({
    router,
    settings,
    listModels: () => listOfferedModels(providers.listProviders(), readVisibility(true)),
    findNext: () => findNext(),
    // The user may have mended what was wrong.
    onChanged: refused.clear,
  })

  function resolve(ref: string, visibility: Visibility, session: SessionModel | undefined): OfferedModel | undefined {
    // Read anew for each: the user may have switched it off while another one was asked.
    const offering = providers.listProviders()
    if (ref === SESSION_PROVIDER_MODEL) return findSmallModel(offering, visibility, session)
    const route = decodeModelRef(ref)
    return route && findOfferedModel(offering, visibility, route)
  }

  function findNext(): OfferedModel | undefined {
    for (const ref of settings.read().models) {
      const model = resolve(ref, readVisibility(true), undefined)
      if (model && !refused.has(model)) return model
    }
    return undefined
  }

  async function ask(model: OfferedModel, request: TextRequest, signal: AbortSignal): Promise<ModelAnswer> {
    const { purpose } = request
    const { providerId, agentKind, model: id } = model
    const access = await modelProxy.prepareMessages(agentKind, { sessionId: purpose, providerId, model: id })
    try {
      const answer = await askModel(network.fetch, access.address, model, request, signal)
      options.noteUse({ purpose, providerId, agentKind, model: id, ...answer.used })
      return answer
    } finally {
      access.release()
    }
  }

  async function attempt(model: OfferedModel, request: TextRequest, signal: AbortSignal) {
    const { purpose, timeoutMs = ANSWER_TIMEOUT_MS, accepts = () => true } = request
    const facts = { purpose, providerId: model.providerId, model: model.model }
    const timeout = timeLimit(timeoutMs)
    const fail = (reason: TextFailure, more: { readonly httpStatus?: number; readonly error?: string } = {}) => {
      log.info('explicit utility text provider failed', { ...facts, reason, ...more })
      const { httpStatus } = more
      return { ...facts, reason, ...(httpStatus === undefined ? {} : { httpStatus }) }
    }
    try {
      const { text, isWhole } = await ask(model, request, AbortSignal.any([signal, timeout]))
      if (!text || !accepts(text, isWhole)) return fail('invalid_answer')
      log.info('explicit utility text provider succeeded', facts)
      return text
    } catch (error) {
      if (signal.aborted) return fail('aborted')
      if (timeout.aborted) return fail('timeout')
      if (!(error instanceof ModelRefusal)) return fail('failed', { error: errorText(error) })
      refused.note(model, error.status)
      return fail(error.reason, { httpStatus: error.status })
    }
  }

  async function requestText(request: TextRequest): ReturnType<RequestText> {
    const signal = request.signal ? AbortSignal.any([request.signal, stopped.signal]) : stopped.signal
    const attempts: TextAttempt[] = []
    settings.invalidateIfChanged()
    const { models } = settings.read()
    const ready = AbortSignal.any([signal, timeLimit(VISIBILITY_TIMEOUT_MS)])
    // Without it nobody knows what the user has hidden.
    const visibility =
      models.length > 0 &&
      (await catalog.whenModelVisibilityReady(ready).then(
        () => readVisibility(),
        () => undefined,
      ))
    if (!visibility) return { ok: false, reason: signal.aborted ? 'aborted' : 'no_candidate', attempts }
    for (const ref of models) {
      if (signal.aborted) break
      const model = resolve(ref, visibility, request.session)
      const route = model ?? decodeModelRef(ref)
      if (!route) continue
      const { providerId, model: id } = route
      // Two entries can lead to the same model.
      if (attempts.some((tried) => tried.providerId === providerId && tried.model === id)) continue
      if (!model || refused.has(model)) {
        attempts.push({ providerId, model: id, reason: 'model_unavailable' })
        continue
      }
      const outcome = await attempt(model, request, signal)
      if (typeof outcome === 'string') return { ok: true, text: outcome, providerId, model: id }
      attempts.push(outcome)
    }
    return { ok: false, reason: signal.aborted ? 'aborted' : mainReason(attempts), attempts }
  }

  return {
    requestText,
    dispose() {
      stopServing()
      stopped.abort()
    },
  }
}

/** What the last model said that was asked at all. */
function mainReason(attempts: readonly TextAttempt[]): TextFailure {
  const asked = attempts.findLast(({ reason }) => reason !== 'model_unavailable')
  return asked?.reason ?? attempts[0]?.reason ?? 'no_candidate'
}
