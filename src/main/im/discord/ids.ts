/** Discord's ids hold the time at which they were made, so that they stand in its order. */
const EPOCH = 1_420_070_400_000n

/** Of an id that came with a message. */
export const timeOf = (id: string): number => Number((BigInt(id) >> 22n) + EPOCH)

export const idAt = (time: number): string => String((BigInt(Math.trunc(time)) - EPOCH) << 22n)

export const isLater = (id: string, than: string): boolean =>
  id.length === than.length ? id > than : id.length > than.length

export const before = (id: string): string => String(BigInt(id) - 1n)
