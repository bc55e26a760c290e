/*
 * Keeps the user's choice of auxiliary models, and whether images are described, in a settings
 * file and serves it to the page over the router. What comes from the file is repaired quietly by
 * normalizeSettings, while what comes from the page is checked strictly by parsePatch and refused
 * with INVALID_PARAMS. Reading and saving both let the settings notice a changed file first, and
 * both answer with a full state: the stored values, the options to choose from and the name of the
 * model that would be asked next.
 */
import path from 'node:path'
import {
  type AuxiliaryModelOption,
  type AuxiliaryModelSettings,
  type AuxiliaryModelState,
  SESSION_PROVIDER_MODEL,
  utilityModelChannels,
} from '@marnu/maker-shared/channels'
import { isIpcError, throwIpcError } from '@marnu/maker-shared/ipcErrors'
import { isRecord } from '@marnu/maker-shared/records'
import { createLogger } from '../../foundation/logger'
import { createOverrideSettingsFile, type OverrideSettingsFile } from '../../foundation/overrideSettings'
import type { Router } from '../../foundation/router'
import { MAX_AUXILIARY_MODELS } from './limits'
import { decodeModelRef, encodeModelRef } from './modelRefs'
import type { OfferedModel } from './offeredModels'

const AUXILIARY_MODEL_SETTINGS_DEFAULTS: AuxiliaryModelSettings = {
  models: [SESSION_PROVIDER_MODEL],
  describesImages: true,
}

const log = () => createLogger('settings')

export const createAuxiliaryModelSettings = (settingsDir: () => string): OverrideSettingsFile<AuxiliaryModelSettings> =>
  createOverrideSettingsFile({
    filePath: () => path.join(settingsDir(), 'auxiliary-model-settings.json'),
    defaults: AUXILIARY_MODEL_SETTINGS_DEFAULTS,
    normalize: normalizeSettings,
    log: log(),
    label: 'auxiliary-model',
  })

/** Earlier versions had a model for titles and one for suggestions. */
function normalizeSettings(value: unknown): AuxiliaryModelSettings {
  // Anything but a record counts as empty and so ends in the defaults: no list is found, and
  // describesImages is true unless it is exactly false.
  const { models, describesImages, sessionTitleModel, promptRecommendationModel } = isRecord(value) ? value : {}
  const earlier = [sessionTitleModel, promptRecommendationModel].filter(isRef)
  // A list in models wins, even an empty one, and then the two single refs aren't looked at. With
  // no list, a title ref A and a recommendation ref B become [A, B]; if neither is a valid ref,
  // the default list is taken.
  const chosen = Array.isArray(models) ? models.filter(isRef) : earlier.length ? earlier : undefined
  return {
    models: chosen ? unique(chosen).slice(0, MAX_AUXILIARY_MODELS) : AUXILIARY_MODEL_SETTINGS_DEFAULTS.models,
    describesImages: describesImages !== false,
  }
}

const unique = (refs: readonly string[]) => [...new Set(refs)]

const isRef = (value: unknown): value is string =>
  typeof value === 'string' && (value === SESSION_PROVIDER_MODEL || decodeModelRef(value) !== undefined)

export interface AuxiliaryModelRequests {
  readonly router: Pick<Router, 'serve'>
  readonly settings: OverrideSettingsFile<AuxiliaryModelSettings>
  /** The models that can be chosen now. */
  readonly listModels: () => readonly OfferedModel[]
  /** Who would be asked now. */
  readonly findNext: () => OfferedModel | undefined
  readonly onChanged: () => void
}

export function serveAuxiliaryModelSettings(requests: AuxiliaryModelRequests) {
  const { router, settings, listModels, findNext, onChanged } = requests
  const state = (): AuxiliaryModelState => {
    const { value, ...rest } = settings.readState()
    const options = listOptions(listModels(), value.models)
    return { ...value, ...rest, options, next: findNext()?.entry.name ?? null }
  }
  /** The page gets the short reason, the log the long one. */
  const orFail = (failure: string, run: () => AuxiliaryModelState) => {
    try {
      return run()
    } catch (error) {
      // Refusals such as INVALID_PARAMS already carry a text meant for the page, so they pass
      // through unchanged and unlogged.
      if (isIpcError(error)) throw error
      log().error(failure, error)
      return throwIpcError('INTERNAL', failure)
    }
  }
  return router.serve(
    { auxiliaryModels: utilityModelChannels.auxiliaryModels },
    {
      auxiliaryModels: {
        get: () =>
          orFail('Failed to read auxiliary model settings', () => {
            settings.invalidateIfChanged()
            return state()
          }),
        set: (_caller, patch) =>
          orFail('Failed to save auxiliary model settings', () => {
            const change = parsePatch(patch)
            settings.invalidateIfChanged()
            // Stored refs count as known besides those on offer, so a list that holds a model no
            // longer offered can still be reordered or shortened. A ref that is neither stored nor
            // offered is refused.
            const known = new Set([...settings.read().models, ...listModels().map(encodeModelRef)])
            if (change.models?.some((ref) => ref !== SESSION_PROVIDER_MODEL && !known.has(ref))) {
              throwIpcError('INVALID_PARAMS', 'models contains a catalog pin that is not currently routable')
            }
            settings.writePatch(change)
            onChanged()
            return state()
          }),
      },
    },
  )
}

function parsePatch(patch: unknown): Partial<AuxiliaryModelSettings> {
  if (!isRecord(patch)) return throwIpcError('INVALID_PARAMS', 'auxiliary model settings patch required')
  const { models, describesImages, ...others } = patch
  if (Object.keys(others).length || (describesImages !== undefined && typeof describesImages !== 'boolean')) {
    return throwIpcError('INVALID_PARAMS', 'auxiliary model settings patch has invalid keys')
  }
  // A key that wasn't sent is left out rather than set to undefined, so the change names just what
  // the page wants changed.
  const images = describesImages === undefined ? {} : { describesImages }
  if (models === undefined) return images
  const isList = Array.isArray(models) && models.every(isRef)
  // Unlike in the file, duplicates are an error here: [A, A] has one unique ref against a length
  // of two. An empty list passes.
  if (!isList || models.length > MAX_AUXILIARY_MODELS || unique(models).length < models.length) {
    return throwIpcError('INVALID_PARAMS', 'models must be a unique list of at most 3 auxiliary refs')
  }
  return { ...images, models }
}

/** What is chosen stays in the list when it can't be asked any more. */
function listOptions(models: readonly OfferedModel[], chosen: readonly string[]): AuxiliaryModelOption[] {
  const offered = models.map((model) => ({
    id: encodeModelRef(model),
    label: `${model.entry.name} · ${model.provider.name}`,
  }))
  // With no offered model to take names from, the label is made of the ids inside the ref itself.
  const missing = chosen.flatMap((ref) => {
    const route = decodeModelRef(ref)
    return route && !offered.some(({ id }) => id === ref)
      ? [{ id: ref, label: `${route.model} · ${route.providerId}` }]
      : []
  })
  return [...offered, ...missing]
}
