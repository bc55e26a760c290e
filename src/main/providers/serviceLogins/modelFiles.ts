import path from 'node:path'
import { atomicWriteFileSync, readAtomicFileSync, removeAtomicMarker } from '@marnu/host-files/atomicFiles'
import type { CustomProviderModel } from '@marnu/maker-shared/channels/providers'
import { isRecord, parseJsonRecord, recordOf, textOf } from '@marnu/maker-shared/records'
import type { Accounts } from '../../accounts/types'
import { errorText } from '../../foundation/errorCode'
import type { Logger } from '../../foundation/types'
import { parseModelCost, parseModelMetadata } from '../customProviderConfig'

export interface ModelFiles {
  /** What the account offered when it was asked last; null when nobody knows. */
  read(providerId: string): readonly CustomProviderModel[] | null
  write(providerId: string, models: readonly CustomProviderModel[]): void
  clear(providerId: string): void
}

/** The models that the owner's logins offer, so that a start without a network has them too. */
export function createModelFiles(
  { ownerScopedUserDataPath }: Pick<Accounts, 'ownerScopedUserDataPath'>,
  log: Logger,
): ModelFiles {
  const fileOf = (providerId: string) =>
    path.join(ownerScopedUserDataPath('model-discovery'), `${providerId}-models.json`)
  const orWarn = <T>(providerId: string, work: () => T): T | null => {
    try {
      return work()
    } catch (error) {
      log.warn('the models of a login are not kept', { providerId, error: errorText(error) })
      return null
    }
  }
  return {
    read: (providerId) =>
      orWarn(providerId, () => {
        const { models } = parseJsonRecord(readAtomicFileSync(fileOf(providerId))) ?? {}
        return Array.isArray(models) ? models.flatMap(readModel) : null
      }),
    write(providerId, models) {
      const content = { fetchedAt: new Date().toISOString(), models }
      orWarn(providerId, () => atomicWriteFileSync(fileOf(providerId), JSON.stringify(content, null, 2)))
    },
    clear: (providerId) => void orWarn(providerId, () => removeAtomicMarker(fileOf(providerId))),
  }
}

function readModel(value: unknown): CustomProviderModel[] {
  const { id, name, discoveredMetadata, discoveredCost } = recordOf(value)
  const [modelId, title] = [textOf(id), textOf(name)]
  if (!modelId || !title) return []
  const cost = isRecord(discoveredCost) && parseModelCost(discoveredCost)
  const metadata = parseModelMetadata(recordOf(discoveredMetadata))
  return [{ id: modelId, name: title, discoveredMetadata: metadata, ...(cost && { discoveredCost: cost }) }]
}
