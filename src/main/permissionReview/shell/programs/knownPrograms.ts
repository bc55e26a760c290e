const SYSTEM_FOLDER = /^(?:\/usr(?:\/local)?|\/opt\/homebrew)?\/s?bin\//

/** The name by which a program is known, wherever it lies. */
export const executableName = (text: string): string =>
  text
    .slice(Math.max(text.lastIndexOf('/'), text.lastIndexOf('\\')) + 1)
    .toLowerCase()
    .replace(/\.(?:exe|cmd|bat|com)$/, '')

/** The same for a program that is surely the one known by that name, and not a file of the workspace. */
export const installedName = (text: string): string | undefined => {
  const name = text.replace(SYSTEM_FOLDER, '')
  return /^[\w.+[:-]+$/.test(name) ? name.replace(/\.exe$/, '') : undefined
}
