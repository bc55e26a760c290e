import { isObject } from '../../shared/json'

/** Gateways add them to calls and refuse them later. Deletes in place and counts. */
export function deepDeleteToolUseProviderSpecificFields(value: unknown): number {
  if (Array.isArray(value)) return value.reduce((count, one) => count + deepDeleteToolUseProviderSpecificFields(one), 0)
  if (!isObject(value)) return 0
  let count = 0
  if (value.type === 'tool_use' && 'provider_specific_fields' in value) {
    delete value.provider_specific_fields
    count = 1
  }
  return Object.values(value).reduce<number>((sum, one) => sum + deepDeleteToolUseProviderSpecificFields(one), count)
}
