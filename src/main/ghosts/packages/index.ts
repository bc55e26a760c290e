/*
 * Reads a plug-in from a packed file or from a folder and checks it before anything is installed.
 * Both ways end in `checkPackage`, which works on a list of files in memory: it validates the
 * manifest first, then the files that it names, its locales, its skills and its icon. The first
 * fault ends the reading with a `GhostInstallError`. Nothing is written here; the `GhostPackage`
 * that comes out carries the very bytes that were checked.
 */
import { createHash } from 'node:crypto'
import fs from 'node:fs/promises'
import path from 'node:path'
import { readBoundedFileFollowLinks } from '@marnu/host-files/boundedReads'
import type { GhostManifest } from '@marnu/maker-shared/ghosts/manifest'
import { parseJson } from '@marnu/maker-shared/records'
import { ArchiveError, listArchivedFiles } from '../../foundation/archivedFiles'
import { errorText } from '../../foundation/errorCode'
import { parseFrontmatter } from '../../foundation/frontMatter'
import { type GhostLocale, validateGhostLocale } from '../manifest/locales'
import { validateGhostManifest } from '../manifest/validate'
import { hashGhostContent } from './contentHash'
import { GhostInstallError } from './installError'

export { GhostInstallError } from './installError'

/**
 * Holds for the packed file, for what is unpacked from it, and for the sum of the files in a
 * folder.
 */
export const MAX_BYTES = 50 * 1024 * 1024
export const MAX_FILES = 2000
const MAX_MANIFEST_BYTES = 512 * 1024
const MAX_LOCALE_BYTES = 256 * 1024
const MAX_ICON_BYTES = 256 * 1024
/** Runs in a page that nobody sees. */
export const LOGIC_FILE = 'main.js'
export const MANIFEST_FILE = 'ghost.json'
/**
 * Keys are in lower case with the dot, as `readIcon` looks them up.
 */
const ICON_TYPES: Readonly<Record<string, string>> = {
  '.png': 'image/png',
  '.jpg': 'image/jpeg',
  '.jpeg': 'image/jpeg',
  '.webp': 'image/webp',
  '.gif': 'image/gif',
  '.svg': 'image/svg+xml',
}

export interface PackagedFile {
  /** Within the package, with "/". */
  readonly path: string
  /**
   * Kept in memory, so that what was checked and what is used later can't differ.
   */
  readonly bytes: Buffer
  readonly isExecutable: boolean
}

/** A plug-in as somebody has packed it, read and checked as a whole. What is installed is just this. */
export interface GhostPackage {
  readonly manifest: GhostManifest
  /**
   * Of the archive's bytes, or for a folder of its paths and contents. The same plug-in thus has
   * different values packed and unpacked.
   */
  readonly packageSha256: string
  readonly files: readonly PackagedFile[]
  /** By the paths of their files. */
  readonly locales: Readonly<Record<string, GhostLocale>>
  readonly iconDataUrl?: string
  /** Of each skill's folder. */
  readonly skillContentSha256: Readonly<Record<string, string>>
}

/** Reads a package. What is wrong with it is told by a `GhostInstallError`. */
export async function openGhostPackage(file: string): Promise<GhostPackage> {
  // Whatever makes `stat` fail counts as not found.
  const stats = await fs.stat(file).catch(() => undefined)
  if (!stats?.isFile()) throw new GhostInstallError('source-not-found', `there is no package at ${file}`)
  // Before the file is read, so that an oversized one never gets into memory.
  if (stats.size > MAX_BYTES) throw new GhostInstallError('file-invalid', 'the package is too large')
  const archive = await fs.readFile(file)
  const packageSha256 = createHash('sha256').update(archive).digest('hex')
  try {
    const listed = listArchivedFiles(archive, { maxBytes: MAX_BYTES, maxFiles: MAX_FILES, isLeftover })
    const files: PackagedFile[] = []
    // One after another, in the order of the list.
    for (const entry of listed) files.push(await entry.read())
    return checkPackage(withoutOuterFolder(files), packageSha256)
  } catch (error) {
    // Callers need to know only one kind of error for a bad package. Others, such as a failing
    // disk, go on unchanged.
    if (error instanceof ArchiveError) throw new GhostInstallError('file-invalid', error.message)
    throw error
  }
}

