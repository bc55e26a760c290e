/*
 * Keeps the user's standard model for pictures and for films, and serves the settings that show
 * and change it. The channel writes a choice, and getMediaPreferenceConfig reads it to name the
 * model for a capability. Both ask for the list of models anew each time, so a stored choice may
 * name a model that is gone by then.
 */
import { type MediaModelChoice, type MediaModelChoices, mediaGenerationChannels } from '@marnu/maker-shared/channels'
import { throwIpcError } from '@marnu/maker-shared/ipcErrors'
import { type MediaCapability, resolveMediaPreferenceModel } from '@marnu/maker-shared/mediaPreferences'
import { requireEnum, requireString } from '../../foundation/arguments'
import type { OverrideSettingsFile } from '../../foundation/overrideSettings'
import type { Router } from '../../foundation/router'
import type { MediaModelSettings } from '../../foundation/settings'
import type { MediaModel, MediaPreferenceConfig } from './types'

export interface ModelChoiceOptions {
  readonly router: Pick<Router, 'serve'>
  readonly settings: Pick<OverrideSettingsFile<MediaModelSettings>, 'read' | 'writePatch' | 'invalidateIfChanged'>
  readonly listModels: (kind: MediaModel['kind']) => readonly MediaModel[]
}

const KINDS = ['image', 'video'] as const

/** Which model is taken when nobody names one, as the user has chosen in the settings. */
export function createModelChoice({ router, settings, listModels }: ModelChoiceOptions) {
  const describe = (kind: MediaModel['kind']): MediaModelChoice => ({
    options: listModels(kind).map(({ id, name, providerName }) => ({ id, name, providerName })),
    chosen: settings.read()[kind],
  })
  const describeAll = (): MediaModelChoices => ({ image: describe('image'), video: describe('video') })
  const stopServing = router.serve(mediaGenerationChannels, {
    mediaModels: {
      get() {
        // Comes before describeAll, so that a change to the file is noticed before the choices are
        // read.
        settings.invalidateIfChanged()
        return describeAll()
      },
      set(_caller, wanted, id) {
        const kind = requireEnum(wanted, KINDS, 'kind')
        const chosen = id === null ? null : requireString(id, 'model')
        // Null clears the choice and needs no model; an id has to be in the list of its own kind
        // at this moment.
        const isThere = chosen === null || listModels(kind).some((model) => model.id === chosen)
        if (!isThere) throwIpcError('NOT_FOUND', 'there is no such model now')
        settings.writePatch({ [kind]: chosen })
        return describeAll()
      },
    },
  })
  return {
    getMediaPreferenceConfig(capability: MediaCapability): MediaPreferenceConfig {
      const kind = capability.startsWith('image') ? 'image' : 'video'
      // Any capability that doesn't end in .generate takes pictures, so models that can't edit are
      // left out for it.
      const takesPictures = !capability.endsWith('.generate')
      const models = listModels(kind).filter(({ supportsEdit }) => supportsEdit || !takesPictures)
      const chosen = resolveMediaPreferenceModel(models, settings.read()[kind])
      // Without a usable choice the first model stands in, so the order of the list matters; an
      // empty list gives null.
      return { models, standard: chosen ?? models[0] ?? null }
    },
    dispose: stopServing,
  }
}
