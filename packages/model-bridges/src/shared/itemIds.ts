/** What the id of an output item begins with. */
export type ItemIdPrefix = 'rs' | 'msg' | 'fc' | 'ctc' | 'tsc' | 'call' | 'resp'

/** The same item of the same answer always gets the same id. */
export const itemId = (prefix: ItemIdPrefix, responseId: string, index: number): string =>
  `${prefix}_${responseId}_${index}`
