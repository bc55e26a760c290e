/*
 * Reads a theme file of another editor, converts it and writes the result into the folder of local
 * themes. The extension picks the converter: .css goes to Obsidian's, anything else to VS Code's.
 * Nothing is written until the conversion has succeeded, and a pair of themes is taken back if one
 * half can't be written. Failures leave as IPC errors with their own codes.
 */
import fs from 'node:fs/promises'
import path from 'node:path'
import { readBoundedFileFollowLinks } from '@marnu/host-files/boundedReads'
import type { ThemeImport } from '@marnu/maker-shared/channels'
import { isIpcError, throwIpcError } from '@marnu/maker-shared/ipcErrors'
import { parseJsonRecord, textOf } from '@marnu/maker-shared/records'
import { errorText } from '../foundation/errorCode'
import { convertObsidianTheme } from './convert/obsidian'
import type { ConvertedTheme } from './convert/palette'
import { type Conversion, convertVsCodeTheme } from './convert/vsCode'
import { MAX_THEME_BYTES, type ThemesFolder, toFileId } from './themesFolder'

const MAX_NAME_LENGTH = 80

/** Makes themes of the app from the file of another editor's. */
export async function importTheme(file: string, folder: ThemesFolder): Promise<ThemeImport> {
  // The awaits inside matter: a promise returned bare would reject past the catch and miss its IPC
  // code.
  try {
    const { themes, report } = await convert(file)
    if (!themes.length)
      throwIpcError('THEME_USES_INCLUDE', `the theme only passes on another one: ${report.unresolved}`)
    return { written: await writeConverted(themes, folder), report }
  } catch (error) {
    // Errors that already carry a code pass unchanged; wrapping them would hide, say,
    // THEME_FILE_TOO_LARGE behind the general one.
    if (isIpcError(error)) throw error
    return throwIpcError('THEME_IMPORT_INTERNAL', errorText(error))
  }
}

async function convert(file: string): Promise<Conversion> {
  const status = await fs.stat(file)
  // A directory is refused here, before the read, so that it gets its own code.
  if (!status.isFile()) throwIpcError('THEME_NOT_A_FILE', 'not a regular file')
  const bytes = await readBoundedFileFollowLinks(file, MAX_THEME_BYTES)
  if (!bytes) throwIpcError('THEME_FILE_TOO_LARGE', `larger than ${MAX_THEME_BYTES} bytes`)
  const text = bytes.toString('utf8')
  const { name, ext } = path.parse(file)
  // "night-color-theme.json" falls back to the name "night". For "color-theme.json" nothing would
  // remain, so the whole name is kept. VS Code's converter uses this only if the theme has no name
  // itself.
  const converted =
    ext.toLowerCase() === '.css'
      ? convertObsidianTheme(text, (await readObsidianManifestName(file)) ?? name)
      : convertVsCodeTheme(text, name.replace(/[-_. ]?color[-_. ]?theme$/i, '') || name)
  return converted ?? throwIpcError('THEME_UNSUPPORTED_FILE', 'neither a VS Code theme nor an Obsidian theme')
}

/** Every theme of Obsidian is called "theme.css"; its name stands beside it. */
async function readObsidianManifestName(cssFile: string): Promise<string | undefined> {
  try {
    const manifest = path.join(path.dirname(cssFile), 'manifest.json')
    const bytes = await readBoundedFileFollowLinks(manifest, MAX_THEME_BYTES)
    return textOf(parseJsonRecord(bytes?.toString('utf8'))?.name)?.trim()
  } catch {
    // The caller then takes the name of the css file. A manifest that can't be read is no reason
    // to refuse the theme either.
    return undefined // a style sheet may stand alone
  }
}

/** All of them or none. The light and the dark half of one theme are a family. */
async function writeConverted(
  themes: readonly ConvertedTheme[],
  folder: ThemesFolder,
): Promise<ThemeImport['written']> {
  // The ids are looked up once, before the first write, so both halves share one family name.
  const family = findFreeFamily(toFileId(themes[0]?.name ?? '') || 'theme', await folder.usedIds())
  const written: { path: string; id: string; name: string; type: 'light' | 'dark' }[] = []
  for (const { name: fullName, type, colors } of themes) {
    const name = fullName.trim().slice(0, MAX_NAME_LENGTH)
    // A style sheet with only one usable mode gets the plain id, without an ending or a family.
    const isPair = themes.length > 1
    const answer = await folder.write(isPair ? `${family}-${type}` : family, {
      name,
      type,
      ...(isPair && { family }),
      colors: colors as Readonly<Record<string, string>>,
    })
    if (!answer.success) {
      // Only files from this import are in the list, so older themes stay untouched. With force, a
      // file that is already gone doesn't count as a failure.
      await Promise.all(written.map((one) => fs.rm(one.path, { force: true })))
      return throwIpcError('THEME_WRITE_ERROR', answer.error)
    }
    // The id comes from the folder's answer and not from the one asked for above.
    written.push({ path: answer.path, id: answer.finalId, name, type })
  }
  return written
}

/**
 * All three forms must be free, since it serves single themes and pairs alike. If "nord-dark" is
 * taken, "nord" is refused and "nord-2" is tried next.
 */
function findFreeFamily(id: string, used: ReadonlySet<string>): string {
  const isFree = (family: string) => ['', '-light', '-dark'].every((end) => !used.has(family + end))
  let family = id
  for (let copy = 2; !isFree(family); copy++) family = `${id}-${copy}`
  return family
}
