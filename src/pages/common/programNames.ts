import type { FolderProgram, FolderTrustRequest } from '@marnu/maker-shared/interactions'
import type { Translate } from '../texts'
import { visibleText } from './visibleText'

/** What a folder brings along, in words. The command itself stands beside them. */
export function programName(t: Translate, { kind, name }: Pick<FolderProgram, 'kind' | 'name'>): string {
  if (kind === 'permission_rule' && name === 'allow') return t('chat.folderTrust.allow')
  if (kind === 'permission_rule' && name === 'additionalDirectories') return t('chat.folderTrust.directory')
  return t(`chat.folderTrust.${kind}`, { name: visibleText(name) })
}

/** What the user is asked about a folder. */
export function folderQuestion(t: Translate, request: FolderTrustRequest): string {
  if (!hasPrograms(request)) return t('chat.folderTrust.bringsInstructions')
  return t(request.hasChanged ? 'chat.folderTrust.changed' : 'chat.folderTrust.title')
}

/** Not all that a folder brings along runs. */
export const hasPrograms = ({ programs }: FolderTrustRequest) => programs.some(({ kind }) => kind !== 'instructions')
