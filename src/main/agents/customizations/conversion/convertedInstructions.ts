/*
 * Plans the copy of one agent's instructions file for the other, with its terms rewritten, unless
 * the target exists or a read fails.
 */
import { errorText } from '../../../foundation/errorCode'
import type { ProjectFiles } from './project'
import { rewriteTerms } from './terms'
import { type Conversion, type Direction, failed, skipped } from './types'

export function convertAgentsMd(
  project: ProjectFiles,
  { source, target, direction }: { readonly source: string; readonly target: string; readonly direction: Direction },
): Conversion {
  let text: string | null
  try {
    if (project.readText(target) !== null) return skipped('customizations.conversion.details.targetExists')
    text = project.readText(source)
  } catch (error) {
    return failed('customizations.conversion.details.sourceUnreadable', errorText(error))
  }
  const content = rewriteTerms(text ?? '', direction)
  const hasImports = direction === 'to-codex' && /(?:^|\s)@(?:~?\/|\.{1,2}\/)?[\w-][\w./-]*\.\w+/.test(content)
  return {
    files: [{ path: target, content, before: null, shown: content }],
    notes: hasImports ? [{ reason: 'imports', name: 'CLAUDE.md' }] : [],
    outcome: { status: 'success' },
  }
}
