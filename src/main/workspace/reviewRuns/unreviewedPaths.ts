import { detectSensitivePath } from '../../foundation/sensitivePaths'

/** Whether the path names keys or passwords. A review never reads or shows those. */
export const isReviewSensitiveCredentialPath = (path: string): boolean =>
  detectSensitivePath(path, { excludeCredentialConfigDirs: true }) !== undefined

/** A file that was renamed away from such a name still holds what it held. */
export const isSensitiveChange = ({ path, oldPath }: { readonly path: string; readonly oldPath?: string | null }) =>
  isReviewSensitiveCredentialPath(path) || (!!oldPath && isReviewSensitiveCredentialPath(oldPath))
