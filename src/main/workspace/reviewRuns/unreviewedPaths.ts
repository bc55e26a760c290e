import { isReviewSensitiveCredentialPath } from '../../foundation/sensitivePaths'

/** A file that was renamed away from such a name still holds what it held. */
export const isSensitiveChange = ({ path, oldPath }: { readonly path: string; readonly oldPath?: string | null }) =>
  isReviewSensitiveCredentialPath(path) || (!!oldPath && isReviewSensitiveCredentialPath(oldPath))
