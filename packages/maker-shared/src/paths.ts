/** The last part of a path with either kind of slash; the path itself when it has none. */
export function baseName(path: string): string {
  const trimmed = path.replace(/(?<![\\/])[\\/]+$/, '')
  return trimmed.slice(Math.max(trimmed.lastIndexOf('/'), trimmed.lastIndexOf('\\')) + 1) || path
}

/** What any text becomes as the name of a file on any system; nothing may be left of it. */
export const fileNameFrom = (text: string, maxChars: number): string =>
  text
    .replace(/[<>:"/\\|?*\p{Cc}]/gu, ' ')
    .trim()
    .slice(0, maxChars)
