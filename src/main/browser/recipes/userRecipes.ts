/*
 * Loads and stores the recipes that a user keeps on disk, one folder for each site. Reading lists
 * the folders, reads the two kinds of file side by side and hands their texts, keyed by full path,
 * to buildUserRecipes; files that could not be read join the diagnostics that are returned with
 * the layer. Writing first turns the site into a folder name, and reports a failure as a result
 * instead of throwing.
 */
import { mkdir, readdir } from 'node:fs/promises'
import path from 'node:path'
import { atomicWriteFileSync } from '@marnu/host-files/atomicFiles'
import { readBoundedFileFollowLinks } from '@marnu/host-files/boundedReads'
import { errorCode, errorText } from '../../foundation/errorCode'
import type { Logger } from '../../foundation/types'
import type { Recipe, SiteGuide } from './format'
import { buildUserRecipes, type UserRecipeLayer } from './parse'

const MAX_FILE_BYTES = 1024 * 1024
const [RECIPE, GUIDE] = ['recipe.json', 'siteguide.json']

/** The user's own recipes: a folder for each site. */
export async function loadUserBrowserRecipes(dir: string, log: Logger): Promise<UserRecipeLayer> {
  const empty = { recipes: new Map(), siteGuides: new Map(), version: '', diagnostics: [] }
  let folders: string[]
  try {
    const entries = await readdir(dir, { withFileTypes: true })
    // A symbolic link does not count as a directory here, even if it leads to one, so linked
    // folders are left out along with loose files.
    folders = entries.filter((entry) => entry.isDirectory()).map(({ name }) => path.join(dir, name))
  } catch (error) {
    if (errorCode(error) !== 'ENOENT') log.warn('failed to read user recipes dir', { error: errorText(error) })
    return empty
  }
  // readdir promises no order. Sorting fixes the order in which files enter the maps and failures
  // enter the diagnostics.
  folders.sort()
  const [recipes, guides] = await Promise.all([readAll(folders, RECIPE), readAll(folders, GUIDE)])
  const layer = buildUserRecipes(recipes.files, guides.files)
  const diagnostics = [...recipes.failures, ...guides.failures, ...layer.diagnostics]
  if (diagnostics.length) log.warn('user recipe layer diagnostics', { diagnostics })
  return { ...layer, diagnostics }
}

async function readAll(folders: readonly string[], name: string) {
  const files = new Map<string, string>()
  const failures: string[] = []
  for (const file of folders.map((folder) => path.join(folder, name))) {
    // The try sits inside the loop, so an unreadable file costs only its own entry. A missing one
    // is passed over in silence, as a site may well have no guide.
    try {
      const bytes = await readBoundedFileFollowLinks(file, MAX_FILE_BYTES)
      if (bytes) files.set(file, bytes.toString())
      else failures.push(`${file}: too large, or no file`)
    } catch (error) {
      if (errorCode(error) !== 'ENOENT') failures.push(`${file}: ${errorText(error)}`)
    }
  }
  return { files, failures }
}

export interface RecipeToWrite {
  readonly site: string
  readonly recipe: Recipe
  readonly siteGuide?: SiteGuide
}

export type WrittenRecipe =
  { readonly ok: true; readonly path: string } | { readonly ok: false; readonly message: string }

export async function writeUserRecipe(
  { site, recipe, siteGuide }: RecipeToWrite,
  dir: string,
  log: Logger,
): Promise<WrittenRecipe> {
  const folderName = siteFolderOf(site)
  if (!folderName) return { ok: false, message: `invalid site "${site}" (expected a host such as example.com)` }
  try {
    const folder = path.join(dir, folderName)
    await mkdir(folder, { recursive: true })
    const write = (name: string, value: unknown) =>
      atomicWriteFileSync(path.join(folder, name), `${JSON.stringify(value, null, 2)}\n`)
    write(RECIPE, recipe)
    if (siteGuide) write(GUIDE, siteGuide)
    return { ok: true, path: path.join(folder, RECIPE) }
  } catch (error) {
    log.warn('failed to write user recipe', { site, error: errorText(error) })
    return { ok: false, message: errorText(error) }
  }
}

/** A site as its host alone, which names no other folder. */
export function siteFolderOf(site: string): string | undefined {
  const address = /^https?:\/\//i.test(site) ? site.trim() : `https://${site.trim()}`
  // Parsing lowers the case and drops port and path: "Example.com:8080/a" gives "example.com". The
  // result becomes a folder name, so what does not parse turns into an empty host, which the
  // pattern below rejects.
  const host = URL.canParse(address) ? new URL(address).hostname.replace(/\.$/, '') : ''
  return /^[a-z\d](?:[a-z\d.-]{0,250}[a-z\d])?$/.test(host) && !host.includes('..') ? host : undefined
}
