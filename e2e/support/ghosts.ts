/*
 * Puts plug-ins into a test's home folder before the app starts there. Packing writes the manifest
 * and the files into one archive in that home. Installing packs first, then hands the archive to
 * the app's own installation code.
 */
import fs from 'node:fs'
import path from 'node:path'
import type { GhostManifest } from '@marnu/maker-shared/ghosts/manifest'
import { dataOwnerStorageKey } from '../../src/main/foundation/ownerStorageKey'
import { zip } from '../../src/main/foundation/zip'
import { createGhostInstallations } from '../../src/main/ghosts/installed'

const log = { debug() {}, info() {}, warn() {}, error() {}, fatal() {} }

type GivenManifest = Partial<GhostManifest> & Pick<GhostManifest, 'id' | 'name'>
type Files = Readonly<Record<string, string>>

/** Makes one file of a plug-in, as users get it. */
export async function packGhost(home: string, manifest: GivenManifest, files: Files): Promise<string> {
  const file = path.join(home, `${manifest.id}.marnu`)
  // The manifest comes after the defaults, so it can set its own version. A `ghost.json` among the
  // files would replace the whole manifest.
  const all = { 'ghost.json': JSON.stringify({ schemaVersion: 3, version: '1.0.0', ...manifest }), ...files }
  fs.writeFileSync(file, await zip(Object.entries(all).map(([name, content]) => ({ name, content }))))
  return file
}

/** Installs a plug-in for the next start, as if its user had agreed to all that it wants. */
export async function installGhost(home: string, manifest: GivenManifest, files: Files): Promise<string> {
  const file = await packGhost(home, manifest, files)
  // This is the folder of the `local` owner below `data`, which the app gets as its data folder
  // when it starts with this home.
  const ghosts = await createGhostInstallations({
    ownerDir: path.join(home, 'data/owners', dataOwnerStorageKey('local')),
    ...{ language: () => 'en', stop: async () => {}, removeData: async () => {}, log },
  })
  // The prompt answers yes at once, so no dialog is needed.
  const { key } = await ghosts.install(await ghosts.open(file), {
    ...{ enable: true, origin: 'local-file' },
    consent: { mode: 'prompt', initiator: 'user', origin: 'local-file', prompt: async () => true },
  })
  await ghosts.dispose()
  return key
}
