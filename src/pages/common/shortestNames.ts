/** The last part of each folder, longer where another one ends in the same. */
export function shortestNames(directories: readonly string[]): (directory: string) => string {
  const endings = new Map<string, number>()
  const endingsOf = (directory: string) => {
    const parts = directory.split(/[\\/]/).filter(Boolean)
    return parts.map((_, index) => parts.slice(-index - 1).join('/'))
  }
  for (const ending of directories.flatMap(endingsOf)) endings.set(ending, (endings.get(ending) ?? 0) + 1)
  // The longest is the folder itself.
  return (directory) =>
    endingsOf(directory)
      .slice(0, -1)
      .find((ending) => endings.get(ending) === 1) ?? directory
}
