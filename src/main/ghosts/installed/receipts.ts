import fs from 'node:fs/promises'
import path from 'node:path'
import { readBoundedFileNoFollowSync } from '@marnu/host-files/boundedReads'
import { replaceFileDurably, syncFolder } from '@marnu/host-files/durableFiles'
import { isReachable } from '@marnu/host-files/isReachable'
import { ghostKeyOf } from '@marnu/maker-shared/ghosts/identity'
import type { GhostManifest } from '@marnu/maker-shared/ghosts/manifest'
import type { GhostInstallOrigin } from '@marnu/maker-shared/ghosts/permissions'
import type { GhostTrust } from '@marnu/maker-shared/ghosts/types'
import { parseJson } from '@marnu/maker-shared/records'
import * as z from 'zod'
import { errorCode } from '../../foundation/errorCode'
import type { GhostLocale } from '../manifest/locales'
import { validateGhostManifest } from '../manifest/validate'
import { GhostInstallError } from '../packages/installError'

const VERSION = 1
const MAX_BYTES = 4 * 1024 * 1024

/** What the user has agreed to. A plug-in runs with just this, whatever lies in its folder. */
export interface GhostInstallReceipt {
  readonly schemaVersion: typeof VERSION
  /** Another one for each approval. */
  readonly revision: string
  readonly namespace: string | null
  readonly manifest: GhostManifest
  /** By the paths of their files. */
  readonly localeResources: Readonly<Record<string, GhostLocale>>
  readonly enabled: boolean
  readonly trust: GhostTrust
  readonly skillContentSha256: Readonly<Record<string, string>>
  readonly packageSha256: string
  readonly installOrigin: GhostInstallOrigin
  readonly taskCapabilityApproved?: boolean
  readonly iconDataUrl?: string
}

const receipt = z.object({
  schemaVersion: z.literal(VERSION),
  revision: z.uuid(),
  namespace: z.string().nullable(),
  manifest: z.unknown(),
  localeResources: z.record(
    z.string(),
    z.custom<GhostLocale>((value) => typeof value === 'object'),
  ),
  enabled: z.boolean(),
  trust: z.custom<GhostTrust>((value) => typeof value === 'object'),
  skillContentSha256: z.record(z.string(), z.string()),
  packageSha256: z.string(),
  installOrigin: z.enum(['market', 'custom-market', 'local-file', 'agent-forge', 'builtin']),
  taskCapabilityApproved: z.boolean().optional(),
  iconDataUrl: z.string().startsWith('data:image/').optional(),
})

export type Receipts = ReturnType<typeof createReceipts>

/** A file for each installed plug-in, named by its key. */
export function createReceipts(folder: string) {
  const fileOf = (key: string) => path.join(folder, `${key}.json`)
  return {
    keys: async () => {
      const names = await fs.readdir(folder).catch((error) => {
        if (errorCode(error) === 'ENOENT') return []
        throw error
      })
      return names.filter((name) => name.endsWith('.json')).map((name) => name.slice(0, -'.json'.length))
    },
    /** Null when there is none. One that can't be read is no approval, and fails with the reason. */
    read(key: string): GhostInstallReceipt | null {
      let bytes: Buffer | null
      try {
        bytes = readBoundedFileNoFollowSync(fileOf(key), MAX_BYTES)
      } catch (error) {
        if (errorCode(error) === 'ENOENT') return null
        throw error
      }
      const read = receipt.safeParse(bytes && parseJson(bytes.toString('utf8')))
      if (!read.success) throw new Error(`the receipt of ${key} can't be read: ${read.error.issues[0]?.message}`)
      const checked = validateGhostManifest(read.data.manifest)
      if (!checked.ok) throw new Error(`the receipt of ${key} can't be read: ${checked.reason}`)
      // A copy of another one, such as programs make that keep folders in step.
      const own = ghostKeyOf({ namespace: read.data.namespace, ghostId: checked.manifest.id })
      if (own !== key) throw new Error(`the receipt of ${key} is that of ${own}`)
      return { ...read.data, manifest: checked.manifest }
    },
    isThere: (key: string) => isReachable(fileOf(key)),
    async write(key: string, value: GhostInstallReceipt): Promise<void> {
      const text = `${JSON.stringify(value)}\n`
      // The next start would not read it, and the plug-in would be gone.
      if (Buffer.byteLength(text) > MAX_BYTES) throw new GhostInstallError('file-invalid', 'its texts are too long')
      await fs.mkdir(folder, { recursive: true })
      await replaceFileDurably(fileOf(key), text)
      await syncFolder(folder)
    },
    async remove(key: string): Promise<void> {
      await fs.rm(fileOf(key), { force: true })
      await syncFolder(folder).catch(() => {}) // there never was one
    },
  }
}
