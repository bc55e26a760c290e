/** The data owner and session generation under which a piece of owner data was produced. */
export interface DataOwnerPushStamp {
  readonly dataOwnerId: string | null
  readonly ownerGeneration: number
}

/** Anything that is not a well-formed stamp counts as no stamp. */
export function parseDataOwnerPushStamp(value: unknown): DataOwnerPushStamp | undefined {
  if (typeof value !== 'object' || value === null || Array.isArray(value)) return undefined
  const { dataOwnerId, ownerGeneration } = value as Record<string, unknown>
  if (dataOwnerId !== null && typeof dataOwnerId !== 'string') return undefined
  if (typeof ownerGeneration !== 'number' || !Number.isInteger(ownerGeneration) || ownerGeneration < 0) return undefined
  return { dataOwnerId, ownerGeneration }
}

export function isSameOwnerStamp(a: DataOwnerPushStamp | undefined, b: DataOwnerPushStamp | undefined): boolean {
  return !!a && !!b && a.dataOwnerId === b.dataOwnerId && a.ownerGeneration === b.ownerGeneration
}
