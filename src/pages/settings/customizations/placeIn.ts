/** The path as it is seen from the folder; whole when it lies elsewhere. */
export function placeIn(folder: string, path: string): string {
  const isInside = path.startsWith(folder) && /^[\\/]/.test(path.slice(folder.length))
  return isInside ? path.slice(folder.length + 1) : path
}
