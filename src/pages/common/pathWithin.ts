/** How a place is named from the folder that it lies in, with slashes; nothing for the folder itself and what lies elsewhere. */
export function pathWithin(path: string, folder: string): string | undefined {
  const isWindows = /^([a-z]:|\\\\)/i.test(folder)
  // Where small and large letters are the same, either slash will do.
  const comparable = (one: string) => (isWindows ? one.toLowerCase().replaceAll('\\', '/') : one)
  const root = folder.replace(isWindows ? /(?<![\\/])[\\/]+$/ : /(?<!\/)\/+$/, '')
  if (!folder || !comparable(path).startsWith(`${comparable(root)}/`)) return undefined
  // Some letters grow when they become small, so the length is that of the folder as it is written.
  const within = path.slice(root.length + 1)
  const parts = (isWindows ? within.replaceAll('\\', '/') : within).split('/').filter((part) => part && part !== '.')
  return parts.length && !parts.includes('..') ? parts.join('/') : undefined
}