/** Reads a plug-in that lies in a folder. Links, hidden files and what was packed of it are no part of it. */
export async function openGhostFolder(folder: string): Promise<GhostPackage> {
  const files: PackagedFile[] = []
  // What the whole walk may still read, not each folder: after a file of 20 MB, 30 MB are left for
  // the rest.
  let left = MAX_BYTES
  const look = async (at: string): Promise<void> => {
    const entries = await fs.readdir(path.join(folder, at), { withFileTypes: true })
    for (const entry of entries) {
      // Joined with "/" on every platform, since the manifest's names are compared with these
      // paths.
      const name = at ? `${at}/${entry.name}` : entry.name
      // Comes before the look at the kind, so that a hidden link is skipped and does not end the
      // reading.
      if (entry.name.startsWith('.') || entry.name.endsWith('.marnu')) continue
      if (entry.isDirectory()) {
        await look(name)
        continue
      }
      // A link counts as neither here, because `readdir` tells of the link itself and not of its
      // target.
      if (!entry.isFile()) throw new GhostInstallError('file-invalid', `neither a file nor a folder: ${name}`)
      const place = path.join(folder, name)
      // Whoever writes there can put a link in the place of what was just a file.
      const bytes = await readBoundedFileFollowLinks(place, left, { containWithin: folder })
      // Asked before the file is added: 2000 files are fine, the next one is refused. An empty
      // file is no fault, as an empty buffer is still truthy.
      if (!bytes || files.length === MAX_FILES) {
        throw new GhostInstallError('file-invalid', `the plug-in is too large, or no file of it: ${name}`)
      }
      left -= bytes.length
      // The owner's right to execute.
      files.push({ path: name, bytes, isExecutable: ((await fs.stat(place)).mode & 0o100) !== 0 })
    }
  }
  await look('')
  // `readdir` promises no order, but the hash sorts by path, so it stays the same.
  return checkPackage(files, hashGhostContent(files))
}

/** Hidden files, but no way out of the package. */
const isLeftover = (name: string) => /(?:^|\/)(?:__MACOSX\/|\.(?!\.?(?:\/|$)))/.test(name)

/** Some programs pack the folder, others what lies in it. */
function withoutOuterFolder(files: readonly PackagedFile[]): readonly PackagedFile[] {
  // A manifest at the top means that there is no outer folder, even if all else lies in one.
  if (files.some(({ path }) => path === MANIFEST_FILE)) return files
  // From `probe/ghost.json` this takes `probe/`, and the file becomes `ghost.json`. Only one level
  // is taken off. An empty list stays empty, and `checkPackage` then reports the missing manifest.
  const outer = `${files[0]?.path.split('/')[0]}/`
  if (!files.every(({ path }) => path.startsWith(outer))) return files
  return files.map((file) => ({ ...file, path: file.path.slice(outer.length) }))
}

/**
 * The order matters: everything after the manifest relies on its having been validated.
 */
