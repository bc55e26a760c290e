const DRIVE = /^[a-z]:/i

/** The path within the folder, when the text is the full path of something in it and nothing else. */
export function pathWithin(text: string, folder: string): string | undefined {
  const path = text.trim().replace(/^(["'`])(.*)\1$/, '$2')
  const isWindows = DRIVE.test(folder)
  // Where small and large letters are the same, either slash will do.
  const comparable = (one: string) => (isWindows ? one.toLowerCase().replaceAll('\\', '/') : one)
  const root = comparable(folder).replace(/\/+$/, '')
  if (!root || /[\r\n]/.test(path) || !comparable(path).startsWith(`${root}/`)) return undefined
  const within = path.slice(root.length + 1)
  const parts = (isWindows ? within.replaceAll('\\', '/') : within).split('/').filter((part) => part && part !== '.')
  return parts.length && !parts.includes('..') ? parts.join('/') : undefined
}
