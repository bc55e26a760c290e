import { MEDIA_TYPES, parseBlobUrl } from '@marnu/maker-shared/mediaAddress'
import { errorText } from '../../foundation/errorCode'
import type { MediaFiles } from '../mediaStore'
import { MediaInvocationError } from './failures'
import type { GuideMediaKind } from './guides/types'
import type { MadeMedium } from './invocations/results'

/** Puts what a model has made into the media store. Its bytes have to be what was asked for. */
export async function keepMedium(
  files: Pick<MediaFiles, 'keep'>,
  { bytes, mimeType }: { readonly bytes: Buffer; readonly mimeType: string },
  kind: GuideMediaKind,
): Promise<MadeMedium> {
  const invalid = () => new MediaInvocationError('MEDIA_RESULT_INVALID', '上游返回的数据不是有效的媒体文件')
  if (!bytes.length) throw invalid()
  const { url } = await files.keep(bytes, mimeType).catch((error) => {
    // Everything else, such as a full disk, says nothing of the bytes.
    throw /unsupported media type/.test(errorText(error)) ? invalid() : error
  })
  const stored = MEDIA_TYPES[parseBlobUrl(url)?.ext ?? ''] ?? ''
  if (!stored.startsWith(`${kind}/`)) throw invalid()
  return { kind, url, mimeType: stored }
}
