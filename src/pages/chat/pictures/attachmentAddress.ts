import { shownAddressOf, storedAddressOf } from '@marnu/maker-shared/mediaAddress'
import type { ComposerAttachment } from '../../stores/composerDrafts'

/** Where the page finds an attached file that it can show or play. */
export const attachmentAddress = ({ path, url }: Pick<ComposerAttachment, 'path' | 'url'>): string | undefined =>
  shownAddressOf(url ?? storedAddressOf(path))
