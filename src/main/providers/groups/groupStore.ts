/*
 * Keeps the provider groups in a settings file of the active owner and turns untrusted values into
 * valid groups. What is read from the file passes through parseGroup, which is exported so that
 * other input can be held to the same rules. Groups without members are never kept, neither on
 * reading nor on writing.
 */
import {
  MAX_PROVIDER_WEIGHT,
  PROVIDER_GROUP_STRATEGIES,
  type ProviderGroup,
} from '@marnu/maker-shared/channels/providers'
import { readDeviceMember } from '@marnu/maker-shared/deviceMembers'
import { isRecord } from '@marnu/maker-shared/records'
import { isProviderId } from '@marnu/model-providers/catalogDocument'
import { createOverrideSettingsFile } from '../../foundation/overrideSettings'
import type { Logger } from '../../foundation/types'

const MAX_GROUPS = 200
const MAX_MEMBERS = 32

type Groups = Readonly<Record<string, ProviderGroup>>

export interface GroupStore {
  read(): Groups
  write(providerId: string, group: ProviderGroup): Promise<void>
}

interface GroupStoreOptions {
  readonly filePath: () => string
  readonly hasOwner: () => boolean
  readonly log: Logger
}

/** Which providers the active owner lets step in for which. */
export function createGroupStore({ filePath, hasOwner, log }: GroupStoreOptions): GroupStore {
  const file = createOverrideSettingsFile<{ readonly groups: Groups }>({
    filePath,
    defaults: { groups: {} },
    normalize: (value) => ({ groups: readGroups(isRecord(value) ? value.groups : undefined) }),
    log,
    label: 'provider groups',
  })
  return {
    read() {
      // Without an owner there is nothing to read, and the file is left alone.
      if (!hasOwner()) return {}
      file.invalidateIfChanged()
      return file.read().groups
    },
    async write(providerId, group) {
      // The new map is built from the value handed in here, not from an earlier read, so other
      // groups' entries are carried over. A group with no members removes its entry.
      await file.updateAtomic(({ value: { groups } }) => {
        const { [providerId]: _, ...others } = groups
        return { groups: group.members.length ? { ...others, [providerId]: group } : others }
      })
    },
  }
}

function readGroups(value: unknown): Groups {
  const entries = Object.entries(isRecord(value) ? value : {}).flatMap(([id, raw]) => {
    const group = isProviderId(id) ? parseGroup(id, raw) : undefined
    return group?.members.length ? [[id, group] as const] : []
  })
  return Object.fromEntries(entries.slice(0, MAX_GROUPS))
}

const isMemberId = (id: unknown) => isProviderId(id) || (typeof id === 'string' && readDeviceMember(id) !== undefined)

/** What can't be a member is left out; nothing for what is no group at all. */
export function parseGroup(providerId: string, value: unknown): ProviderGroup | undefined {
  if (!isRecord(value) || !Array.isArray(value.members)) return undefined
  // The provider itself is implied as the first of its group, so it can't be listed again.
  const others: readonly string[] = value.members.filter((id) => isMemberId(id) && id !== providerId)
  // Duplicates go before the cut, so they don't use up places.
  const members = [...new Set(others)].slice(0, MAX_MEMBERS)
  const strategy = PROVIDER_GROUP_STRATEGIES.find((one) => one === value.strategy) ?? 'order'
  const given = isRecord(value.weights) ? value.weights : {}
  // Weights count only for the provider and the members that were kept. Whole numbers are brought
  // into range, so 0 becomes 1, while 2.5 or "3" is dropped. The own-property check keeps
  // inherited names from passing for weights.
  const weights = [providerId, ...members].flatMap((id) => {
    const weight = Object.hasOwn(given, id) ? given[id] : undefined
    return Number.isInteger(weight) ? [[id, Math.min(MAX_PROVIDER_WEIGHT, Math.max(1, Number(weight)))] as const] : []
  })
  return { strategy, members, ...(weights.length && { weights: Object.fromEntries(weights) }) }
}
