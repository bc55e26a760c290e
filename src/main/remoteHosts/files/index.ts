/*
 * Serves the file requests of pages: listing, looking up and making folders on a host, and saving
 * a file from it here. Each request checks its arguments, gets a connected host from the pool and
 * hands the work to the SFTP functions or the download. Saves run through the page transfers,
 * which supply the signal and progress and can cancel them.
 */
import path from 'node:path'
import { remoteSshFileChannels } from '@marnu/maker-shared/channels'
import type { SFTPWrapper } from 'ssh2'
import type { Shell } from '../../../shell/types'
import { requireString } from '../../foundation/arguments'
import { createPageTransfers } from '../../foundation/pageTransfers'
import type { Router } from '../../foundation/router'
import { safeFileName } from '../../foundation/safeFileName'
import type { SshPool } from '../types'
import { downloadRemoteFile } from './download'
import { listRemoteDir, mkdirPRemote, statRemotePath, withFiles } from './remoteFiles'

export interface HostFileOptions {
  readonly router: Pick<Router, 'serve' | 'push'>
  readonly shell: Pick<Shell, 'dialogs'> & { readonly paths: Pick<Shell['paths'], 'downloads'> }
  readonly pool: Pick<SshPool, 'connect'>
}

/** Pages look through the files of hosts, and save some here. */
export function serveHostFiles({ router, shell, pool }: HostFileOptions) {
  const { downloads } = remoteSshFileChannels.remoteSsh
  const ordered = createPageTransfers((progress) => router.push(downloads.onProgress, progress))
  const hostOf = (id: unknown) => pool.connect(requireString(id, 'id', { maxLength: 256 }))
  const onHost =
    <T>(work: (files: SFTPWrapper, place: string) => Promise<T>) =>
    async (_caller: unknown, id: unknown, place: unknown) => {
      // Checked before hostOf, so a bad path never causes a connection.
      const wanted = requirePlace(place)
      return withFiles(await hostOf(id), (files) => work(files, wanted))
    }
  const stop = router.serve(remoteSshFileChannels, {
    remoteSsh: {
      listRemoteDir: onHost(listRemoteDir),
      statRemotePath: onHost(statRemotePath),
      mkdirPRemote: onHost(mkdirPRemote),
      downloads: {
        save: (caller, transferId, id, place) =>
          ordered.run(caller, transferId, 'download', async (watch, parent) => {
            const source = requirePlace(place)
            // Connects before the dialog opens, so nobody picks a place for a file whose host
            // can't be reached.
            const host = await hostOf(id)
            // The host's path is split by POSIX rules whatever system runs here. A path such as
            // "/" has no last part and becomes "file".
            const name = safeFileName(path.posix.basename(source)) || 'file'
            const target = await shell.dialogs.saveFile({ defaultPath: path.join(shell.paths.downloads, name), parent })
            // When the dialog gives no target, nothing is fetched and the answer carries that
            // empty result.
            if (target) await downloadRemoteFile(host, source, target, watch)
            return { path: target }
          }),
        cancel: ordered.cancel,
      },
    },
  })
  return {
    dispose() {
      stop()
      ordered.dispose()
    },
  }
}

const requirePlace = (value: unknown) => requireString(value, 'path', { maxLength: 4096 })
