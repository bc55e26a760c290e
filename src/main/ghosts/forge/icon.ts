/*
 * Turns a picture into the icon of a plug-in, writes it into the folder and sees to it that the
 * manifest names it. The picture is converted and the manifest parsed before the first write, so a
 * failure in either leaves the folder as it was.
 */
import fs from 'node:fs/promises'
import path from 'node:path'
import { openWorkspaceRoot } from '@marnu/host-files/boundary'
import { readBoundedFileFollowLinks } from '@marnu/host-files/boundedReads'
import { writeFileInRoot } from '@marnu/host-files/rootFiles'
import { parseJsonRecord, textOf } from '@marnu/maker-shared/records'
import { GhostInstallError, MANIFEST_FILE } from '../packages'

const ICON = 'assets/icon.png'
const MAX_SOURCE_BYTES = 50 * 1024 * 1024

/** Makes a picture the icon of a plug-in, in its folder: what is packed is just what lies there. */
export async function putIcon(
  folder: string,
  rootDir: string,
  source: string,
  toIcon: (picture: Uint8Array) => Promise<Uint8Array | undefined>,
): Promise<void> {
  const picture = await readBoundedFileFollowLinks(source, MAX_SOURCE_BYTES, { containWithin: rootDir })
  const icon = picture && (await toIcon(picture))
  if (!icon) {
    throw new GhostInstallError(
      'file-invalid',
      `no icon could be made of ${source}: draw ${ICON} and name it as "icon"`,
    )
  }
  const manifest = parseJsonRecord(await fs.readFile(path.join(folder, MANIFEST_FILE), 'utf8'))
  if (!manifest) throw new GhostInstallError('file-invalid', `${MANIFEST_FILE} is no JSON`)
  // Opened on the session's root, not on the plug-in's folder, so names are made relative to it:
  // "mine/assets/icon.png".
  const root = await openWorkspaceRoot(rootDir)
  const write = (name: string, data: string | Uint8Array) =>
    writeFileInRoot(root, { relativePath: path.join(path.relative(rootDir, folder), name), data, mode: 0o644 })
  const named = textOf(manifest.icon)
  // An icon already named is replaced in place if it is a plain relative PNG path such as
  // "art/logo.png". "../x.png" and "logo.svg" don't match; they give way to the default name.
  const isOurs = named !== undefined && /^[\w-][\w.-]*(?:\/[\w-][\w.-]*)*\.png$/i.test(named)
  await write(isOurs ? named : ICON, icon)
  // The manifest comes second, so it never points to an icon that is not yet written.
  if (!isOurs) await write(MANIFEST_FILE, `${JSON.stringify({ ...manifest, icon: ICON }, null, 2)}\n`)
}
