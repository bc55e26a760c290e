import { detectSensitivePath } from '../../foundation/sensitivePaths'

/** What agents keep for one person alone, often with keys for their servers. */
const OWN_SETTINGS = /(?:^|\/)\.claude\/settings\.local\.json$/i

/**
 * Whether the path names keys or passwords. A review never reads or shows those. The rest of what a project has for agents
 * is code like any other: skills, hooks and settings run on other people's computers.
 */
export const isReviewSensitiveCredentialPath = (path: string): boolean =>
  detectSensitivePath(path) !== undefined || OWN_SETTINGS.test(path.replaceAll('\\', '/'))

/** A file that was renamed away from such a name still holds what it held. */
export const isSensitiveChange = ({ path, oldPath }: { readonly path: string; readonly oldPath?: string | null }) =>
  isReviewSensitiveCredentialPath(path) || (!!oldPath && isReviewSensitiveCredentialPath(oldPath))