function checkPackage(files: readonly PackagedFile[], packageSha256: string): GhostPackage {
  const byPath = new Map(files.map((file) => [file.path, file]))
  const readJson = (name: string, maxBytes: number) => {
    const bytes = byPath.get(name)?.bytes
    if (!bytes) throw new GhostInstallError('file-invalid', `${name} is missing`)
    // Measured before parsing, so that a huge file is never parsed.
    if (bytes.length > maxBytes) throw new GhostInstallError('file-invalid', `${name} is too large`)
    const value = parseJson(bytes.toString('utf8'))
    // Only `undefined` means unreadable. A valid `null` goes on to the validator.
    if (value === undefined) throw new GhostInstallError('file-invalid', `${name} is no JSON`)
    return value
  }
  const checked = validateGhostManifest(readJson(MANIFEST_FILE, MAX_MANIFEST_BYTES))
  if (!checked.ok) throw new GhostInstallError('file-invalid', `${MANIFEST_FILE}: ${checked.reason}`)
  const { manifest } = checked
  // Locales and skills are not in this list: they are missed when they are read below.
  const missing = filesOf(manifest).find((name) => !byPath.has(name))
  if (missing) throw new GhostInstallError('file-invalid', `${missing} is missing, which ${MANIFEST_FILE} names`)

  // Keyed by file and not by language, so two languages that share a file share one entry.
  const locales = Object.values(manifest.locales ?? {}).map((name) => {
    const read = validateGhostLocale(readJson(name, MAX_LOCALE_BYTES), manifest)
    if (!read.ok) throw new GhostInstallError('file-invalid', `${name}: ${read.reason}`)
    return [name, read.locale] as const
  })
  const skills = (manifest.skill?.items ?? []).map((skill) => {
    // The slash keeps `skills/ab` out of `skills/a`.
    const inside = files.filter(({ path }) => path.startsWith(`${skill.dir}/`))
    // Paths start at the skill's folder: with `skills/a`, nine characters go and
    // `skills/a/SKILL.md` becomes `SKILL.md`. So the hash does not change when the folder is moved
    // or renamed.
    const own = inside.map(({ path, bytes }) => ({ path: path.slice(skill.dir.length + 1), bytes }))
    const text = own.find(({ path }) => path === 'SKILL.md')?.bytes.toString('utf8')
    const fault = text === undefined ? 'SKILL.md is missing' : checkSkillMdConsistency(text, skill)
    if (fault) throw new GhostInstallError('file-invalid', `${skill.dir}: ${fault}`)
    return [skill.dir, hashGhostContent(own)] as const
  })
  const iconDataUrl = manifest.icon && readIcon(manifest.icon, byPath.get(manifest.icon)?.bytes)
  return {
    ...{ manifest, packageSha256, files, locales: Object.fromEntries(locales) },
    ...(iconDataUrl && { iconDataUrl }),
    skillContentSha256: Object.fromEntries(skills),
  }
}

/** What the manifest leads to. Tools and events need the logic that answers them. */
const filesOf = ({ tools, subscribe, mainView, panel, settingsHtml, icon, node }: GhostManifest): readonly string[] =>
  [
    ...(tools?.length || subscribe ? [LOGIC_FILE] : []),
    ...[mainView?.html, panel?.html, settingsHtml, icon, node?.entry],
    ...(node?.secretBindings ?? []).map(({ entry }) => entry),
  ].filter((name) => name !== undefined)

function readIcon(name: string, bytes: Buffer | undefined): string | undefined {
  // Goes by the ending alone, in any case: `logo.PNG` is `image/png`. The content is not looked
  // at.
  const type = ICON_TYPES[path.extname(name).toLowerCase()]
  if (!type || !bytes || bytes.length > MAX_ICON_BYTES) {
    throw new GhostInstallError('file-invalid', `${name}: an icon is a picture of at most ${MAX_ICON_BYTES / 1024} KB`)
  }
  // Base64 takes four characters for three bytes, so the largest icon becomes about 350,000
  // characters.
  return `data:${type};base64,${bytes.toString('base64')}`
}

/** The user reads of a skill in the plug-in's details, agents in its file: both must say the same. */
export function checkSkillMdConsistency(
  text: string,
  declared: { readonly name: string; readonly description: string },
): string | null {
  // Returns `null` if both agree, else a message for the user. The name is compared first, so of
  // two differences only that one is told.
  const { frontmatter, parseError } = parseFrontmatter(text)
  if (parseError || !frontmatter) return 'SKILL.md frontmatter 无法解析(YAML 语法错误)'
  // What is missing or no text becomes empty. Only the file's side is trimmed: a declared name
  // with a space at its end never matches.
  const [name, description] = [frontmatter.name, frontmatter.description].map((value) =>
    typeof value === 'string' ? value.trim() : '',
  )
  const mustAgree = '不一致(插件详情展示的必须就是 Agent 读到的)'
  if (name !== declared.name) {
    return `SKILL.md frontmatter name ${JSON.stringify(name)} 与清单声明 ${JSON.stringify(declared.name)} ${mustAgree}`
  }
  // Unlike the name, the two descriptions are not repeated in the message.
  return description === declared.description ? null : `SKILL.md frontmatter description 与清单声明${mustAgree}`
}

/** For logs and answers of what went wrong on the way. */
export const reasonOf = (error: unknown): string =>
  error instanceof GhostInstallError ? error.reason : errorText(error)
