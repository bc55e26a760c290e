/*
 * Turns a warning about a branch comparison into a text for the user. The code of the warning
 * picks the translation and its other fields fill in the values, with an empty string or 0 for
 * absent ones.
 */
import type { BranchWarning } from '@marnu/maker-shared/channels'
import type { Translate } from '../../../texts'

/** What to tell about a comparison with another branch. */
export function branchMessage({ code, message, ...facts }: BranchWarning, t: Translate): string {
  switch (code) {
    case 'base-missing':
      return t('rightSidebar.review.branch.baseMissing', { base: facts.requestedBaseRef ?? '' })
    case 'merge-base-missing':
      return t('rightSidebar.review.branch.mergeBaseMissing')
    case 'too-many-files':
      return t('rightSidebar.review.branch.tooManyFiles', { count: facts.fileCount ?? 0, limit: facts.limit ?? 0 })
    case 'unborn':
      return t('rightSidebar.review.branch.unborn')
    case 'no-base-candidates':
      return t('rightSidebar.review.branch.noCandidatesDesc')
    // A code without a translation here shows the message that came with it.
    default:
      return message
  }
}
