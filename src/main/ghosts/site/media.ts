/*
 * Answers from the `media_refs` table which stored files a plug-in may show, and from the disk
 * whether they are there. The table gives only hashes, so the gallery finds the extension of each
 * by looking for a file under every known one, with `sizeOf` as the test.
 */
import { stat } from 'node:fs/promises'
import { type Blob, MEDIA_TYPES } from '@marnu/maker-shared/mediaAddress'
import type { OwnerWork } from '../../foundation/ownerWork'
import type { MediaStore } from '../../media'
import { MAX_GALLERY_ENTRIES } from './limits'

export interface GhostGalleryEntry extends Blob {
  readonly label: string
}

export type GhostMedia = ReturnType<typeof createGhostMedia>

/** Which files of the media store are a plug-in's to show: what it has made, and what it was given. */
export function createGhostMedia(owner: Pick<OwnerWork, 'db'>, files: Pick<MediaStore['files'], 'pathOf'>) {
  const sizeOf = (blob: Blob) =>
    stat(files.pathOf(blob)).then(
      (status) => (status.isFile() ? status.size : undefined),
      () => undefined, // it isn't there
    )

  // All extensions are tried at once, but the order of `MEDIA_TYPES` decides if several files
  // exist for one hash.
  async function findExtension(hash: string): Promise<string | undefined> {
    const sizes = await Promise.all(Object.keys(MEDIA_TYPES).map(async (ext) => [ext, await sizeOf({ hash, ext })]))
    return sizes.find(([, size]) => size !== undefined)?.[0] as string | undefined
  }

  return {
    sizeOf,
    async mayShow(ghostKey: string, hash: string): Promise<boolean> {
      const row = await owner.db.queryOne(
        `SELECT 1 FROM media_refs WHERE hash = ? AND ((origin_kind = 'ghost' AND origin_id = ?)
         OR (ref_kind IN ('ghost-gallery', 'ghost-grant', 'ghost-tool-grant', 'ghost-deposit') AND ref_id = ?)) LIMIT 1`,
        [hash, ghostKey, ghostKey],
      )
      return row !== undefined
    },
    /** The newest ones first. */
    async gallery(ghostKey: string): Promise<readonly GhostGalleryEntry[]> {
      // The limit applies to rows, before those without a file are dropped, so the result can be
      // shorter than the limit although older entries exist.
      const rows = await owner.db.query<{ readonly hash: string; readonly label: string | null }>(
        `SELECT hash, label FROM media_refs WHERE ref_kind = 'ghost-gallery' AND ref_id = ?
         ORDER BY created_at DESC, rowid DESC LIMIT ?`,
        [ghostKey, MAX_GALLERY_ENTRIES],
      )
      const entries: GhostGalleryEntry[] = []
      for (const { hash, label } of rows) {
        const ext = await findExtension(hash)
        if (ext) entries.push({ hash, ext, label: label ?? '' })
      }
      return entries
    },
  }
}
