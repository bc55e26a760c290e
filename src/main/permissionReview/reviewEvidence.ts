import { MAX_AUTO_REVIEW_ACTION_TEXT_CHARS } from './shell'
import type { ReviewedAction } from './types'

/** Why nobody but the user can judge an action; nothing when it says enough. */
export function missingReviewEvidence(action: ReviewedAction): string | undefined {
  const [text, missing] = evidenceOf(action) ?? []
  if (text === undefined) return undefined
  if (!text.trim()) return missing
  return text.length > MAX_AUTO_REVIEW_ACTION_TEXT_CHARS ? 'This is too long to be reviewed.' : undefined
}

function evidenceOf(action: ReviewedAction): readonly [text: string, missing: string] | undefined {
  switch (action.kind) {
    case 'exec':
      return [action.command, 'Command review needs concrete command text.']
    case 'file-write':
      return [action.path, 'File-write review needs a concrete destination path.']
    case 'network':
      return [action.target, 'Network review needs a concrete destination or query.']
    case 'other':
      return [action.description, 'Unknown actions cannot be reviewed without concrete action details.']
    default:
      return undefined
  }
}
