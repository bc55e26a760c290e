/** The last part of a path with either kind of slash; the path itself when it has none. */
export function baseName(path: string): string {
  const trimmed = path.replace(/(?<![\\/])[\\/]+$/, '')
  return trimmed.slice(Math.max(trimmed.lastIndexOf('/'), trimmed.lastIndexOf('\\')) + 1) || path
}
