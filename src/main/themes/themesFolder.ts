/*
 * Lists the themes of one folder and writes new ones into it. Reading takes a file through
 * parsing, the choice of settable colours, the repair of unreadable ones and the lookup of its
 * pictures. Writing turns a wished name into a file id, finds a free one and replaces the file
 * durably. Both list and write answer failures as values and log them, whereas create and usedIds
 * can reject.
 */
import fs from 'node:fs/promises'
import path from 'node:path'
import { readBoundedFileFollowLinks } from '@marnu/host-files/boundedReads'
import { isDeviceName } from '@marnu/host-files/deviceNames'
import { replaceFileDurably } from '@marnu/host-files/durableFiles'
import type { LocalTheme, LocalThemeList } from '@marnu/maker-shared/channels'
import { localThemeId } from '@marnu/maker-shared/themeColors'
import { errorCode, errorText } from '../foundation/errorCode'
import type { Logger } from '../foundation/types'
import type { createBrandImages } from './brandImages'
import { readableColors, settableColors } from './readableColors'
import { parseLocalThemeJson, type ThemeFile } from './themeFile'

export const MAX_THEME_BYTES = 2 * 1024 * 1024
const MAX_FILES = 500
/**
 * The plain id counts as the first copy, so the last name tried ends in -99.
 */
const MAX_COPIES = 99
const MAX_ID_LENGTH = 60

export type WriteAnswer =
  | { readonly success: true; readonly path: string; readonly finalId: string }
  | { readonly success: false; readonly error: string }

export type ThemesFolder = ReturnType<typeof createThemesFolder>

/** The folder in which the user keeps themes, one file each. */
export function createThemesFolder(folder: string, log: Logger, brandOf: ReturnType<typeof createBrandImages>) {
  async function create(): Promise<string> {
    await fs.mkdir(folder, { recursive: true })
    return folder
  }

  /** A file that is broken costs the user that theme alone. */
  async function list(): Promise<LocalThemeList> {
    try {
      // Creating the folder first makes a missing one an empty list, not an error. Sorting settles
      // which of two files with the same id wins.
      const names = (await fs.readdir(await create())).filter((name) => name.endsWith('.json')).sort()
      const themes = new Map<string, LocalTheme>()
      const diagnostics: { file: string; error: string }[] = []
      for (const file of names.slice(0, MAX_FILES)) {
        try {
          const { theme, faulty } = await readTheme(file)
          // Ids are compared after localThemeId has been applied, and the first file keeps its
          // place.
          if (themes.has(theme.id)) {
            const error = `Skipped duplicate local theme '${theme.id}' from '${file}'.`
            log.warn(error)
            diagnostics.push({ file, error })
            continue
          }
          themes.set(theme.id, theme)
          if (faulty.length) diagnostics.push({ file, error: `Ignored colors: ${faulty.join(', ')}.` })
        } catch (error) {
          log.warn(`Failed to load local theme '${file}': ${errorText(error)}`)
          diagnostics.push({ file, error: errorText(error) })
        }
      }
      return { success: true, themes: [...themes.values()], diagnostics }
    } catch (error) {
      log.warn(`Failed to list local themes: ${errorText(error)}`)
      return { success: false, error: errorText(error) }
    }
  }

  // Throws for anything that makes the file unusable; list turns that into a diagnostic. Colours
  // that cannot be parsed do not throw but come back as faulty.
  async function readTheme(file: string): Promise<{ theme: LocalTheme; faulty: readonly string[] }> {
    const bytes = await readBoundedFileFollowLinks(path.join(folder, file), MAX_THEME_BYTES)
    if (!bytes) throw new Error('Not a regular file, or too large.')
    // JSON.parse rejects a leading byte order mark, so it is removed first. The id, colours and
    // brand are taken out because each is replaced by a processed form below.
    const { id, colors, brand, ...theme } = parseLocalThemeJson(
      JSON.parse(bytes.toString('utf8').replace(/^\uFEFF/, '')),
    )
    const settable = settableColors(colors)
    return {
      theme: {
        ...theme,
        id: localThemeId(id),
        colors: readableColors(settable.colors, theme.type),
        ...(await brandOf(folder, brand)),
      },
      faulty: settable.faulty,
    }
  }

  async function write(baseId: string, theme: Omit<ThemeFile, 'id'>): Promise<WriteAnswer> {
    try {
      const id = toFileId(baseId)
      if (!id) throw new Error('Invalid baseId after sanitization.')
      await create()
      const finalId = await findFreeId(id)
      const target = path.join(folder, `${finalId}.json`)
      // The type of theme excludes an id, and it has to: the spread comes later and would replace
      // finalId.
      await replaceFileDurably(target, `${JSON.stringify({ id: finalId, ...theme }, null, 2)}\n`)
      log.info(`Wrote local theme to ${target}`)
      return { success: true, path: target, finalId }
    } catch (error) {
      log.warn(`Failed to write local theme: ${errorText(error)}`)
      return { success: false, error: errorText(error) }
    }
  }

  // Tries 'x', then 'x-2' and so on. A name is free when lstat reports ENOENT; any other error is
  // passed on, since it does not show that the name is unused. As lstat does not follow links, a
  // dangling link still counts as taken.
  async function findFreeId(id: string): Promise<string> {
    for (let copy = 1; copy <= MAX_COPIES; copy++) {
      const candidate = copy === 1 ? id : `${id}-${copy}`
      try {
        await fs.lstat(path.join(folder, `${candidate}.json`))
      } catch (error) {
        if (errorCode(error) === 'ENOENT') return candidate
        throw error
      }
    }
    throw new Error(`Too many existing copies of '${id}' (>${MAX_COPIES}).`)
  }

  return {
    create,
    list,
    write,
    /** Ids and families that themes of the folder have, and the names of its files. */
    async usedIds(): Promise<Set<string>> {
      const listed = await list()
      // When listing fails, the names of the files still count. They also cover files that could
      // not be read as themes.
      const themes = listed.success ? listed.themes : []
      const files = (await fs.readdir(folder)).map((name) => path.parse(name).name)
      // Listed ids carry the suffix -local, which ids in the files need not have, so it is removed
      // to compare like with like.
      const ids = themes.flatMap(({ id, family }) => [id.replace(/-local$/, ''), ...(family ? [family] : [])])
      return new Set([...ids, ...files])
    },
  }
}

/** A name without anything that could lead out of the folder. Empty when nothing is left. */
export function toFileId(text: string): string {
  // NFKC comes first so that compatible forms of a letter give the same id. Hyphens are trimmed
  // after the cut because the cut itself can leave one at the end.
  const id = text
    .normalize('NFKC')
    .toLowerCase()
    .replace(/[^\p{L}\p{N}]+/gu, '-')
    .slice(0, MAX_ID_LENGTH)
    // Short text: it was cut just before.
    .replace(/^-+|-+$/g, '')
  // Windows reserves device names even with an extension, so 'con' becomes 'con-theme'.
  return isDeviceName(id) ? `${id}-theme` : id
}
