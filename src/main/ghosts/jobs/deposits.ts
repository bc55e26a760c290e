import { randomUUID } from 'node:crypto'
import { readBoundedFileFollowLinks } from '@marnu/host-files/boundedReads'
import { type Blob, blobUrl, parseBlobUrl, SERVED_MEDIA_PREFIX } from '@marnu/maker-shared/mediaAddress'
import { createKeyedQueue } from '@marnu/maker-shared/workQueue'
import { imageMediaType } from '@marnu/model-bridges/images/sizes'
import type { OwnerWork } from '../../foundation/ownerWork'
import { repeatAfterLoss } from '../../localDb'
import type { MediaFiles, ReferencePicture } from '../../media/types'
import { createGhostMedia } from '../site/media'
import { MAX_DEPOSITED_BYTES } from './limits'

const MAX_PICTURE_BYTES = 50_000_000

/** A file of the media store as a plug-in knows it. */
interface KeptMedia {
  readonly hash: string
  /** On its own site. */
  readonly url: string
  /** For cards and for what it answers agents. */
  readonly address: string
}

const tellMedia = (blob: Blob): KeptMedia => ({
  ...{ hash: blob.hash, url: `${SERVED_MEDIA_PREFIX}${blob.hash}${blob.ext}`, address: blobUrl(blob) },
})

export type GhostDeposits = ReturnType<typeof createGhostDeposits>

/** What plug-ins keep in the media store. A reference for each keeps the file there, and lets the plug-in show it. */
export function createGhostDeposits(owner: Pick<OwnerWork, 'db'>, files: Pick<MediaFiles, 'keep' | 'pathOf'>) {
  const shown = createGhostMedia(owner, files)
  const inTurn = createKeyedQueue()

  async function usageOf(ghostKey: string): Promise<number> {
    const row = await owner.db.queryOne<{ readonly bytes: number }>(
      `SELECT coalesce(sum(bytes), 0) AS bytes FROM media_blobs
       WHERE hash IN (SELECT hash FROM media_refs WHERE ref_kind = 'ghost-deposit' AND ref_id = ?)`,
      [ghostKey],
    )
    return row?.bytes ?? 0
  }

  /** Once for each file, however often it comes. */
  async function refer(kind: 'ghost-deposit' | 'ghost-gallery', ghostKey: string, hash: string, label: string) {
    const id = randomUUID()
    const add = () =>
      owner.db.exec(
        `INSERT INTO media_refs (id, hash, ref_kind, ref_id, origin_kind, origin_id, label, created_at)
         SELECT ?, ?, ?, ?, 'ghost', ?, ?, ?
         WHERE NOT EXISTS (SELECT 1 FROM media_refs WHERE hash = ? AND ref_kind = ? AND ref_id = ?)`,
        [id, hash, kind, ghostKey, ghostKey, label, Date.now(), hash, kind, ghostKey],
      )
    await repeatAfterLoss(add)
  }

  return {
    usageOf,
    /** Null when there is no room for it. Fails for what is neither picture, film nor sound. */
    deposit: (ghostKey: string, bytes: Uint8Array, mimeType: string, label: string): Promise<KeptMedia | null> =>
      inTurn(ghostKey, async () => {
        if ((await usageOf(ghostKey)) + bytes.length > MAX_DEPOSITED_BYTES) return null
        const { url } = await files.keep(bytes, mimeType)
        const blob = parseBlobUrl(url)
        if (!blob) throw new Error(`not an address of the media store: ${url}`)
        const { hash, ext } = blob
        const note = () =>
          owner.db.exec(
            'INSERT OR IGNORE INTO media_blobs (hash, ext, bytes, created_at, last_access_at) VALUES (?, ?, ?, ?, ?)',
            [...[hash, ext, bytes.length, Date.now(), Date.now()]],
          )
        await repeatAfterLoss(note)
        await refer('ghost-deposit', ghostKey, hash, label)
        return tellMedia(blob)
      }),
    /** False when it holds no such file. The file itself goes once nothing names it any more. */
    async release(ghostKey: string, hash: string): Promise<boolean> {
      const { changes } = await owner.db.exec(
        "DELETE FROM media_refs WHERE hash = ? AND ref_kind = 'ghost-deposit' AND ref_id = ?",
        [hash, ghostKey],
      )
      return changes > 0
    },
    /** What a model has made for it. */
    async addMade(ghostKey: string, address: string, label: string): Promise<KeptMedia> {
      const blob = parseBlobUrl(address)
      if (!blob) throw new Error(`not an address of the media store: ${address}`)
      await refer('ghost-gallery', ghostKey, blob.hash, label)
      return tellMedia(blob)
    },
    /** A picture that the plug-in may show, by its address there. Undefined for every other. */
    async readPicture(ghostKey: string, address: string): Promise<ReferencePicture | undefined> {
      const name = address.slice(address.lastIndexOf('/') + 1)
      const blob = parseBlobUrl(`marnu-media://blobs/${name}`)
      if (!blob || !(await shown.mayShow(ghostKey, blob.hash))) return undefined
      const bytes = await readBoundedFileFollowLinks(files.pathOf(blob), MAX_PICTURE_BYTES).catch(() => null)
      const mimeType = bytes && imageMediaType(bytes)
      return bytes && mimeType ? { bytes, mimeType } : undefined
    },
    async forget(ghostKey: string): Promise<void> {
      await owner.db.exec("DELETE FROM media_refs WHERE ref_kind LIKE 'ghost-%' AND ref_id = ?", [ghostKey])
    },
  }
}
