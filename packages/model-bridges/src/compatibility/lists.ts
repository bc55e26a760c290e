/** Nothing was added, dropped or replaced. */
export const isSameList = (list: readonly unknown[], before: readonly unknown[]): boolean =>
  list.length === before.length && list.every((item, index) => item === before[index])
