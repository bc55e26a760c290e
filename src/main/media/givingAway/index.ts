/*
 * Serves two requests for pictures: copying one to the clipboard and saving one to a file. Both
 * pass the bytes through `requirePicture` before anything else is done with them. Saving only
 * suggests a name; the path written to is the one the dialog returns.
 */
import fs from 'node:fs/promises'
import path from 'node:path'
import { mediaChannels } from '@marnu/maker-shared/channels'
import { throwIpcError } from '@marnu/maker-shared/ipcErrors'
import type { Shell } from '../../../shell/types'
import { requireObject, requireString } from '../../foundation/arguments'
import { assertTrustedAppRendererEvent, type Router } from '../../foundation/router'
import { MAX_KEPT_BYTES } from '../limits'
import { sniffMediaMime } from '../sniffMediaMime'

interface PictureRequestOptions {
  readonly router: Pick<Router, 'serve'>
  readonly shell: Pick<Shell, 'clipboard' | 'dialogs'> & { readonly paths: Pick<Shell['paths'], 'downloads'> }
}

/** Pictures that leave the app: to the clipboard, or into a file that the user names. */
export function servePictureRequests({ router, shell }: PictureRequestOptions) {
  const stop = router.serve(mediaChannels.pictures, {
    async copy(_caller, png) {
      const bytes = requirePicture(png)
      // The type is judged by the bytes themselves, as the request carries no type for them.
      if (sniffMediaMime(bytes) !== 'image/png') throwIpcError('INVALID_PARAMS', 'the clipboard takes a PNG')
      await shell.clipboard.writePng(bytes)
    },
    async save(caller, picture) {
      assertTrustedAppRendererEvent(caller)
      const { name, data } = requireObject(picture, 'picture')
      const bytes = requirePicture(data)
      // Outside Windows `path.basename` splits only at `/`, so backslashes are turned first:
      // `..\x\a.png` becomes `a.png`.
      const suggested = path.basename(requireString(name, 'name', { maxLength: 255 }).replaceAll('\\', '/'))
      const target = await shell.dialogs.saveFile({
        defaultPath: path.join(shell.paths.downloads, suggested),
        parent: caller.window,
      })
      // Without a chosen path nothing is written, and the caller learns it from `false`, not from
      // an error.
      if (!target) return false
      await fs.writeFile(target, bytes)
      return true
    },
  })
  return { dispose: stop }
}

function requirePicture(value: unknown): Uint8Array {
  // Empty bytes are refused, and exactly `MAX_KEPT_BYTES` is still allowed. A `Buffer` passes too,
  // being a `Uint8Array`.
  const isPicture = value instanceof Uint8Array && value.length > 0 && value.length <= MAX_KEPT_BYTES
  return isPicture ? value : throwIpcError('INVALID_PARAMS', 'a picture must be bytes, and not too many')
}
